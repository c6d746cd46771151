/**
 * Beginning of the ids of the launcher's hotkeys. The mark is in the id because VTube Studio removes all members that
 * it doesn't know when it saves a model.
 */
export const launcherHotkeyPrefix = '5eed1a00'

export function isLauncherHotkeyID(id: unknown): boolean {
  return typeof id === 'string' && id.startsWith(launcherHotkeyPrefix)
}
