/** The page's records that the main process knows, too. The settings file has them under these names. */
export const settingsKey = 'vessarine_config'
export const panelStateKey = 'cp_control_panel_state'
