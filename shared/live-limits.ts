import { textOf, type UnknownRecord } from './records.ts'

/** Returns how many milliseconds callers wait for an answer of the live bridge. The backend gives up shortly before. */
export function liveLimitOf(command: string, payload: UnknownRecord): number {
  if (command !== 'call') return limitIn(commandLimits, command)
  if (payload.action === 'get_items' && payload.include_available_files === 'true') return 15_000
  return limitIn(actionLimits, textOf(payload.action))
}

function limitIn(limits: Readonly<Record<string, number>>, name: string): number {
  return limits[name] ?? 2500
}

/** Timeouts of the live bridge's commands, in milliseconds. The live bridge doesn't compile if a name is misspelt. */
export const commandLimits = {
  move_item: 1000,
  move_model: 1000,
  model_style_catalog: 12_000,
  model_style_status: 2500,
  model_style_sync: 30_000,
  model_style_reapply: 30_000,
}

/** Timeouts of the actions that `call` runs, in milliseconds. Actions that aren't listed have the default timeout. */
export const actionLimits = {
  get_current_model: 5000,
  get_hotkeys: 12_000,
  trigger_hotkey: 1500,
  update_hotkey_triggers: 4000,
  update_multiple_hotkey_triggers: 4000,
  expression_state: 1500,
  reload_model: 6000,
  clear_all_triggers: 8000,
  available_models: 10_000,
  load_model: 12_000,
  get_items: 8000,
  load_item: 16_000,
  unload_item: 12_000,
  unload_all_items: 3000,
  delete_item_asset: 4000,
  prepare_item_scene: 45_000,
  activate_pp_preset: 3500,
  get_pp_effects_detail: 4000,
  save_pp_preset: 4000,
  co_status: 5000,
  co_trigger: 30_000,
  co_needs_reload: 5000,
  co_reload: 30_000,
  list_backgrounds: 5000,
  get_model_position: 1500,
  move_model: 1500,
  physics_wind: 3000,
  get_model_config_reload_status: 5000,
}
