import * as cpUtils from '../../cp-utils.ts'
import type { CPTabBase } from '../../tab-base.ts'
import { hasPreset } from '../preset-names.ts'

/** Asks for the name of a new preset, and before replacing an existing one. Undefined if the user cancelled. */
export async function askForPresetName(
  tab: Pick<CPTabBase, 't'>,
  namesInUse: () => Promise<readonly string[]>,
): Promise<string | undefined> {
  const words: Readonly<Record<string, string>> = { 'dialog.cancel': tab.t('cp.ppClose'), 'dialog.confirm': 'OK' }
  const name = await cpUtils.showAliasDialog(
    { t: key => words[key] ?? key },
    { title: tab.t('cp.ppSaveAsNew'), placeholder: tab.t('cp.ppSavePrompt'), maxLength: 100 },
  )
  if (!name || !hasPreset(await namesInUse(), name)) return name
  const question = tab.t('cp.ppReplaceConfirm', '', { name })
  const agreed = await cpUtils.showConfirmDialog(
    tab,
    tab.t('cp.ppReplaceTitle'),
    question,
    tab.t('cp.ppReplace'),
    'destroys',
  )
  return agreed ? name : undefined
}
