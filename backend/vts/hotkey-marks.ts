import { createHash } from 'node:crypto'
import { launcherHotkeyMark } from '../../shared/launcher-hotkeys.ts'

/** `background`: name without ending; `overlay`: preset id; `scene`: name of the slot. */
export type HotkeyKind = 'background' | 'overlay' | 'scene'

/** It follows from kind and key, so it is the same in every model. */
export function launcherHotkeyID(kind: HotkeyKind, key: string): string {
  return launcherHotkeyMark + createHash('sha256').update(`${kind}:${key}`).digest('hex').slice(0, 24)
}

/** The one item scene that belongs to the launcher. VTube Studio keeps 22 characters of such names. */
export const sceneSlot = { name: 'TVR_LIVE_PRESET_ADVANC', group: 'TVR_LIVE_PRESET_RUNTIM' } as const
