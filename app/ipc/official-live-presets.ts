/*
 * Answers the page's live-preset requests, mostly by handing each payload to a backend command.
 * The generic handlers come first in the table, and the entries after them replace those that need
 * more, such as a file dialog. Import, export and the choice of a storage folder get a path from
 * the user and answer `cancelled` if there is none. Sync and package download go through a
 * single-flight map, where the key functions decide which requests count as the same.
 */
import type { CommandName } from '../../backend/commands/index.ts'
import type { StoragePlace } from '../../backend/commands/live-presets.ts'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import { firstFilledText, isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import { livePresetRequests, type PackageExportRequest, type RemoteSync } from '../bridge/live-presets.ts'
import type { AnswerTo } from '../bridge/table.ts'
import { startFolderFor, storeFolderIn } from '../lib/preset-store-folder.ts'
import { withOptsJson } from '../lib/python-bridge.ts'
import { readReleases } from '../lib/release-list.ts'
import { askBackend, askOrReject, handlersByCommand } from '../lib/service-answer.ts'
import { isPackaged, state } from '../lib/shared.ts'
import { runStoppable } from '../lib/stoppable-transfer.ts'
import { allowedFileName, withTranslatedNames } from './control-panel-files.ts'

const livePresetPackage = { zh: '直播预设包', en: 'Live Preset Package', ja: 'ライブプリセットパッケージ' }
const packageFilters = [{ name: livePresetPackage, extensions: ['zip'] }]
const cancelled = { success: false, cancelled: true } as const

/** The page and its control panel can ask for the same download or sync at the same moment. They share one. */
const downloads = new SingleFlightByKey<AnswerTo<'officialRemotePackageDownload'>>()
const syncs = new SingleFlightByKey<AnswerTo<'officialRemoteSync'>>()

export function register(): void {
  registerHandlers(livePresetRequests, {
    ...handlersByCommand(livePresetRequests, askOrReject),
    // A path in the payload skips the dialog. Without a path or a shell, `chosen` stays undefined
    // and the backend is never asked.
    async officialPackageImport(payload) {
      // The path may come under three names, and the first filled one wins. The spread also turns
      // a missing payload into an empty record.
      const { packagePath, package_path, path: file }: UnknownRecord = { ...payload }
      const given = firstFilledText(packagePath, package_path, file)
      const title = textOf(payload?.title) || '导入直播预设包'
      const dialog = { title, filters: withTranslatedNames(packageFilters), several: false }
      const chosen = given || (await state.shell?.dialogs.chooseFiles(dialog))?.[0]
      return chosen ? ask('official-package-import', { ...payload, packagePath: chosen }) : cancelled
    },
    officialPackageExport: exportPackage,
    officialStorageChoose: ({ title }) => chooseStorage(textOf(title)),

    // Two requests with equal keys share one backend call, and the call carries the request of
    // whoever came first.
    officialRemoteSync: request => syncs.run(remoteSyncFlightKey(request), () => ask('official-remote-sync', request)),
    officialRemotePackageDownload: request =>
      downloads.run(remotePackageDownloadFlightKey({ ...request }), () =>
        ask('official-remote-package-download', request),
      ),
    officialReleaseList: async ({ address }) => ({ success: true, releases: await readReleases(textOf(address)) }),
  })
}

async function exportPackage(payload: PackageExportRequest): Promise<AnswerTo<'officialPackageExport'>> {
  // The suggested name passes through `allowedFileName`, because it can come from the page.
  const outputPath = await state.shell?.dialogs.chooseSaveFile({
    title: textOf(payload.title) || '导出直播预设包',
    suggestedName: allowedFileName(textOf(payload.defaultName) || 'official-live-preset-package.zip'),
    filters: withTranslatedNames(packageFilters),
  })
  if (!outputPath) return cancelled
  // `outputPath` stands after the spread, so the user's choice replaces any path in the payload.
  return runStoppable(() => ask('official-package-export', { ...payload, outputPath }))
}

async function chooseStorage(title: string): Promise<Answer<StoragePlace>> {
  const now = await ask<StoragePlace>('official-storage-info')
  // If the backend can't tell the present place, the defaults apply and the folder dialog still
  // opens.
  const { storageRoot = '', developmentBuildPath = false } = now.success ? now : {}
  const chosen = await state.shell?.dialogs.chooseFolder({
    title: title.trim().slice(0, 160) || '选择直播预设包位置',
    startIn: startFolderFor({ storageRoot, developmentBuildPath }, process.execPath, isPackaged),
  })
  // The backend gets the folder that `storeFolderIn` derives from the choice, not the choice
  // itself.
  return chosen ? ask('official-storage-set', { storageRoot: storeFolderIn(chosen) }) : cancelled
}

export function remoteSyncFlightKey({ catalogUrl, url, edition }: RemoteSync): string {
  // A request with only `url: 'u'` gives `sync:u:default`. Anything else in a request that should
  // keep two syncs apart must be added here.
  return ['sync', firstFilledText(catalogUrl, url) || 'default', firstFilledText(edition) || 'default'].join(':')
}

export function remotePackageDownloadFlightKey(payload: UnknownRecord): string {
  // The details may lie in `package` or directly in the payload. Both forms give the same key.
  const offer = isRecord(payload.package) ? payload.package : payload
  const id = firstFilledText(offer.packageId, offer.package_id, offer.id) || 'unknown'
  // Lower case lets `AB12` and `ab12` count as the same hash.
  const hash = firstFilledText(offer.sha256, offer.hash).toLowerCase()
  const address = firstFilledText(offer.downloadUrl, offer.download_url, offer.url)
  return ['download', id, firstFilledText(offer.version), hash, address].join(':')
}

/** Rejects when the backend command itself fails. */
function ask<Members extends object>(command: CommandName, payload?: object): Promise<Answer<Members>> {
  return askBackend(command, payload ? withOptsJson(payload) : {}, { reasonIn: ['error', 'message'] })
}
