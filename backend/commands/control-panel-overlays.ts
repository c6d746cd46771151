/*
 * Lists, saves and deletes colour overlay presets for the control panel. Each command only
 * translates between the panel's arguments and the preset store, and panelCommand turns a thrown
 * error into a failed answer.
 */
import { isRecord, textOf } from '../../shared/records.ts'
import {
  type ColorOverlayPreset,
  deleteOverlayPreset,
  readOverlayPresets,
  saveOverlayPreset,
} from '../vts/overlay-presets.ts'
import { panelCommand } from './control-panel.ts'

export interface OverlayPresetList {
  readonly all: readonly ColorOverlayPreset[]
}

export interface SavedOverlayPreset {
  readonly id: string
}

/**
 * Lists the presets of the screen colour overlay. The next synchronisation of the model file gives them to VTube
 * Studio.
 */
export const listPresets = panelCommand<OverlayPresetList>(async () => ({
  success: true,
  all: await readOverlayPresets(),
}))

export const saveCustomPreset = savePreset('custom_')
export const saveWindowPreset = savePreset('win_')

export const deletePreset = panelCommand(async ({ args }) => {
  await deleteOverlayPreset(args.text('preset_id'))
  return { success: true }
})

function savePreset(newIdBegins: 'custom_' | 'win_') {
  return panelCommand<SavedOverlayPreset>(async ({ args }) => {
    const { id, preset, preserveExisting } = args.record
    // Only a real true keeps an existing preset; the text "true" does not.
    const options = { newIdBegins, keepExisting: preserveExisting === true }
    // A preset that is not a record is passed on as an empty one.
    return { success: true, id: await saveOverlayPreset(isRecord(preset) ? preset : {}, textOf(id), options) }
  })
}
