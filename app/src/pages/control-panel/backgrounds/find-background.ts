import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'

/**
 * Returns the key by which background names are compared: the file name without folders and extension, in lower case.
 */
export function backgroundKey(name: string): string {
  const last = name.trim().split(/[\\/]/).at(-1) ?? ''
  return last.replace(/\.(png|jpg|mp4)$/i, '').toLowerCase()
}

export function findBackground(backgrounds: readonly BackgroundEntry[], id: string): BackgroundEntry | null {
  const key = backgroundKey(id)
  if (key === '') return null
  const isMeant = ({ nameNoExt, fileName, filePath, hotkeyID, rawName }: BackgroundEntry) =>
    hotkeyID === id || [nameNoExt, fileName, filePath, hotkeyID, rawName].some(name => backgroundKey(name) === key)
  // Exact names first: `beach.png.png` must not find `beach.png`
  return backgrounds.find(({ nameNoExt }) => nameNoExt === id) ?? backgrounds.find(isMeant) ?? null
}

/** What viewers notice when the background is switched: nothing, a reload of the model, or a restart. */
export type SwitchCost = 'nothing' | 'reload' | 'restart'

export function costOf({
  needsReload,
  needsRestart,
}: Pick<BackgroundEntry, 'needsReload' | 'needsRestart'>): SwitchCost {
  if (needsRestart) return 'restart'
  return needsReload ? 'reload' : 'nothing'
}

/**
 * Returns the list with hotkeys and states from the newest status, since other tabs may have reloaded the model, or
 * another one was loaded.
 */
export function withStatus(
  backgrounds: readonly BackgroundEntry[],
  { domains }: ModelConfigReloadStatus,
): readonly BackgroundEntry[] {
  const states = new Map(domains.backgrounds.items.map(item => [item.file, item]))
  return backgrounds.map(background => {
    const state = states.get(background.fileName)
    if (!state) return background
    const { hotkeyID, needsReload, needsRestart } = state
    const hasBound = hotkeyID !== ''
    return { ...background, hotkeyID, hasBound, needsReload, needsRestart, needsApply: needsReload || needsRestart }
  })
}

/** Whether the background can be shown without a setup. */
export function isReady(background: BackgroundEntry): boolean {
  return background.hotkeyID !== '' && costOf(background) === 'nothing'
}
