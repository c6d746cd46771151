import { createHash } from 'node:crypto'
import { launcherHotkeyPrefix } from '../../shared/launcher-hotkeys.ts'

/** `key` is the background's name without extension, the preset's id, or the name of the scene slot. */
export type HotkeyKind = 'background' | 'overlay' | 'scene'

/** Returns the id of a hotkey that the launcher adds. It is the same in every model. */
export function launcherHotkeyID(kind: HotkeyKind, key: string): string {
  return launcherHotkeyPrefix + createHash('sha256').update(`${kind}:${key}`).digest('hex').slice(0, 24)
}

/** The item scene that belongs to the launcher. VTube Studio cuts such names after 22 characters. */
export const sceneSlot = { name: 'TVR_LIVE_PRESET_ADVANC', group: 'TVR_LIVE_PRESET_RUNTIM' } as const
