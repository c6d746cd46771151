import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'

/** Names come with folders, endings and in any case; this is what makes two of them the same background. */
export function backgroundKey(name: string): string {
  const last = name.trim().split(/[\\/]/).at(-1) ?? ''
  return last.replace(/\.(png|jpg|mp4)$/i, '').toLowerCase()
}

export function findBackground(backgrounds: readonly BackgroundEntry[], id: string): BackgroundEntry | null {
  const key = backgroundKey(id)
  if (key === '') return null
  const isMeant = ({ nameNoExt, fileName, filePath, hotkeyID, rawName }: BackgroundEntry) =>
    hotkeyID === id || [nameNoExt, fileName, filePath, hotkeyID, rawName].some(name => backgroundKey(name) === key)
  // `beach.png.png` must not bring `beach.png`
  return backgrounds.find(({ nameNoExt }) => nameNoExt === id) ?? backgrounds.find(isMeant) ?? null
}

/** What switching to a background costs the viewers. */
export type SwitchCost = 'nothing' | 'reload' | 'restart'

export function costOf({
  needsReload,
  needsRestart,
}: Pick<BackgroundEntry, 'needsReload' | 'needsRestart'>): SwitchCost {
  if (needsRestart) return 'restart'
  return needsReload ? 'reload' : 'nothing'
}

/** The list as the model's newest status has it: other tabs may have had the hotkeys loaded, or the model is another. */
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

/** Whether one click brings it at once. */
export function isReady(background: BackgroundEntry): boolean {
  return background.hotkeyID !== '' && costOf(background) === 'nothing'
}
