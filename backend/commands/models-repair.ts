/*
 * Looks up one model file in the VTube Studio folder, has `repairModelFile` repair it, and turns
 * the download's progress and the outcome into answers for the page. When no file matches, it ends
 * before any repair begins.
 */
import { isSamePath } from '../../platform/files.ts'
import { type Text, textMembers } from '../../shared/text.ts'
import { findModelFiles } from '../models/encrypted-models.ts'
import { repairModelFile } from '../models/repair.ts'
import { serviceCommand } from '../services/command.ts'

/**
 * Repairs a model file. The path comes from the page, so only a model file inside the VTube Studio folder is accepted.
 */
export const repairModel = serviceCommand(async ({ args, progress }) => {
  // The argument only serves for the comparison. What gets repaired is the path that the search
  // itself has found.
  const file = (await findModelFiles(args.vtsFolder)).find(found => isSamePath(found, args.text('dat')))
  if (!file) return { success: false, ...textMembers('error', notFound) }
  progress({ key: 'progress.validatingFiles', message: '验证文件完整性...', percent: 10, scope: 'model' })
  const outcome = await repairModelFile(file, (downloaded, total, speed) => {
    // Without a total there is no share to show. Otherwise the download fills 10 to 95 percent: 50
    // of 200 bytes give 10 + round(21.25) = 31.
    if (total === 0) return
    const percent = 10 + Math.round((85 * downloaded) / total)
    progress({
      key: 'progress.preparingModelFiles',
      message: '准备模型文件...',
      percent,
      scope: 'model',
      downloaded,
      total,
      speed,
    })
  })
  return outcome === 'manual' ? manualDownload : { success: true, message: outcome }
})

const notFound: Text = {
  zh: '未找到该模型文件',
  en: 'This model file was not found',
  ja: 'このモデルファイルが見つかりませんでした',
}

const manualDownload = {
  success: false,
  code: 'MANUAL_REDOWNLOAD_REQUIRED',
  manual_redownload: true,
  ...textMembers('error', {
    zh: '该模型无法自动修复，请从购买处重新下载',
    en: 'This model cannot be repaired automatically; download it again where you bought it',
    ja: 'このモデルは自動で修復できません。購入元からもう一度ダウンロードしてください',
  }),
}
