/**
 * VTube Studio drops every member that it does not know when it saves a model's file, so the launcher's hotkeys are
 * marked in the one text that it keeps: the beginning of their ids.
 */
export const launcherHotkeyMark = '5eed1a00'

export function isLauncherHotkeyID(id: unknown): boolean {
  return typeof id === 'string' && id.startsWith(launcherHotkeyMark)
}
