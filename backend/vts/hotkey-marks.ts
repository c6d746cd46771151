import { createHash } from 'node:crypto'

/**
 * VTube Studio drops every member that it does not know when it saves a model's file, so the launcher's hotkeys are
 * marked in the one text that it keeps: the id. It follows from kind and key, so it is the same in every model.
 */
const mark = '5eed1a00'

/** `background`: name without ending; `overlay`: preset id; `scene`: name of the slot. */
export type HotkeyKind = 'background' | 'overlay' | 'scene'

export function launcherHotkeyID(kind: HotkeyKind, key: string): string {
  return mark + createHash('sha256').update(`${kind}:${key}`).digest('hex').slice(0, 24)
}

export function isLauncherHotkeyID(id: unknown): boolean {
  return typeof id === 'string' && id.startsWith(mark)
}

/** The one item scene that belongs to the launcher. VTube Studio keeps 22 characters of such names. */
export const sceneSlot = { name: 'TVR_LIVE_PRESET_ADVANC', group: 'TVR_LIVE_PRESET_RUNTIM' } as const
