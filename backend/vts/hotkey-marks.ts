import { createHash } from 'node:crypto'
import { launcherHotkeyPrefix } from '../../shared/launcher-hotkeys.ts'

/** `key` is the background's name without extension, the preset's id, or the name of the scene slot. */
export type HotkeyKind = 'background' | 'overlay' | 'scene'

/** Returns the id of a hotkey that the launcher adds. It is the same in every model. */
export function launcherHotkeyID(kind: HotkeyKind, key: string): string {
  return launcherHotkeyPrefix + createHash('sha256').update(`${kind}:${key}`).digest('hex').slice(0, 24)
}
