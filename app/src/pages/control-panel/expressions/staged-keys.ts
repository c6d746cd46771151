import { isRecord, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { KeyTriggers } from '../../../../bridge/control-panel.ts'

/** Keys by the id of their hotkey. */
export type KeyUpdates = Readonly<Record<string, KeyTriggers>>

interface StagedEdit {
  /** Keys of the hotkey before its first change. */
  readonly before: KeyTriggers
  readonly wanted: KeyTriggers
}

/** Pending keys of one model. VTube Studio gets them when it reloads the model. */
export class StagedKeys {
  readonly #edits = new Map<string, StagedEdit>()
  #modelID = ''

  get isEmpty(): boolean {
    return this.#edits.size === 0
  }

  get updates(): KeyUpdates {
    return Object.fromEntries([...this.#edits].map(([id, { wanted }]) => [id, { ...wanted }]))
  }

  get before(): ReadonlyMap<string, KeyTriggers> {
    return new Map([...this.#edits].map(([id, { before }]) => [id, { ...before }]))
  }

  wantedFor(hotkeyID: string): KeyTriggers | undefined {
    return this.#edits.get(hotkeyID)?.wanted
  }

  /**
   * Whether the pending keys belong to another model. Hotkey ids alone don't show this, since copies of a model share
   * them.
   */
  isForOtherModel(modelID: string): boolean {
    return !this.isEmpty && modelID !== this.#modelID
  }

  stage(modelID: string, hotkeyID: string, present: KeyTriggers, wanted: KeyTriggers): void {
    this.#modelID = modelID
    this.#edits.set(hotkeyID, { before: this.#edits.get(hotkeyID)?.before ?? { ...present }, wanted: { ...wanted } })
  }

  /** Drops the keys that the model has now. Keys chosen later stay pending. */
  settle(applied: UnknownRecord): void {
    for (const [id, { wanted }] of [...this.#edits]) {
      const keys = applied[id]
      if (!isRecord(keys)) continue
      if (slots.every(slot => keys[slot] === wanted[slot])) this.#edits.delete(id)
      else this.#edits.set(id, { before: triggersIn(keys), wanted })
    }
  }

  clear(): void {
    this.#edits.clear()
  }
}

const slots = ['Trigger1', 'Trigger2', 'Trigger3'] as const

function triggersIn({ Trigger1, Trigger2, Trigger3 }: UnknownRecord): KeyTriggers {
  return { Trigger1: textOf(Trigger1), Trigger2: textOf(Trigger2), Trigger3: textOf(Trigger3) }
}
