import { stat } from 'node:fs/promises'
import { pathToFileURL } from 'node:url'
import type { FileFilter } from '../../platform/shell/types.ts'
import { isLocalPath } from '../../shared/local-path.ts'
import { choosable } from '../../shared/media-files.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import type {
  AssetImport,
  AudioFile,
  BundleInstallation,
  ChosenShare,
  ExportedShare,
  ImportedAssets,
  InstalledAssets,
  ShareExport,
  ShareImport,
  ShareImportReply,
} from '../bridge/control-panel.ts'
import { type UnfinishedImport, unfinishedImportKey } from '../bridge/unfinished-import.ts'
import { localJson } from '../lib/panel-routes.ts'
import { changeSharedRendererState } from '../lib/renderer-state.ts'
import { underRuntimeWatchdog } from '../lib/runtime-watchdog.ts'
import { state } from '../lib/shared.ts'
import { untilStopped } from '../lib/stoppable-transfer.ts'

/** Requests of the control panel that begin with a file dialog or bring files of others. */

interface ImportDialog {
  readonly several: boolean
  readonly filters: readonly FileFilter[]
}

const { photos, photosAndGifs, films, songs } = choosable
const music = [
  { name: 'Audio', extensions: songs },
  { name: 'All Files', extensions: ['*'] },
]

const importDialogs: Readonly<Record<string, ImportDialog>> = {
  models: { several: false, filters: [{ name: 'ZIP', extensions: ['zip'] }] },
  items: {
    several: true,
    filters: [
      { name: 'Supported', extensions: ['zip', ...photosAndGifs] },
      { name: 'ZIP', extensions: ['zip'] },
      { name: 'Images', extensions: photosAndGifs },
    ],
  },
  backgrounds: {
    several: true,
    filters: [
      { name: 'Supported', extensions: [...photos, ...films] },
      { name: 'Images', extensions: photos },
      { name: 'Videos', extensions: films },
    ],
  },
  effects: { several: true, filters: [{ name: 'VTS Effects', extensions: ['json'] }] },
  audio: { several: true, filters: music },
}

export async function importAssets(payload: AssetImport): Promise<Answer<ImportedAssets>> {
  const { source_paths, sourcePaths, ...asked }: UnknownRecord = { ...payload }
  const domain = String(asked.domain ?? '').trim()
  const dialog = Object.hasOwn(importDialogs, domain) ? importDialogs[domain] : undefined
  if (!dialog) return { success: false, error: `Unsupported import domain: ${domain}` }
  const given = [source_paths, sourcePaths].find(Array.isArray) ?? []
  let sources: readonly unknown[] = given.map(sourceEntry).filter(entry => entry !== null)
  if (sources.length === 0) {
    const title = textOf(asked.title)
    sources = (await state.shell?.dialogs.chooseFiles({ ...dialog, title })) ?? []
  }
  if (sources.length === 0) return { success: false, cancelled: true, importedCount: 0, failedCount: 0 }
  return localJson('cp-import-assets', { domain, source_paths: sources })
}

/** A path, or a record that says more about it; null when it names none. */
function sourceEntry(entry: unknown): UnknownRecord | string | null {
  if (!isRecord(entry)) return String(entry ?? '').trim() || null
  const path = [entry.path, entry.source_path, entry.sourcePath].map(value => textOf(value).trim()).find(Boolean)
  return path ? { ...entry, path } : null
}

export async function installBundleAssets(payload: BundleInstallation): Promise<Answer<InstalledAssets>> {
  const { assets } = payload
  if (!Array.isArray(assets) || assets.length === 0) {
    return { success: false, error: 'No bundle assets provided', installedCount: 0, failedCount: 0 }
  }
  return guardedByWatchdog(payload, () => localJson('cp-install-bundle-assets', { assets }))
}

const shareFilters = [{ name: 'Share Bundle', extensions: ['zip'] }]
/** A manifest alone is a share, too. */
const importFilters = [{ name: 'Share Bundle', extensions: ['zip', 'json'] }]

export async function exportShare(payload: ShareExport): Promise<Answer<ExportedShare>> {
  const output_path = await state.shell?.dialogs.chooseSaveFile({
    title: textOf(payload.title) || '导出分享包',
    suggestedName: shareFileName(textOf(payload.defaultName)),
    filters: shareFilters,
  })
  if (!output_path) return { success: false, cancelled: true }
  return untilStopped(() => localJson('cp-export-share', { ...payload, output_path }))
}

export function shareFileName(wanted: string): string {
  const name = allowedFileName(wanted || 'cp-share.zip')
  return name.endsWith('.zip') ? name : `${name}.zip`
}

/** Windows refuses some characters in names. */
export function allowedFileName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is replaced here
  return name.replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '_')
}

export async function importShare(payload: ShareImport): Promise<Answer<ChosenShare>> {
  const { bundlePath }: UnknownRecord = { ...payload }
  const given = (textOf(payload.bundle_path) || textOf(bundlePath)).trim()
  const title = textOf(payload.title) || '导入分享包'
  const bundle_path =
    given || (await state.shell?.dialogs.chooseFiles({ title, filters: importFilters, several: false }))?.[0]
  if (!bundle_path) return { success: false, cancelled: true }
  if (/\.json$/i.test(bundle_path)) return { success: true, jsonOnly: true, filePath: bundle_path }

  const { global_edition: _, ...request } = payload
  const unfinished: UnfinishedImport = {
    bundlePath: bundle_path,
    types: textOf(payload.expected_type).split('|'),
    tabId: textOf(payload.expected_tab_id),
  }
  await changeSharedRendererState([{ path: [unfinishedImportKey], value: unfinished }])
  const result = await guardedByWatchdog(payload, () =>
    untilStopped(() => localJson<ShareImportReply>('cp-import-share', { ...request, bundle_path })),
  )
  const chosen = { selectedFilePath: bundle_path }
  return { ...result, ...chosen, ...(isRecord(result.data) ? { data: { ...result.data, ...chosen } } : {}) }
}

/** Installing protected files may bring up the runtime. */
function guardedByWatchdog<Members extends object>(
  payload: { readonly global_edition?: boolean },
  run: () => Promise<Answer<Members>>,
): Promise<Answer<Members>> {
  const isGlobal = payload.global_edition === true
  return underRuntimeWatchdog(state.currentVtsRoot, isGlobal, { probeRuntimeOnSuccess: true }, run)
}

export async function selectAudioFile(title?: string): Promise<Answer<AudioFile>> {
  const chosen = await state.shell?.dialogs.chooseFiles({
    title: textOf(title) || '选择工作流音频',
    filters: music,
    several: false,
  })
  if (!chosen?.[0]) return { success: false, cancelled: true }
  const name = chosen[0].split(/[\\/]/).at(-1) || 'audio'
  const path = isLocalPath(chosen[0]) ? chosen[0] : await localCopyOf(chosen[0])
  if (!path) return { success: false, error: `Not copied: ${name}` }
  const size = await stat(path).then(
    found => found.size,
    () => 0,
  )
  return { success: true, path, url: pathToFileURL(path).href, name, size }
}

/** Whoever reads the workflow later cannot know that the user himself has chosen a file on another computer. */
async function localCopyOf(file: string): Promise<string> {
  const answer = await localJson<ImportedAssets>('cp-import-assets', { domain: 'audio', source_paths: [file] })
  const [copy] = answer.success ? answer.results : []
  return copy?.success ? copy.targetPath : ''
}
