/**
 * Name and group of the launcher's own item scene in VTube Studio, through which it shows all others. They are cut off
 * because VTube Studio truncates names after 22 characters.
 */
export const sceneSlot = { name: 'TVR_LIVE_PRESET_ADVANC', group: 'TVR_LIVE_PRESET_RUNTIM' } as const
