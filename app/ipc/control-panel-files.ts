/*
 * Runs the control panel's file operations: importing assets, installing, exporting and importing
 * bundles, and choosing music. The functions take paths from the page or ask with a dialog, then
 * hand the work to a `cp-` command through `localJson`. A closed dialog gives `cancelled` rather
 * than an error. Bundle installations also run under the runtime watchdog, and bundle transfers
 * inside `runStoppable`. An import of a ZIP bundle is recorded on disk before it begins.
 */
import { pathToFileURL } from 'node:url'
import { statIfReadable } from '../../platform/file-lookup.ts'
import type { FileFilter } from '../../platform/shell/types.ts'
import { isLocalPath } from '../../shared/local-path.ts'
import { selectableExtensions } from '../../shared/media-files.ts'
import { isRecord, textOf, trimmedText, type UnknownRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import type {
  AssetImport,
  AudioFile,
  BundleExportRequest,
  BundleImportReply,
  BundleImportRequest,
  BundleInstallation,
  ExportedBundle,
  ImportedAssets,
  InstalledAssets,
  OpenedBundle,
} from '../bridge/control-panel.ts'
import { type UnfinishedImport, unfinishedImportKey } from '../bridge/unfinished-import.ts'
import { isChineseEdition, pageLanguage } from '../lib/page-language.ts'
import { localJson } from '../lib/panel-routes.ts'
import { changeSharedRendererState } from '../lib/renderer-state.ts'
import { runtimeWatchdog } from '../lib/runtime-watchdog.ts'
import { state } from '../lib/shared.ts'
import { runStoppable } from '../lib/stoppable-transfer.ts'

interface ImportDialog {
  readonly several: boolean
  readonly filters: readonly LocalFilter[]
}

/**
 * Keeps the name in all three languages, since the page's language is only looked up when a dialog
 * opens.
 */
interface LocalFilter extends Omit<FileFilter, 'name'> {
  readonly name: Text
}

const { photos, photosAndGifs, films, songs } = selectableExtensions
const music: readonly LocalFilter[] = [
  { name: { zh: '音频', en: 'Audio', ja: '音楽' }, extensions: songs },
  { name: { zh: '所有文件', en: 'All Files', ja: 'すべてのファイル' }, extensions: ['*'] },
]
const zipFiles: LocalFilter = { name: { zh: 'ZIP', en: 'ZIP', ja: 'ZIP' }, extensions: ['zip'] }
const supported = { zh: '支持的文件', en: 'Supported', ja: '対応ファイル' }
const images = { zh: '图片', en: 'Images', ja: '画像' }

/**
 * Also the list of permitted domains: `importAssets` refuses a domain without an entry here before
 * it opens a dialog or asks the backend.
 */
const importDialogs: Readonly<Record<string, ImportDialog>> = {
  models: { several: false, filters: [zipFiles] },
  items: {
    several: true,
    filters: [
      { name: supported, extensions: ['zip', ...photosAndGifs] },
      zipFiles,
      { name: images, extensions: photosAndGifs },
    ],
  },
  backgrounds: {
    several: true,
    filters: [
      { name: supported, extensions: [...photos, ...films] },
      { name: images, extensions: photos },
      { name: { zh: '视频', en: 'Videos', ja: '動画' }, extensions: films },
    ],
  },
  effects: {
    several: true,
    filters: [{ name: { zh: '特效', en: 'VTS Effects', ja: 'エフェクト' }, extensions: ['json'] }],
  },
  audio: { several: true, filters: music },
}

/** Names the file types of a dialog in the language of the page, from which its title comes. */
export function withTranslatedNames(filters: readonly LocalFilter[]): FileFilter[] {
  const language = pageLanguage(!isChineseEdition())
  return filters.map(filter => ({ ...filter, name: filter.name[language] }))
}

/**
 * Imports the files that the page names, or those chosen in a dialog if it names none. Only the
 * domain and the sources go to the backend.
 */
export async function importAssets(payload: AssetImport): Promise<Answer<ImportedAssets>> {
  const { source_paths, sourcePaths, ...asked }: UnknownRecord = { ...payload }
  const domain = trimmedText(asked.domain)
  // `hasOwn` keeps inherited names out: the domain `constructor` would otherwise find a member of
  // every object and pass as a dialog.
  const dialog = Object.hasOwn(importDialogs, domain) ? importDialogs[domain] : undefined
  if (!dialog) return { success: false, error: `Unsupported import domain: ${domain}` }
  // The first spelling that holds an array wins, even if that array is empty.
  const given = [source_paths, sourcePaths].find(Array.isArray) ?? []
  // Entries without a path are dropped. If none remains, the dialog opens as if the page had given
  // nothing.
  let sources: readonly unknown[] = given.map(sourceEntry).filter(entry => entry !== null)
  if (sources.length === 0) {
    const title = textOf(asked.title)
    sources =
      (await state.shell?.dialogs.chooseFiles({ ...dialog, filters: withTranslatedNames(dialog.filters), title })) ?? []
  }
  if (sources.length === 0) return { success: false, cancelled: true, importedCount: 0, failedCount: 0 }
  return localJson('cp-import-assets', { domain, source_paths: sources })
}

/** Accepts a path, or a record with a path and further details. Null when there is no path. */
function sourceEntry(entry: unknown): UnknownRecord | string | null {
  if (!isRecord(entry)) return trimmedText(entry) || null
  // The first spelling with text wins, trimmed. `{ path: ' ', source_path: ' C:\a.png ' }` becomes
  // a record whose `path` is `C:\a.png`, with its other members kept.
  const path = [entry.path, entry.source_path, entry.sourcePath].map(value => textOf(value).trim()).find(Boolean)
  return path ? { ...entry, path } : null
}

export async function installBundleAssets(payload: BundleInstallation): Promise<Answer<InstalledAssets>> {
  const { assets } = payload
  if (!Array.isArray(assets) || assets.length === 0) {
    return { success: false, error: 'No bundle assets provided', installedCount: 0, failedCount: 0 }
  }
  // `payload` goes along only for its edition; the command gets nothing but the assets.
  return guardedByWatchdog(payload, () => localJson('cp-install-bundle-assets', { assets }))
}

const sharePackage = { zh: '分享包', en: 'Share Bundle', ja: '共有パッケージ' }
const shareFilters = [{ name: sharePackage, extensions: ['zip'] }]
/** A bundle can also be a manifest without a ZIP file. */
const importFilters = [{ name: sharePackage, extensions: ['zip', 'json'] }]

export async function exportShare(payload: BundleExportRequest): Promise<Answer<ExportedBundle>> {
  const output_path = await state.shell?.dialogs.chooseSaveFile({
    title: textOf(payload.title) || '导出分享包',
    suggestedName: shareFileName(textOf(payload.defaultName)),
    filters: withTranslatedNames(shareFilters),
  })
  if (!output_path) return { success: false, cancelled: true }
  // `output_path` comes after the spread, so the path chosen in the dialog replaces one in the
  // payload. The dialog is over by now, so only the export itself is stoppable.
  return runStoppable(() => localJson('cp-export-share', { ...payload, output_path }))
}

/**
 * Forbidden characters are replaced before the ending is checked: `a:b?` becomes `a_b_` and then
 * `a_b_.zip`. An empty name becomes `cp-share.zip`.
 */
export function shareFileName(wanted: string): string {
  const name = allowedFileName(wanted || 'cp-share.zip')
  return name.endsWith('.zip') ? name : `${name}.zip`
}

/** Replaces the characters that Windows forbids in file names. */
export function allowedFileName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows forbids control characters in file names
  return name.replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '_')
}

/**
 * Imports a bundle from the given path or from a dialog. The order matters: settle the path,
 * answer for a bare manifest, record the import, and only then start the backend.
 */
export async function importShare(payload: BundleImportRequest): Promise<Answer<OpenedBundle>> {
  const { bundlePath }: UnknownRecord = { ...payload }
  const given = (textOf(payload.bundle_path) || textOf(bundlePath)).trim()
  const title = textOf(payload.title) || '导入分享包'
  const bundle_path =
    given ||
    (
      await state.shell?.dialogs.chooseFiles({ title, filters: withTranslatedNames(importFilters), several: false })
    )?.[0]
  if (!bundle_path) return { success: false, cancelled: true }
  // A manifest has no files to install, so the page gets its path back. This happens before the
  // record is written, so no unfinished import stays behind for it.
  if (/\.json$/i.test(bundle_path)) return { success: true, jsonOnly: true, filePath: bundle_path }

  // The edition is meant for the watchdog, which reads it from `payload`; the command gets the
  // rest.
  const { global_edition: _, ...request } = payload
  // What a later start needs to complete the import without asking again. An expected type of
  // `a|b` is stored as `a` and `b`, in that order.
  const unfinished: UnfinishedImport = {
    bundlePath: bundle_path,
    types: textOf(payload.expected_type).split('|'),
    tabId: textOf(payload.expected_tab_id),
  }
  // Must be awaited before the installation. Otherwise the launcher could end with files installed
  // and no record of them. Nothing in this function removes the record, whatever the backend
  // answers.
  await changeSharedRendererState([{ path: [unfinishedImportKey], value: unfinished }])
  const result = await guardedByWatchdog(payload, () =>
    runStoppable(() => localJson<BundleImportReply>('cp-import-share', { ...request, bundle_path })),
  )
  const chosen = { selectedFilePath: bundle_path }
  // The path is added at the top level and, if the answer has a `data` record, in there too. It is
  // spread last, so it replaces a `selectedFilePath` from the backend.
  return { ...result, ...chosen, ...(isRecord(result.data) ? { data: { ...result.data, ...chosen } } : {}) }
}

/** Watches the model runtime meanwhile, since installing encrypted files may start it. */
function guardedByWatchdog<Members extends object>(
  payload: { readonly global_edition?: boolean },
  run: () => Promise<Answer<Members>>,
): Promise<Answer<Members>> {
  // Only a real `true` counts as the global edition; a missing value doesn't.
  const isGlobal = payload.global_edition === true
  return runtimeWatchdog.withRuntimeWatchdog(state.currentVtsRoot, isGlobal, { probeRuntimeOnSuccess: true }, run)
}

export async function selectAudioFile(title?: string): Promise<Answer<AudioFile>> {
  const chosen = await state.shell?.dialogs.chooseFiles({
    title: textOf(title) || '选择工作流音频',
    filters: withTranslatedNames(music),
    several: false,
  })
  if (!chosen?.[0]) return { success: false, cancelled: true }
  // Splits at both kinds of slash, so `D:\music\a.mp3` gives `a.mp3`. Taken from the chosen file,
  // so the user sees this name even when a copy is played.
  const name = chosen[0].split(/[\\/]/).at(-1) || 'audio'
  const path = isLocalPath(chosen[0]) ? chosen[0] : await localCopyOf(chosen[0])
  if (!path) return { success: false, error: `Not copied: ${name}` }
  // A size that can't be read becomes 0 and doesn't fail the choice.
  const size = (await statIfReadable(path))?.size ?? 0
  // `pathToFileURL` escapes characters such as `#` and `%`, which would break an address joined by
  // hand.
  return { success: true, path, url: pathToFileURL(path).href, name, size }
}

/**
 * Copies music from a network drive to this computer. The page may not play network files, since an imported workflow
 * could name any.
 */
async function localCopyOf(file: string): Promise<string> {
  const answer = await localJson<ImportedAssets>('cp-import-assets', { domain: 'audio', source_paths: [file] })
  // One file was sent, so only the first result counts. A failed command, an empty list and a
  // failed copy all end as an empty path, which `selectAudioFile` reports as an error.
  const [copy] = answer.success ? answer.results : []
  return copy?.success ? copy.targetPath : ''
}
