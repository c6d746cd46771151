import { textOf, type UnknownRecord } from '../../shared/records.ts'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { hotkeysOfModel } from './current-model.ts'
import { launcherHotkeyID } from './hotkey-marks.ts'
import { hotkeysOf, targetsSceneSlot } from './hotkey-plan.ts'
import type { Installation } from './installation.ts'
import { readModelFile } from './model-file.ts'
import type { Session } from './session.ts'

/** The hotkey that loads the launcher's item scene on the current model, or why there is none. */
export type SceneHotkey =
  | { readonly hotkeyID: string }
  | {
      readonly reason:
        | 'toggle_item_scene_hotkey_required'
        | 'toggle_item_scene_hotkey_ambiguous'
        | 'toggle_item_scene_hotkey_misconfigured'
    }

export async function findSceneHotkey(session: Session, installation: Installation): Promise<SceneHotkey> {
  const { modelID, availableHotkeys } = await session.readCached(hotkeysOfModel)
  const known = availableHotkeys.filter(hotkey => hotkey.type === 'ToggleItemScene').map(hotkey => hotkey.hotkeyID)
  const file = known.length > 0 ? await readModelFile(installation.models, { modelID }).catch(() => null) : null
  return sceneHotkeyAmong(known, file && hotkeysOf(file.content))
}

/**
 * Selects the hotkey by the scene that it loads, which only the model's file says. If the file can't be read, the
 * launcher's own id is looked for.
 */
export function sceneHotkeyAmong(known: readonly string[], inFile: readonly UnknownRecord[] | null): SceneHotkey {
  const own = launcherHotkeyID('scene', sceneSlot.name)
  const aimed = inFile
    ? inFile.filter(targetsSceneSlot).map(hotkey => textOf(hotkey.HotkeyID))
    : known.filter(id => id === own)
  const [hotkeyID, ...others] = aimed.filter(id => known.includes(id))
  if (others.length > 0) return { reason: 'toggle_item_scene_hotkey_ambiguous' }
  if (hotkeyID !== undefined) return { hotkeyID }
  return { reason: `toggle_item_scene_hotkey_${known.includes(own) ? 'misconfigured' : 'required'}` }
}
