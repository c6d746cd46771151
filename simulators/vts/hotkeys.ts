/*
 * Lists the hotkeys of a model and triggers them. A trigger finds its hotkey, books a turn in a
 * queue shared by all callers, waits for it, checks whether the hotkey may still run, acts, and
 * then emits an event. Booking has no `await` between its checks and its changes, so triggers that
 * arrive together get different turns.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Backgrounds } from './backgrounds.ts'
import type { Effects } from './effects.ts'
import type { Events } from './events.ts'
import type { Items } from './items.ts'
import { entriesOf } from './live2d-files.ts'
import { type Hotkey, type ModelFile, modelFileTemplate } from './model-file.ts'
import type { LoadedModel, Models } from './models.ts'
import type { Overlay } from './overlay.ts'
import { ApiError, type RequestTable, textIn } from './request.ts'
import type { Scenes } from './scenes.ts'
import type { Settings } from './settings.ts'
import type { VtsFolder } from './vts-folder.ts'

const QUEUE_LENGTH = 32
/** Actions for which the API reports the hotkey's file. */
const actionsWithFile = [
  'ToggleExpression',
  'TriggerAnimation',
  'ChangeIdleAnimation',
  'ChangeVTSModel',
  'ChangeBackground',
]

interface HotkeysParts {
  readonly folder: VtsFolder
  readonly models: Models
  readonly items: Items
  readonly scenes: Scenes
  readonly effects: Effects
  readonly overlay: Overlay
  readonly backgrounds: Backgrounds
  readonly settings: Settings
  readonly events: Events
}

/** Triggers hotkeys of the loaded model, one every five frames. */
export class Hotkeys {
  readonly #parts: HotkeysParts
  /**
   * Time of the last booked turn by hotkey ID. It lies in the future while that trigger still
   * waits.
   */
  readonly #lastTriggers = new Map<string, number>()
  /**
   * Number of triggers that have booked a turn and not yet finished their wait.
   */
  #waiting = 0
  /**
   * Earliest time for the next turn, on the clock of `performance.now()`. After a pause it lies in
   * the past, and the next trigger runs without waiting for a turn.
   */
  #nextTurn = 0

  constructor(parts: HotkeysParts) {
    this.#parts = parts
  }

  readonly requests: RequestTable = {
    HotkeysInCurrentModelRequest: data => this.#list(data),
    HotkeyTriggerRequest: async data => {
      const itemInstanceID = textIn(data, 'itemInstanceID')
      // This call always throws, so the lines below deal with hotkeys of the model only.
      if (itemInstanceID) this.#refuseItemHotkey(itemInstanceID)
      const hotkey = await this.trigger(textIn(data, 'hotkeyID'), true)
      return { hotkeyID: hotkey.HotkeyID }
    },
  }

  /** Finds a hotkey by its id, or by its name in any letter case, and triggers it when its turn comes. */
  async trigger(idOrName: string, byPlugin: boolean): Promise<Hotkey> {
    const model = this.#parts.models.current
    if (!model) throw new ApiError(201, 'No model is loaded.')
    // The ID search covers the whole list first, so a matching ID wins over an equal name earlier
    // in the list. In the name search, an empty text matches nothing, not even a hotkey with an
    // empty name.
    const hotkey =
      model.file.Hotkeys.find(candidate => candidate.HotkeyID === idOrName) ??
      model.file.Hotkeys.find(candidate => idOrName && candidate.Name.toLowerCase() === idOrName.toLowerCase())
    if (!hotkey) throw new ApiError(202, 'The model has no such hotkey.')
    await this.#waitForTurn(hotkey)
    // Model, window and switch can change during the wait, so they are checked after it. A hotkey
    // refused here has still used its turn: a repeat within five frames of that turn fails with
    // 203.
    if (this.#parts.models.current !== model)
      throw new ApiError(206, 'The model changed before the hotkey had its turn.')
    if (this.#parts.models.windowOpen) throw new ApiError(205, 'Hotkeys do not work while a window is open.')
    if (!hotkey.IsActive) throw new ApiError(206, 'The hotkey is switched off.')
    if (!this.#trigger(hotkey, model)) throw new ApiError(204, 'The file of the hotkey is missing.')
    this.#announce(hotkey, model, byPlugin)
    return hotkey
  }

  /**
   * At 60 frames per second five frames last 83.3 ms. Three different hotkeys triggered at 1000 ms
   * with an empty queue get their turns at 1000, 1083.3 and 1166.7 ms.
   */
  async #waitForTurn({ HotkeyID }: Hotkey): Promise<void> {
    const fiveFrames = 5000 / this.#parts.settings.framesPerSecond
    const now = performance.now()
    const last = this.#lastTriggers.get(HotkeyID) ?? Number.NEGATIVE_INFINITY
    // If the last turn is still to come, the difference is negative, so the same hotkey can't wait
    // twice. This check and the next come before the fields change, so a refused trigger takes no
    // turn.
    if (now - last < fiveFrames) throw new ApiError(203, 'This hotkey was triggered a moment ago.')
    if (this.#waiting >= QUEUE_LENGTH) throw new ApiError(200, 'Too many hotkeys are waiting.')
    const turn = Math.max(now, this.#nextTurn)
    this.#nextTurn = turn + fiveFrames
    this.#lastTriggers.set(HotkeyID, turn)
    this.#waiting += 1
    await delay(turn - now)
    this.#waiting -= 1
  }

  /** Does what a hotkey says. False when its file is missing. */
  #trigger(hotkey: Hotkey, model: LoadedModel): boolean {
    const { models, items, scenes, effects, overlay, backgrounds } = this.#parts
    switch (hotkey.Action) {
      case 'ToggleExpression':
        return toggleExpression(hotkey, model)
      case 'RemoveAllExpressions':
        for (const expression of model.expressions.values()) expression.set(false)
        return true
      case 'TriggerAnimation':
      case 'ChangeIdleAnimation':
        // Nothing is played: the result only tells whether the model's folder has the file.
        return entriesOf(model.entry.folder).includes(hotkey.File)
      case 'ChangeBackground':
        return backgrounds.show(hotkey.File)
      case 'ScreenColorOverlay':
        overlay.set(hotkey.ColorOverlay)
        return true
      case 'ToggleItemScene':
        return scenes.toggle(hotkey)
      case 'LoadEffectPreset':
        return effects.loadPreset(hotkey.File)
      case 'RemoveAllItems':
        items.remove(items.all)
        return true
      case 'ChangeVTSModel': {
        const entry = models.known.find(candidate => candidate.fileName === hotkey.File)
        // Not awaited, so the trigger succeeds as soon as the model is known, and a failed load
        // stays without effect on the answer. The event that follows names the model that owns the
        // hotkey.
        if (entry) models.load(entry).catch(() => {})
        return entry !== undefined
      }
      // Other actions change nothing here, but count as done and are announced.
      default:
        return true
    }
  }

  #announce(hotkey: Hotkey, model: LoadedModel, byPlugin: boolean): void {
    this.#parts.events.emit('HotkeyTriggeredEvent', {
      hotkeyID: hotkey.HotkeyID,
      hotkeyName: hotkey.Name,
      hotkeyAction: hotkey.Action,
      hotkeyFile: shownFile(hotkey),
      hotkeyTriggeredByAPI: byPlugin,
      modelID: model.entry.id,
      modelName: model.entry.name,
      isLive2DItem: false,
    })
  }

  #list(data: UnknownRecord) {
    const { models, folder } = this.#parts
    const current = models.current
    const id = textIn(data, 'modelID')
    const entry = id ? models.find(id) : current?.entry
    const isCurrent = entry !== undefined && entry.id === current?.entry.id
    // The current model's hotkeys come from memory, those of another model from its file. Without
    // a file the list is empty.
    const file: ModelFile | null | undefined =
      isCurrent || !entry ? current?.file : folder.read(path.join(entry.folder, entry.fileName), modelFileTemplate)
    return {
      modelLoaded: isCurrent,
      modelName: entry?.name ?? '',
      modelID: entry?.id ?? '',
      availableHotkeys: (file?.Hotkeys ?? []).map(hotkey => ({
        name: hotkey.Name,
        type: hotkey.Action,
        description: `Action of this hotkey: ${hotkey.Action}`,
        file: shownFile(hotkey),
        hotkeyID: hotkey.HotkeyID,
        keyCombination: [],
        onScreenButtonID: hotkey.Triggers.ScreenButton,
      })),
    }
  }

  /** Refuses hotkeys of items, since the sample items have none. */
  #refuseItemHotkey(instanceID: string): never {
    // A missing item and one of another type both lead to 207.
    const isThere = this.#parts.items.find(instanceID)?.file.type === 'Live2D'
    throw isThere
      ? new ApiError(202, 'The item has no such hotkey.')
      : new ApiError(207, 'There is no Live2D item with this instance ID.')
  }
}

/**
 * Goes by `active`, so an expression that has run out counts as off. With a limit of 5 seconds, a
 * second trigger after 3 seconds switches it off, but one after 6 seconds switches it on again.
 */
function toggleExpression(hotkey: Hotkey, model: LoadedModel): boolean {
  const expression = model.expressions.get(hotkey.File)
  if (!expression || !existsSync(expression.path)) return false
  const seconds = hotkey.DeactivateAfterSeconds ? hotkey.DeactivateAfterSecondsAmount : Number.POSITIVE_INFINITY
  expression.set(!expression.active, seconds)
  return true
}

function shownFile(hotkey: Hotkey): string {
  return actionsWithFile.includes(hotkey.Action) ? hotkey.File : ''
}
