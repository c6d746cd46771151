import { isDeleted, isThereSync, statIfThere } from '../../platform/file-lookup.ts'
import type { Text } from '../../shared/text.ts'
import { ActionFailure } from '../failures.ts'
import { installationAt } from '../vts/installation.ts'

/** The VTube Studio folder isn't there. Its models may still exist: the disk may not be connected. */
export class VtsFolderMissing extends ActionFailure {
  constructor(text: Text) {
    super(text, { code: 'VTS_FOLDER_MISSING' })
  }
}

/** Throws `VtsFolderMissing` when there is no such folder. */
export function checkVtsFolderExists(folder: string): void {
  if (isThereSync(folder)) return
  throw new VtsFolderMissing({
    zh: `找不到 VTube Studio 文件夹，请连接它所在的磁盘，或重新选择文件夹：${folder}`,
    en: `The VTube Studio folder was not found. Connect its disk, or choose the folder again: ${folder}`,
    ja: `VTube Studio のフォルダーが見つかりません。ディスクを接続するか、フォルダーを選び直してください：${folder}`,
  })
}

/** Throws `VtsFolderMissing` unless VTube Studio's model folder exists, or was certainly deleted. */
export async function checkModelsFolderExists(vtsFolder: string): Promise<void> {
  const { models } = installationAt(vtsFolder)
  if ((await statIfThere(models)) || (await isDeleted(models))) return
  throw new VtsFolderMissing({
    zh: `找不到 VTube Studio 文件夹，其中可能还有未保存的模型修改。请连接它所在的磁盘后重试：${vtsFolder}`,
    en: `The VTube Studio folder was not found. It may hold unsaved changes to your models. Connect its disk and try again: ${vtsFolder}`,
    ja: `VTube Studio のフォルダーが見つかりません。モデルの未保存の変更が残っている可能性があります。ディスクを接続して、もう一度お試しください：${vtsFolder}`,
  })
}
