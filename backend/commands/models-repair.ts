import { isSamePath } from '../../platform/files.ts'
import { errorText } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import { findModelFiles } from '../models/encrypted-models.ts'
import { repairModelFile } from '../models/repair.ts'

/** The path comes from the page: only a model file that is found in the VTube Studio folder counts. */
export const repairModel: Command = async ({ args, progress }) => {
  const file = (await findModelFiles(args.vtsFolder)).find(found => isSamePath(found, args.text('dat')))
  if (!file) return { success: false, error: '未找到该模型文件', error_en: 'This model file was not found' }
  try {
    progress({ message: '验证文件完整性...', percent: 10, scope: 'model' })
    const outcome = await repairModelFile(file, download => {
      const percent = 10 + Math.round((85 * download.downloaded) / download.total)
      progress({ message: '准备模型文件...', percent, scope: 'model', ...download })
    })
    return outcome === 'manual' ? manualDownload : { success: true, message: outcome }
  } catch (error) {
    return { success: false, error: `模型修复失败：${errorText(error)}`, error_en: errorText(error) }
  }
}

const manualDownload = {
  success: false,
  code: 'MANUAL_REDOWNLOAD_REQUIRED',
  manual_redownload: true,
  error: '该模型无法自动修复，请从购买处重新下载',
  error_en: 'This model cannot be repaired automatically; download it again where you bought it',
}
