/*
 * Maps a click on a setting's file buttons to an action: emptying the value, or picking a file and
 * storing its name through the editor.
 */
import type { Panel } from '../../panel.ts'
import type { FileSource } from './effect-draft.ts'
import type { EffectEditor } from './effect-editor.ts'
import { pickFile } from './file-picker.ts'

/** Returns the handler of a click on a setting's file. Null if the click was elsewhere. */
export function fileClickHandler(target: HTMLElement, editor: EffectEditor, cp: Panel): (() => unknown) | null {
  const { cpAction, configId, source } = target.closest<HTMLElement>('.cp-pp-file > button')?.dataset ?? {}
  if (!configId) return null
  if (cpAction === 'clear-postfx-item-file') return () => editor.change(configId, '')
  // Any source other than "backgrounds" counts as items.
  return () => chooseFile(editor, cp, configId, source === 'backgrounds' ? 'backgrounds' : 'items')
}

async function chooseFile(editor: EffectEditor, cp: Panel, configID: string, source: FileSource): Promise<void> {
  const fileName = await pickFile(cp, source, editor.valueOf(configID))
  // Undefined leaves the setting untouched; an empty name would still be stored.
  if (fileName !== undefined) editor.change(configID, fileName)
}
