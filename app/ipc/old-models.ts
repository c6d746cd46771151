import { payloadOf } from '../../shared/results.ts'
import type { BackendResult } from '../bridge/models.ts'
import { state } from '../lib/shared.ts'

/** Models of the previous launcher stand in the way: asks the user, then runs the same command with their consent. */
export async function confirmOldModelsAndRetry(
  globalEdition: boolean,
  run: (confirmed: boolean) => Promise<BackendResult>,
): Promise<BackendResult> {
  const result = await run(false)
  if (result.code !== 'OLD_MODELS_DETECTED') return result
  const { old_models: names } = payloadOf(result)
  const box = oldModelsBox(Array.isArray(names) ? names.map(String) : [], globalEdition)
  const answer = await state.shell?.dialogs.showMessage(box)
  if (answer === 0) return run(true)
  return { success: false, cancelled: true, error: globalEdition ? 'User cancelled' : '用户取消' }
}

function oldModelsBox(names: readonly string[], globalEdition: boolean) {
  const common = { kind: 'question', cancel: 1 } as const
  const list = listOf(names, globalEdition)
  if (globalEdition) {
    return {
      ...common,
      title: 'Old Model Configuration Detected',
      message: [
        `Detected V1 launcher model configurations:\n${list}`,
        'V1 and V2 model projections are not compatible. These old files must be cleaned before V2 can load the models correctly.',
        'V1 model settings cannot be migrated automatically. Do you want to clean the V1 configurations and continue?',
      ].join('\n\n'),
      detail: 'After cleanup, the affected models will use their original DAT settings and must be customized again.',
      buttons: ['Yes', 'No'],
    }
  }
  return {
    ...common,
    title: '检测到旧版本模型配置',
    message: [
      `检测到以下 V1 启动器模型配置：\n${list}`,
      'V1 与 V2 的模型投影不兼容，需要先清理这些旧文件才能正常使用 V2。',
      'V1 中的快捷键、贴图和其他模型设置无法自动迁移。是否清理 V1 配置并继续启动？',
    ].join('\n\n'),
    detail: '清理后将恢复为 DAT 中的初始模型设置，原 V1 设置需要重新配置。',
    buttons: ['是', '否'],
  }
}

function listOf(names: readonly string[], globalEdition: boolean): string {
  const shown = names.slice(0, 3).join(', ')
  if (names.length <= 3) return shown
  return globalEdition ? `${shown} and ${names.length - 3} more` : `${shown} 等${names.length}个模型`
}
