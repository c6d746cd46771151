/*
 * Tries a command and, if its answer has the code `OLD_MODELS_DETECTED`, asks the user before
 * trying once more with consent. The message box is built from the model names in that answer and
 * from the texts at the end, in the page's language. Any other answer goes back to the caller
 * unchanged.
 */
import type { MessageBox } from '../../platform/shell/types.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { inLanguage, type Text } from '../../shared/text.ts'
import { pageLanguage } from '../lib/page-language.ts'
import { state } from '../lib/shared.ts'

/**
 * Runs a command. If models of the launcher's first version are in the way, asks the user to delete them, and runs it
 * again.
 */
export async function confirmOldModelsAndRetry(
  globalEdition: boolean,
  run: (confirmed: boolean) => Promise<AnyAnswer>,
): Promise<AnyAnswer> {
  // The first run goes without consent, so that the command can report old models instead of
  // acting on them.
  const result = await run(false)
  if (result.code !== 'OLD_MODELS_DETECTED') return result
  const { old_models: names } = result
  const box = oldModelsBox(Array.isArray(names) ? names.map(String) : [], pageLanguage(globalEdition))
  const answer = await state.shell?.dialogs.showMessage(box)
  // Only the first button, index 0, gives consent. Closing the box, the second button or a missing
  // shell all count as a refusal.
  if (answer === 0) return run(true)
  return { success: false, cancelled: true, error: globalEdition ? 'User cancelled' : '用户取消' }
}

function oldModelsBox(names: readonly string[], language: keyof Text): MessageBox {
  const { title, found, why, question, detail, buttons } = inLanguage(texts, language)
  const message = [`${found}\n${listOf(names, language)}`, why, question].join('\n\n')
  // `cancel: 1` points at the second button, "No". The order of `buttons` must therefore stay the
  // same in each language.
  return { kind: 'question', title, message, detail, buttons, cancel: 1 }
}

function listOf(names: readonly string[], language: keyof Text): string {
  const shown = names.slice(0, 3).join(', ')
  // Up to three names appear in full. Beyond that, the text gets the three shown names and the
  // total count.
  return names.length <= 3 ? shown : texts.andMore[language](shown, names.length)
}

const texts = {
  title: { zh: '检测到旧版本模型配置', en: 'Old Model Configuration Detected', ja: '以前のモデル設定が見つかりました' },
  found: {
    zh: '检测到以下 V1 启动器模型配置：',
    en: 'Detected V1 launcher model configurations:',
    ja: 'V1 ランチャーのモデル設定が見つかりました：',
  },
  why: {
    zh: 'V1 与 V2 的模型投影不兼容，需要先清理这些旧文件才能正常使用 V2。',
    en: 'V1 and V2 model projections are not compatible. These old files must be cleaned before V2 can load the models correctly.',
    ja: 'V1 と V2 には互換性がありません。V2 でモデルを正しく使うには、先に古いファイルを整理する必要があります。',
  },
  question: {
    zh: 'V1 中的快捷键、贴图和其他模型设置无法自动迁移。是否清理 V1 配置并继续启动？',
    en: 'V1 model settings cannot be migrated automatically. Do you want to clean the V1 configurations and continue?',
    ja: 'V1 のショートカットやテクスチャなどの設定は自動で引き継げません。V1 の設定を整理して続けますか？',
  },
  detail: {
    zh: '清理后将恢复为 DAT 中的初始模型设置，原 V1 设置需要重新配置。',
    en: 'After cleanup, the affected models will use their original DAT settings and must be customized again.',
    ja: '整理すると、対象のモデルは入手したときの状態に戻り、もう一度設定する必要があります。',
  },
  buttons: { zh: ['是', '否'], en: ['Yes', 'No'], ja: ['はい', 'いいえ'] },
  andMore: {
    zh: (shown: string, count: number) => `${shown} 等${count}个模型`,
    // English counts the rest, the other two languages the total: five models read "a, b, c and 2
    // more" here, but 5 there.
    en: (shown: string, count: number) => `${shown} and ${count - 3} more`,
    ja: (shown: string, count: number) => `${shown} など ${count} 個のモデル`,
  },
}
