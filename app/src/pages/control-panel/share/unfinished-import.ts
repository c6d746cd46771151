import { type UnfinishedImport, unfinishedImportKey } from '../../../../bridge/unfinished-import.ts'
import { showMessageBox } from '../../../components/message-box.ts'
import { i18n } from '../../../services/i18n.ts'
import { readStoredRecord, storeChanges } from '../../../services/settings-file.ts'
import type { ControlPanelPage } from '../control-panel-page.ts'
import { importAtItsPlace } from './import-coordinator.ts'

/** Asks whether to go on with an import in which the launcher was ended. */
export async function offerUnfinishedImport(panel: ControlPanelPage): Promise<void> {
  const left = readStoredRecord(unfinishedImportKey) as UnfinishedImport | null
  if (!left) return
  await forgetUnfinishedImport()
  const { bundlePath, types, tabId } = left
  const isWanted = await showMessageBox({
    text: i18n.t('cp.share.unfinished', { name: bundlePath.split(/[\\/]/).at(-1) ?? '' }),
    confirmText: i18n.t('cp.share.importAgain'),
    cancelText: i18n.t('cp.share.leaveOut'),
  })
  if (!isWanted) return
  await panel.enterControlPanel()
  await importAtItsPlace(panel, { bundleType: types[0], manifest: { tabId } }, bundlePath, '')
}

/** Everything of it is in its place, or the user knows why not. */
export async function forgetUnfinishedImport(): Promise<void> {
  await storeChanges([{ path: [unfinishedImportKey], removed: true }])
}
