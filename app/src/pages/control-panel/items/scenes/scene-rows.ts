/*
 * Turns the layers of a scene into editable rows and the rows back into edits. `rowOf` fills the
 * gaps of a layer and writes its numbers as text, the view replaces rows as the user types, and
 * `editsOf` parses them at the end. `isUsableNumber` serves both the view and `editsOf`, so a
 * number marked as invalid there also blocks the result here.
 */
import type { SceneLayerEdit } from '../../../../../bridge/control-panel.ts'

/** A layer of a scene, as the editor gets it. Calibrations identify theirs by `bindingId` and `targetKey`. */
export interface SceneEditorItem {
  /**
   * Used only if it is an integer. Otherwise `editOf` takes the row's place in the list.
   */
  readonly index?: unknown
  readonly itemKey?: string
  readonly bindingId?: string
  readonly targetKey?: string
  readonly name?: string
  readonly isWeb?: boolean
  readonly positionX?: number
  readonly positionY?: number
  readonly size?: number
  readonly rotation?: number
  readonly order?: number
  readonly locked?: boolean
  readonly pinned?: boolean
  readonly pinnedModel?: string
  readonly pinnedArtMesh?: string
  readonly muted?: boolean
  readonly interactable?: boolean
}

/** A layer with the user's changes. */
export interface SceneEditorEdit extends SceneLayerEdit {
  readonly bindingId: string
  readonly targetKey: string
}

/**
 * Both the `RowNumber` type and the check in `isUsable` come from this list, so a name added here
 * is also validated.
 */
const rowNumbers = ['positionX', 'positionY', 'size', 'rotation', 'order'] as const
export type RowNumber = (typeof rowNumbers)[number]
export type RowFlag = 'locked' | 'unpinFromModel' | 'muted' | 'interactable'

/** A layer in the editor. Numbers are kept as typed. */
export interface SceneRow {
  readonly item: SceneEditorItem
  /**
   * Text, so that a field the user has emptied stays empty instead of jumping to 0.
   */
  readonly numbers: Readonly<Record<RowNumber, string>>
  readonly flags: Readonly<Record<RowFlag, boolean>>
}

/**
 * A missing number becomes "0". For the size that isn't usable, so `editsOf` returns null until a
 * size is entered. `pinned` is inverted: a layer that isn't pinned starts with `unpinFromModel`
 * set.
 */
export function rowOf(item: SceneEditorItem): SceneRow {
  const { locked = false, pinned = false, muted = false, interactable = false } = item
  const text = (number = 0) => String(number)
  return {
    item,
    numbers: {
      positionX: text(item.positionX),
      positionY: text(item.positionY),
      size: text(item.size),
      rotation: text(item.rotation),
      order: text(item.order),
    },
    flags: { locked, unpinFromModel: !pinned, muted, interactable },
  }
}

/**
 * Values are text because they replace what was typed. "30" and "-30" are the ends of the order
 * that `isUsableNumber` accepts.
 */
export const shortcuts = {
  center: { positionX: '0', positionY: '0', size: '23', rotation: '0' },
  front: { order: '30' },
  back: { order: '-30' },
} as const satisfies Readonly<Record<string, Partial<Record<RowNumber, string>>>>

/** Returns the changes of all layers. Null if a number is invalid. */
export function editsOf(rows: readonly SceneRow[]): readonly SceneEditorEdit[] | null {
  // One unusable number rejects the edits of the whole scene. An empty list gives an empty list,
  // not null.
  const edits = rows.map(editOf)
  return edits.every(isUsable) ? edits : null
}

/**
 * `muted` and `interactable` are left out for layers that aren't web items, rather than sent as
 * false.
 */
function editOf({ item, numbers, flags }: SceneRow, index: number): SceneEditorEdit {
  const { itemKey = '', bindingId = '', targetKey = '', isWeb } = item
  const { locked, unpinFromModel, muted, interactable } = flags
  return {
    index: Number.isInteger(item.index) ? Number(item.index) : index,
    itemKey,
    bindingId,
    targetKey,
    positionX: Number(numbers.positionX),
    positionY: Number(numbers.positionY),
    size: Number(numbers.size),
    rotation: Number(numbers.rotation),
    order: Number(numbers.order),
    locked,
    unpinFromModel,
    ...(isWeb ? { muted, interactable } : {}),
  }
}

function isUsable(edit: SceneEditorEdit): boolean {
  return rowNumbers.every(name => isUsableNumber(name, edit[name]))
}

/**
 * The order must be a whole number from -30 to 30, so 2.5 and 31 fail. The others need only be
 * finite, and the size also above 0. Empty text arrives here as 0, which is fine for a position
 * but not for a size.
 */
export function isUsableNumber(name: RowNumber, value: number): boolean {
  if (name === 'order') return Number.isInteger(value) && Math.abs(value) <= 30
  return Number.isFinite(value) && (name !== 'size' || value > 0)
}
