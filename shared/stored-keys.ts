/** Keys of the page's records in the settings file. The main process reads these records too. */
export const settingsKey = 'vessarine_config'
export const panelStateKey = 'cp_control_panel_state'
