import type { Backgrounds } from './backgrounds.ts'
import type { Hotkeys } from './hotkeys.ts'
import type { ItemFiles } from './item-files.ts'
import { pinIn } from './item-requests.ts'
import type { ItemInstance, Items } from './items.ts'
import type { ModelFile } from './model-file.ts'
import type { Models } from './models.ts'
import type { PluginApi } from './plugin-api.ts'
import type { ProgramConfig } from './program-config.ts'
import type { SignIn } from './sign-in.ts'

interface UserParts {
  readonly models: Models
  readonly hotkeys: Hotkeys
  readonly items: Items
  readonly itemFiles: ItemFiles
  readonly backgrounds: Backgrounds
  readonly signIn: SignIn
  readonly config: ProgramConfig
  readonly api: PluginApi
}

/** What the user does in VTube Studio with mouse and keyboard. */
export class User {
  readonly #parts: UserParts

  constructor(parts: UserParts) {
    this.#parts = parts
  }

  /** Loads a model by name or id, and waits until it is loaded. Null unloads the current one. */
  async loadModel(nameOrID: string | null): Promise<void> {
    const { models } = this.#parts
    if (models.loading) throw new Error('A model is being loaded.')
    const entry = models.known.find(({ name, id }) => name === nameOrID || id === nameOrID)
    if (!entry && nameOrID !== null) throw new Error(`There is no model "${nameOrID}".`)
    await models.load(entry ?? null)
  }

  /**
   * Changes settings of the loaded model. VTube Studio then saves the whole file. Without an argument, changes any
   * setting.
   */
  changeModelSettings(change: Partial<ModelFile> = {}): void {
    this.#parts.models.changeFile(change)
  }

  async pressHotkey(idOrName: string): Promise<void> {
    await this.#parts.hotkeys.trigger(idOrName, false)
  }

  /** Loads an item, and returns its instance id. */
  loadItem(fileName: string): string {
    const { items, itemFiles } = this.#parts
    itemFiles.list()
    const file = itemFiles.find(fileName)
    if (!file) throw new Error(`There is no item "${fileName}".`)
    const placement = { positionX: 0.6, positionY: 0, size: 0.32, rotation: 0 }
    const defaults = { smoothing: 0, censored: false, flipped: false, locked: false, sceneName: '', groupName: '' }
    return items.add({ file, placement, order: 1, fadeTime: 0, pin: null, loadedBy: null, ...defaults }).instanceID
  }

  /** Drops an item on the model, to which VTube Studio pins it. */
  dropItemOnModel(instanceID: string, artMeshID = ''): void {
    const item = this.#item(instanceID)
    item.pin = pinIn({ artMeshID }, this.#parts.models)
    this.#parts.items.announce('DroppedPinned', item)
  }

  dropItemBesideModel(instanceID: string): void {
    const item = this.#item(instanceID)
    item.pin = null
    this.#parts.items.announce('DroppedUnpinned', item)
  }

  lockItem(instanceID: string, locked: boolean): void {
    const item = this.#item(instanceID)
    item.locked = locked
    this.#parts.items.announce(locked ? 'Locked' : 'Unlocked', item)
  }

  removeItem(instanceID: string): void {
    this.#parts.items.remove([this.#item(instanceID)], 0)
  }

  changeBackground(name: string): void {
    if (!this.#parts.backgrounds.show(name)) throw new Error(`There is no background "${name}".`)
  }

  /** Opens a settings window. VTube Studio then refuses many requests. */
  openWindow(): void {
    this.#parts.models.windowOpen = true
  }

  closeWindow(): void {
    this.#parts.models.windowOpen = false
  }

  answerQuestion(allow: boolean): void {
    this.#parts.signIn.answer(allow)
  }

  withdrawPlugins(): void {
    this.#parts.signIn.withdrawAll()
  }

  async switchApi(on: boolean): Promise<void> {
    const { config, api } = this.#parts
    config.apiOn = on
    config.save()
    await api.followConfig()
  }

  #item(instanceID: string): ItemInstance {
    const item = this.#parts.items.find(instanceID)
    if (!item) throw new Error(`There is no item with the id "${instanceID}".`)
    return item
  }
}
