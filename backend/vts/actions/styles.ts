/*
 * Keeps a wanted list of colours applied to the model in VTube Studio and answers the requests
 * that read or change it. A sync replaces the list, while a new connection, a loaded model or a
 * changed configuration starts a timer. Both ways submit to `#applying`, whose runs compare the
 * wanted tints with those already sent and request just the difference, or everything when forced.
 * The outcome of a run becomes the status, and some outcomes start the timer for another try. The
 * catalogue reads the same cached model but changes no colours.
 */
import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { recordOf, recordsIn, textOf } from '../../../shared/records.ts'
import { type Answer, errorText } from '../../../shared/results.ts'
import { failed, failureOf } from '../../failures.ts'
import type { Action, ActionContext } from '../action.ts'
import { currentModel } from '../current-model.ts'
import { texts, VtsRefusal } from '../errors.ts'
import type { Installation } from '../installation.ts'
import { type ModelConfigFile, readModelFile } from '../model-file.ts'
import type { ArtMeshGroup } from '../requests.ts'
import type { CachedValue, LiveSession } from '../session.ts'
import {
  composeTints,
  type StyledModel,
  type StyleGroup,
  standardGroups,
  standardKeyOf,
  styleGroupsOf,
  type Tint,
  tintChanges,
  tintRequest,
  unknownTint,
} from '../tint-composition.ts'

type StyleState =
  'idle' | 'pending' | 'active' | 'waiting_model' | 'waiting_model_ready' | 'disconnected' | 'unsupported' | 'degraded'

export interface StyleStatus {
  readonly state: StyleState
  readonly lastError: string
  readonly lastError_en?: string | undefined
  readonly lastError_ja?: string | undefined
  readonly lastReason?: string | undefined
}

export interface AppliedStyles {
  readonly status: StyleStatus
  /** The text of the error, if the colours could not be applied. */
  readonly applyError?: string
}

export interface ArtMeshGroupCatalog {
  readonly model: { readonly id: string; readonly name: string }
  readonly groups: readonly StyleCatalogGroup[]
  /** Group names that work with every model. */
  readonly standardGroups: readonly { readonly key: string; readonly name: string }[]
}

export interface StyleCatalogGroup {
  readonly groupID: string
  readonly groupName: string
  /** The group's standard key, such as `hair.all`; empty when its name is no standard one. */
  readonly standardKey: string
  /** True when another group of the model has the same standard name. */
  readonly duplicateName: boolean
  /** True when the model has all art meshes of the group. */
  readonly available: boolean
  readonly count: number
  readonly artMeshNames: readonly string[]
}

export interface ModelStylesOptions {
  readonly session: LiveSession
  readonly installation: () => Promise<Installation>
  /** The colours that an earlier session showed, to be shown again. */
  readonly wanted: readonly StyleGroup[]
  log(text: string): void
}

/**
 * Tints the current model as the launcher wants it, and again after each model change and reconnection. No other code
 * may tint.
 */
export class ModelStyles {
  readonly #options: ModelStylesOptions
  readonly #model: CachedValue<StyledModel | null>
  /**
   * Replaced as a whole by each valid sync, and kept while disconnected so that it can be applied
   * later.
   */
  #wanted: readonly StyleGroup[]
  #status: StyleStatus = { state: 'idle', lastError: '' }
  /**
   * The tints that were sent for the current model. VTube Studio forgets them with the model and with the connection.
   */
  #sent = new Map<string, Tint>()
  #timer: NodeJS.Timeout | undefined

  readonly #applying = new LatestWins<{ readonly forced: boolean }, StyleStatus>({
    run: async ({ forced }) => {
      this.#status = { state: 'pending', lastError: '' }
      this.#status = await this.#apply(forced)
      // Other states wait for an event or a new request; these two are tried again after 2 s.
      if (['degraded', 'waiting_model_ready'].includes(this.#status.state)) this.#applyAfter(2000)
      return this.#status
    },
    superseded: () => ({ state: 'pending', lastError: '' }),
    // A forced run overtaken by an unforced one stays forced: true and false give true. Otherwise
    // a reapply could be lost to a sync that finds nothing changed.
    merge: (overtaken, newest) => ({ forced: overtaken.forced || newest.forced }),
  })

  constructor(options: ModelStylesOptions) {
    const { session } = options
    this.#options = options
    this.#wanted = options.wanted
    this.#model = styledModel(options.installation)
    session.onConnected(() => this.#resendAfter(0))
    // VTube Studio is still busy with the new model when it sends this event
    session.on('ModelLoadedEvent', () => this.#resendAfter(300))
    // The model stays loaded, so `#sent` is kept; its entries are still needed to take back tints
    // that are no longer wanted.
    session.on('ModelConfigChangedEvent', () => this.#applyAfter(300))
  }

  get wanted(): readonly StyleGroup[] {
    return this.#wanted
  }

  readonly actions: StyleActions = {
    model_style_catalog: context => this.#catalog(context),
    model_style_status: async () => ({ success: true, ...this.#shownStatus() }),
    model_style_sync: async ({ payload }) => {
      const wanted = styleGroupsOf(payload.snapshot)
      if (!wanted)
        return failed({
          zh: '颜色方案无效',
          en: 'This is not a colour snapshot',
          ja: 'これはカラースナップショットではありません',
        })
      // Stored before the run, so a failed attempt can be repeated from the timer with the new
      // colours.
      this.#wanted = wanted
      return answerFor(await this.#applying.submit({ forced: payload.forceApply === true }))
    },
    model_style_reapply: async () => answerFor(await this.#applying.submit({ forced: true })),
  }

  close(): void {
    clearTimeout(this.#timer)
  }

  #resendAfter(milliseconds: number): void {
    // A new map instead of `clear()`: a run still waiting for answers holds the old one, and its
    // late entries must not count as sent to the new model or connection.
    this.#sent = new Map()
    this.#applyAfter(milliseconds)
  }

  /**
   * One timer serves all causes, and a later call replaces an earlier one. A model load and a
   * configuration change within 300 ms thus end in one run.
   */
  #applyAfter(milliseconds: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#applying.submit({ forced: true }), milliseconds)
  }

  #shownStatus(): StyleStatus {
    // Worked out on each reading, since nothing here updates `#status` at the moment the
    // connection is lost; it could still say `active`.
    const isDisconnected = this.#wanted.length > 0 && this.#options.session.state !== 'connected'
    return isDisconnected ? { state: 'disconnected', lastError: '' } : this.#status
  }

  async #apply(forced: boolean): Promise<StyleStatus> {
    const { session, log } = this.#options
    const sent = this.#sent
    // Both must be empty. With nothing wanted but Skirt still in `sent`, the run has to go on to
    // take that tint back.
    if (this.#wanted.length === 0 && sent.size === 0) return { state: 'idle', lastError: '' }
    if (session.state !== 'connected') return { state: 'disconnected', lastError: '' }
    try {
      const model = await session.readCached(this.#model)
      // Between two models the state leads to another try after 2 s; without any model the next
      // `ModelLoadedEvent` does.
      if (!model) return { state: session.isBetweenModels ? 'waiting_model_ready' : 'waiting_model', lastError: '' }
      if (model.artMeshNames.size === 0) {
        // Without this the next try could read the same empty list from the cache.
        session.forget(this.#model)
        return { state: 'waiting_model_ready', lastError: '' }
      }
      const { tints, missing, concerned } = composeTints(this.#wanted, model)
      // Spread into an array so that the comparison is finished before `#send` starts to change
      // `sent`.
      const changes = [...tintChanges(tints, sent, forced)]
      await Promise.all(changes.map(([tint, names]) => this.#send(tint, names, sent)))
      const lastError = missing.length === 0 ? '' : `模型中没有分组 (not in the model): ${missing.join(', ')}`
      if (this.#wanted.length === 0) return { state: 'idle', lastError }
      if (concerned === 0) return { state: 'waiting_model', lastError }
      // With two groups concerned, one missing gives `active` with its name in `lastError`, and
      // two missing give `unsupported`.
      return { state: missing.length === concerned ? 'unsupported' : 'active', lastError }
    } catch (error) {
      log(`Colours were not applied: ${errorText(error)}`)
      return this.#statusAfter(error)
    }
  }

  async #send(tint: Tint, names: readonly string[], sent: Map<string, Tint>): Promise<void> {
    // Without an answer it's unknown which colour VTube Studio shows, so `unknownTint` makes sure that it is sent again
    for (const name of names) sent.set(name, unknownTint)
    const { matchedArtMeshes } = await this.#options.session.request('ColorTintRequest', tintRequest(tint, names))
    // Recorded for all names, even when fewer matched: the shortfall is only logged, and an
    // unforced run won't send them again for it.
    for (const name of names) sent.set(name, tint)
    if (matchedArtMeshes < names.length) {
      this.#options.log(`Only ${matchedArtMeshes} of ${names.length} art meshes took a colour: ${names.join(', ')}`)
    }
  }

  #statusAfter(error: unknown): StyleStatus {
    const { error: lastError = errorText(error), error_en, error_ja, reason: lastReason } = failureOf(error) ?? {}
    const reason = { lastError, lastError_en: error_en, lastError_ja: error_ja, lastReason }
    if (error instanceof VtsRefusal && error.errorID === 7) return { state: 'unsupported', ...reason }
    if (error instanceof VtsRefusal && error.errorID === 250) return { state: 'waiting_model', lastError: '' }
    // While connected this is `degraded` and the timer tries again; otherwise the next connection
    // starts a run.
    return { state: this.#options.session.state === 'connected' ? 'degraded' : 'disconnected', ...reason }
  }

  async #catalog({ session }: ActionContext): Promise<Answer<ArtMeshGroupCatalog>> {
    let model = await session.readCached(this.#model)
    // A null is checked with `currentModel` before the answer is that no model is loaded.
    if (!model && (await currentModel(session))) model = await session.readCached(this.#model)
    if (!model) return failed(texts.noModel)
    return { success: true, ...catalogOf(model), standardGroups }
  }
}

interface StyleActions {
  readonly model_style_catalog: Action<ArtMeshGroupCatalog>
  readonly model_style_status: Action<StyleStatus>
  readonly model_style_sync: Action<AppliedStyles>
  readonly model_style_reapply: Action<AppliedStyles>
}

/**
 * Reports a failure only for `degraded`: in all other states the colours are still applied once VTube Studio or a model
 * is ready.
 */
function answerFor(status: StyleStatus): Answer<AppliedStyles> {
  if (status.state !== 'degraded') return { success: true, status }
  const { lastError: error, lastError_en: error_en, lastError_ja: error_ja, lastReason: reason } = status
  return { success: false, status, error, error_en, error_ja, reason, applyError: error }
}

export function catalogOf({
  modelID,
  modelName,
  groups,
  artMeshNames,
}: StyledModel): Omit<ArtMeshGroupCatalog, 'standardGroups'> {
  // Same order as `groups`, so an index finds a group's key. Two groups with the key `eyes.all`
  // are both marked as duplicates.
  const keys = groups.map(({ groupName }) => standardKeyOf(groupName))
  return {
    model: { id: modelID, name: modelName },
    groups: groups.map((group, index) => {
      const standardKey = keys[index] ?? ''
      // If a group names two art meshes and the model has one, `count` is 1 and `available` is
      // false; with none named, it's false too.
      const existing = group.artMeshNames.filter(name => artMeshNames.has(name))
      return {
        groupID: group.groupID,
        groupName: group.groupName,
        standardKey,
        duplicateName: standardKey !== '' && keys.filter(key => key === standardKey).length > 1,
        available: existing.length > 0 && existing.length === group.artMeshNames.length,
        count: existing.length,
        artMeshNames: existing,
      }
    }),
  }
}

function styledModel(installation: () => Promise<Installation>): CachedValue<StyledModel | null> {
  return {
    staleAfter: ['ModelLoadedEvent', 'ModelConfigChangedEvent'],
    read: async session => {
      const [model, artMeshes] = await Promise.all([
        session.request('CurrentModelRequest'),
        session.request('ArtMeshListRequest'),
      ])
      if (!model.modelLoaded) return null
      // The file is read only when the answer has no group list at all; an empty list is taken as
      // it is.
      const groups = artMeshes.artMeshGroups ?? groupsIn(await readModelFile((await installation()).models, model))
      const { modelID, modelName } = model
      return { modelID, modelName, groups, artMeshNames: new Set(artMeshes.artMeshNames) }
    },
  }
}

/** Reads the groups from the model's file, for older versions of VTube Studio that don't send them. */
function groupsIn(file: ModelConfigFile | null): ArtMeshGroup[] {
  const details = file?.content.ArtMeshDetails
  const groups = recordsIn(recordOf(details).ModelArtMeshGroups)
  // Entries that are no text are dropped. A group without a usable list stays, with no art meshes,
  // and so is never `available`.
  return groups.map(({ ID, Name, Entries }) => ({
    groupID: textOf(ID),
    groupName: textOf(Name),
    artMeshNames: Array.isArray(Entries) ? Entries.filter(entry => typeof entry === 'string') : [],
  }))
}
