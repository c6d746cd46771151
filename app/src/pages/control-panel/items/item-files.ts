import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import { showMessageBox } from '../../../components/message-box.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { importAssets } from '../cards/import-assets.ts'
import * as cpUtils from '../cp-utils.ts'
import type { CPTabBase } from '../tab-base.ts'
import { cpUserData } from '../user-data.ts'
import type { KnownItems } from './known-items.ts'

/** Makes a second item of the same file, with settings of its own. It stands beside the first. */
export async function duplicateItem(fileName: string, known: KnownItems): Promise<void> {
  const answer = await apiService.cpCopyItemAsset(fileName)
  if (!answer.success)
    return showWarning(i18n.t('cp.items.copyFailed', { reason: reasonOf(answer) || 'unknown error' }))
  placeBeside(fileName, answer.newFileName, known.items)
  await known.fetch({ force: true })
  showSuccess(i18n.t('cp.items.copied'))
}

/** All cards get a place in the user's order by this, or the new one would stand somewhere else after the next look. */
function placeBeside(fileName: string, newFileName: string, items: readonly ItemRecord[]): void {
  const order = cpUserData.sortItems('items', items, item => item.fileName).map(item => item.fileName)
  const others = order.filter(name => name !== newFileName)
  const place = others.indexOf(fileName)
  if (place >= 0) cpUserData.setSortOrder('items', others.toSpliced(place + 1, 0, newFileName))
}

/** Removes the file from VTube Studio's folder, not only the card. */
export async function deleteItem(asker: Pick<CPTabBase, 't'>, fileName: string, known: KnownItems): Promise<void> {
  const question = isCopy(fileName) ? 'cp.items.deleteCopyConfirm' : 'cp.items.deleteOriginalConfirm'
  const message = asker.t(question, '', { name: fileName })
  const isMeant = await cpUtils.showConfirmDialog(
    asker,
    asker.t('cp.items.deleteTitle'),
    message,
    asker.t('cp.delete'),
    'destroys',
  )
  if (!isMeant) return
  const answer = await apiService.cpDeleteItemAsset(fileName)
  if (!answer.success) return showWarning(i18n.t('cp.deleteFailed', { reason: reasonOf(answer) || 'unknown error' }))
  cpUserData.removeItem('items', fileName)
  await known.fetch({ force: true })
  showSuccess(i18n.t('cp.items.deleted'))
}

export function isCopy(fileName: string): boolean {
  return /_copy_\d+(\.[^./\\]+)?$/i.test(fileName)
}

export function importItems(tab: CPTabBase, known: KnownItems): Promise<unknown> {
  return importAssets(tab, 'items', i18n.t('cp.pickItemAssets'), () => known.fetch({ force: true }))
}

/** Makes a page that plays the film. Only the user himself can bring a page on stage, and there are two ways to do it. */
export async function makeVideoPage({ fileName, filePath }: ItemRecord, known: KnownItems): Promise<void> {
  const answer = await apiService.cpGenerateVideoHtml({ sourceFileName: fileName })
  if (!answer.success) {
    const isTaken = answer.code === 'VIDEO_HTML_TARGET_EXISTS'
    const reason = isTaken ? i18n.t('cp.items.videoGenerateConflict') : reasonOf(answer)
    return showWarning(reason || i18n.t('cp.items.videoGenerateFailed'))
  }
  await known.fetch({ force: true, silent: true })
  const name = answer.htmlFileName
  const path = filePath.replace(/[^\\/]+$/, () => name)
  void offerPath(name, path)
}

/** VTube Studio asks for it. Not awaited above: the items need not wait until the user has read it. */
async function offerPath(name: string, path: string): Promise<void> {
  const isWanted = await showMessageBox({
    text: i18n.t('cp.items.videoGenerateSuccess', { name, path }),
    confirmText: i18n.t('cp.items.copyPath'),
    cancelText: i18n.t('dialog.close'),
  })
  if (!isWanted) return
  await navigator.clipboard.writeText(path).then(
    () => showSuccess(i18n.t('cp.items.pathCopied')),
    () => showWarning(path),
  )
}
