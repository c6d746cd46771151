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
import { cardName } from './item-names.ts'
import { inCardOrder } from './item-order.ts'
import type { KnownItems } from './known-items.ts'

/**
 * Copies an item's file, so that the copy can have settings of its own. The copy's card comes right after the
 * original's.
 */
export async function duplicateItem(fileName: string, known: KnownItems): Promise<void> {
  const answer = await apiService.cpCopyItemAsset(fileName)
  if (!answer.success)
    return showWarning(i18n.t('cp.items.copyFailed', { reason: reasonOf(answer) || 'unknown error' }))
  orderAfter(fileName, answer.newFileName, known.items)
  await known.fetch({ force: true })
  showSuccess(i18n.t('cp.items.copied'))
}

/**
 * Stores the order of all cards with the copy after its original. Without a stored order, the next refresh would move
 * the copy.
 */
function orderAfter(fileName: string, newFileName: string, items: readonly ItemRecord[]): void {
  const order = inCardOrder(items).map(item => item.fileName)
  const others = order.filter(name => name !== newFileName)
  const index = others.indexOf(fileName)
  if (index >= 0) cpUserData.setSortOrder('items', others.toSpliced(index + 1, 0, newFileName))
}

/** Deletes an item's file from VTube Studio's folder, after asking the user. */
export async function deleteItem(asker: Pick<CPTabBase, 't'>, fileName: string, known: KnownItems): Promise<void> {
  const question = isCopy(fileName) ? 'cp.items.deleteCopyConfirm' : 'cp.items.deleteOriginalConfirm'
  const message = asker.t(question, '', { name: cardName(fileName) })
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

/**
 * Creates a web page that plays a video. VTube Studio has no API to load web pages, so the user is told how to do it.
 */
export async function makeVideoPage({ fileName, filePath }: ItemRecord, known: KnownItems): Promise<void> {
  const answer = await apiService.cpGenerateVideoHtml({ sourceFileName: fileName })
  if (!answer.success) {
    const exists = answer.code === 'VIDEO_HTML_TARGET_EXISTS'
    const reason = exists ? i18n.t('cp.items.videoGenerateConflict') : reasonOf(answer)
    return showWarning(reason || i18n.t('cp.items.videoGenerateFailed'))
  }
  await known.fetch({ force: true, silent: true })
  const name = answer.htmlFileName
  const path = filePath.replace(/[^\\/]+$/, () => name)
  void showPagePath(name, path)
}

/**
 * Shows the path of the new page, which the user must enter in VTube Studio. Not awaited by the caller, so that the
 * item list works meanwhile.
 */
async function showPagePath(name: string, path: string): Promise<void> {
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
