import { type UnfinishedImport, unfinishedImportKey } from '../../../../bridge/unfinished-import.ts'
import { showMessageBox } from '../../../components/message-box.ts'
import { i18n } from '../../../services/i18n.ts'
import { readStoredRecord, storeChanges } from '../../../services/settings-file.ts'
import type { ControlPanelPage } from '../control-panel-page.ts'
import { importByType } from './import-coordinator.ts'

/** Offers to repeat an import during which the launcher was closed. */
export async function offerUnfinishedImport(panel: ControlPanelPage): Promise<void> {
  const unfinished = readStoredRecord(unfinishedImportKey) as UnfinishedImport | null
  if (!unfinished) return
  await clearUnfinishedImport()
  const { bundlePath, types, tabId } = unfinished
  const isWanted = await showMessageBox({
    text: i18n.t('cp.share.unfinished', { name: bundlePath.split(/[\\/]/).at(-1) ?? '' }),
    confirmText: i18n.t('cp.share.importAgain'),
    cancelText: i18n.t('cp.share.leaveOut'),
  })
  if (!isWanted) return
  await panel.enterControlPanel()
  await importByType(panel, { bundleType: types[0], manifest: { tabId } }, bundlePath, '')
}

/** Removes the record of a running import. Call this when the import is complete or has failed with a message. */
export async function clearUnfinishedImport(): Promise<void> {
  await storeChanges([{ path: [unfinishedImportKey], removed: true }])
}
