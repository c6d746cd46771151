/*
 * Gives tokens to plugins and checks them. A plugin first requests a token, which may have to wait
 * until `answer` is called, and then presents it to sign in its session. `check` compares a
 * session with the current list of allowed plugins, so `withdrawAll` also affects sessions that
 * have signed in before. The list is kept in memory and saved with each change.
 */
import path from 'node:path'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Journal } from './journal.ts'
import { newID } from './model-file.ts'
import { ApiError, type Plugin, type RequestTable, type Session, textIn } from './request.ts'
import type { Settings } from './settings.ts'
import type { VtsFolder } from './vts-folder.ts'

/**
 * Describes the form of the file for `folder.read`, and its type serves for the list in memory.
 */
const permissionsTemplate = { Plugins: [{ Name: '', Developer: '', Token: '' }] }

interface SignInParts {
  readonly folder: VtsFolder
  readonly journal: Journal
  readonly settings: Settings
}

/** Handles access of plugins, and asks the user to allow them. */
export class SignIn {
  readonly #parts: SignInParts
  readonly #file: string
  /**
   * Replaced as a whole by `#save`, so that memory and file change together. Empty if the file
   * yields no list.
   */
  #allowed: (typeof permissionsTemplate)['Plugins']
  /**
   * Set only while `#ask` waits for the user, which happens with the setting `leave open`.
   * `answer` resolves the waiting promise.
   */
  #question: { readonly plugin: Plugin; readonly answer: (allow: boolean) => void } | null = null

  constructor(parts: SignInParts) {
    this.#parts = parts
    this.#file = path.join(parts.folder.folders.config, 'plugin_permissions.json')
    this.#allowed = parts.folder.read(this.#file, permissionsTemplate)?.Plugins ?? []
  }

  get allowedPlugins(): number {
    return this.#allowed.length
  }

  /** The plugin that waits for permission. */
  get openQuestion(): Plugin | null {
    return this.#question?.plugin ?? null
  }

  readonly requests: RequestTable = {
    AuthenticationTokenRequest: async data => {
      const plugin = checkedPlugin(data)
      // Only one question can be open. A second request fails at once instead of waiting its turn.
      if (this.#question) throw new ApiError(51, 'The user is being asked already.')
      if (!(await this.#ask(plugin))) throw new ApiError(50, 'The user has denied access for this plugin.')
      const token = newID()
      // A new token replaces the old one of the same name and developer, so the old token stops
      // working.
      const others = this.#allowed.filter(entry => !isSame(entry, plugin))
      this.#save([...others, { Name: plugin.name, Developer: plugin.developer, Token: token }])
      return { authenticationToken: token }
    },

    AuthenticationRequest: (data, session) => {
      const [token, name, developer] = ['authenticationToken', 'pluginName', 'pluginDeveloper'].map(member =>
        textIn(data, member),
      )
      if (!token) throw new ApiError(100, 'The token is missing.')
      if (!name) throw new ApiError(101, 'The name of the plugin is missing.')
      if (!developer) throw new ApiError(102, 'The developer of the plugin is missing.')
      const plugin = { name, developer }
      // Name, developer and token all have to match the same entry. A mismatch isn't an API error
      // but an answer with `authenticated: false`.
      const authenticated = this.#allowed.some(entry => isSame(entry, plugin) && entry.Token === token)
      // A failed attempt also signs out a session that was signed in before.
      session.plugin = authenticated ? plugin : null
      return { authenticated, reason: authenticated ? 'The token is valid.' : 'The token is invalid or was revoked.' }
    },
  }

  /**
   * Compares name and developer but not the token, so a session stays signed in when its plugin
   * gets a new token.
   */
  check({ plugin }: Session): void {
    if (!plugin) throw new ApiError(8, 'This session has not signed in.')
    const isAllowed = this.#allowed.some(entry => isSame(entry, plugin))
    if (!isAllowed) throw new ApiError(50, 'The user has withdrawn the access of this plugin.')
  }

  answer(allow: boolean): void {
    if (!this.#question) throw new Error('No question is open.')
    this.#question.answer(allow)
  }

  withdrawAll(): void {
    this.#save([])
  }

  /** Asks the user for permission. Waits for the answer even when the plugin has disconnected. */
  async #ask(plugin: Plugin): Promise<boolean> {
    const { journal, settings } = this.#parts
    journal.write({ kind: 'question', pluginName: plugin.name, pluginDeveloper: plugin.developer })
    // The setting can answer for the user. The question is in the journal even then, because it is
    // written first.
    if (settings.permission !== 'leave open') return settings.permission === 'allow'
    const allow = await new Promise<boolean>(answer => {
      this.#question = { plugin, answer }
    })
    // Runs once the user has answered, whichever way, and makes room for the next question.
    this.#question = null
    return allow
  }

  #save(allowed: (typeof permissionsTemplate)['Plugins']): void {
    this.#allowed = allowed
    this.#parts.folder.save(this.#file, { Plugins: allowed })
  }
}

function isSame(entry: { readonly Name: string; readonly Developer: string }, plugin: Plugin): boolean {
  return entry.Name === plugin.name && entry.Developer === plugin.developer
}

/**
 * Checks the name, then the developer, then the icon, and reports the first error only. A plugin
 * without an icon is accepted.
 */
function checkedPlugin(data: UnknownRecord): Plugin {
  const [name, developer] = [textIn(data, 'pluginName'), textIn(data, 'pluginDeveloper')]
  // With the `u` flag, a character outside the basic plane, such as an emoji, counts as one. Line
  // breaks don't match the dot.
  if (!/^.{3,32}$/u.test(name)) throw new ApiError(52, 'The name of the plugin has to have 3 to 32 characters.')
  if (!/^.{3,32}$/u.test(developer)) throw new ApiError(53, 'The developer has to have 3 to 32 characters.')
  const icon = textIn(data, 'pluginIcon')
  if (icon && !isPluginIcon(Buffer.from(icon, 'base64'))) {
    throw new ApiError(54, 'The icon has to be a PNG or JPG of 128 x 128 pixels.')
  }
  return { name, developer }
}

function isPluginIcon(bytes: Buffer): boolean {
  const isJpg = bytes.subarray(0, 3).equals(Buffer.from([0xff, 0xd8, 0xff]))
  // A PNG has its letters in bytes 1 to 3, and its width and height as big-endian numbers at 16
  // and 20. The length is checked first because `readUInt32BE` throws beyond the end of the
  // buffer.
  const isPng = bytes.length > 24 && bytes.subarray(1, 4).toString('latin1') === 'PNG'
  return isJpg || (isPng && bytes.readUInt32BE(16) === 128 && bytes.readUInt32BE(20) === 128)
}
