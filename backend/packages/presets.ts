import * as v from 'valibot'
import { isMissing, readIfThere } from '../../platform/file-lookup.ts'
import { withoutMusicPaths } from '../../shared/foreign-music.ts'
import { isGif, isStillImage, isVideo } from '../../shared/media-files.ts'
import { isTooLarge, text } from '../../shared/outside-records.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { isDiskError } from '../disk-errors.ts'
import { ActionFailure, throwExplained } from '../failures.ts'
import { parseForeignJson } from '../json-file.ts'
import { hasBlankFile, isDamaged, markDamaged } from './damage.ts'
import { InstalledPackage } from './installed-package.ts'
import { oversizedPackage, type PackageAsset, type PackagedPreset, payloadPathOf } from './manifest.ts'
import { readStore, type StoredPackage } from './store.ts'

/**
 * The installed packages as the page gets them. Each path is a full path to an existing file; members for missing files
 * are left out.
 */
export interface PresetList {
  readonly livePresets: readonly LivePresetSummary[]
  readonly packages: readonly PackageSummary[]
  readonly assetRegistry: readonly AssetRegistryEntry[]
}

export interface PackageSummary extends UnknownRecord {
  readonly packageId: string
  readonly version: string
  readonly assets: readonly AssetRegistryEntry[]
  readonly assetRegistry: readonly AssetRegistryEntry[]
}

export interface AssetRegistryEntry extends UnknownRecord {
  readonly packageId: string
  readonly assetId: string
  readonly domain: string
  readonly resolvedPayloadPath?: string
}

export interface PresetDependency extends AssetRegistryEntry {
  readonly resolvedPreview: Media & { readonly cover?: string; readonly payload?: string }
}

export interface LivePresetSummary extends UnknownRecord {
  readonly livePresetId: string
  readonly title: string
  readonly packageId: string
  readonly packageVersion: string
  /** True if files of the package are missing. The user must download it again. */
  readonly isDamaged: boolean
  /**
   * True if the package can't be read for the moment, such as while a virus scanner locks it. Most other members are
   * then empty.
   */
  readonly isHeld?: boolean
  readonly package: { readonly packageId: string; readonly version: string; readonly publisher: unknown }
  readonly publisher: unknown
  readonly folder: unknown
  readonly dependencyAssets: readonly PresetDependency[]
  readonly resolvedPreview: Media
  readonly resolvedCover: { readonly absolutePath?: string; readonly emoji?: string }
}

interface Media {
  readonly image?: string
  readonly gif?: string
  readonly video?: string
}

export async function listPresets(log: (text: string) => void): Promise<PresetList> {
  const packages = await openPackages(log)
  const summaries = packages.flatMap(({ installed }) => installed ?? []).map(summaryOf)
  return {
    livePresets: packages.flatMap(({ stored, installed, isLost }) => {
      return (
        installed?.manifest.livePresets.map(preset => presetSummary(preset, installed)) ??
        placeholderPreset(stored, isLost)
      )
    }),
    packages: summaries,
    assetRegistry: summaries.flatMap(({ assetRegistry }) => assetRegistry),
  }
}

export interface CheckedPackage extends StoredPackage {
  readonly isDamaged?: true
}

/**
 * Returns the installed packages for a comparison with the catalogue. Damaged packages are marked, to be downloaded
 * again. A package that can't be read for the moment counts as intact.
 */
export async function checkPackages(log: (text: string) => void): Promise<readonly CheckedPackage[]> {
  const packages = await openPackages(log)
  return Promise.all(
    packages.map(async ({ stored, installed, isLost }) => {
      const hasLost = isLost || (installed !== null && (await hasLostFiles(installed, log)))
      if (hasLost && installed) await markDamaged(installed.folder)
      return hasLost ? { ...stored, isDamaged: true } : stored
    }),
  )
}

async function hasLostFiles(installed: InstalledPackage, log: (text: string) => void): Promise<boolean> {
  try {
    return isDamaged(installed) || (await hasBlankFile(installed))
  } catch (error) {
    log(`[live presets] ${installed.stored.packageId}: ${errorText(error)}`)
    return false
  }
}

export interface PresetWorkflow {
  readonly workflow: unknown
  readonly livePreset: LivePresetSummary
}

export const presetRequest = v.object({
  livePresetId: text,
  /**
   * Which package to look in; empty for all. Two packages can have a preset with the same id, such as a changed and
   * republished one.
   */
  packageId: text,
})

/** Throws an `ActionFailure` if no package has the preset, or if its workflow can't be read. */
export async function readPresetWorkflow(
  { livePresetId, packageId }: v.InferOutput<typeof presetRequest>,
  log: (text: string) => void,
): Promise<PresetWorkflow> {
  const packages = (await openPackages(log)).filter(({ stored }) => !packageId || stored.packageId === packageId)
  for (const installed of packages.flatMap(opened => opened.installed ?? [])) {
    const preset = installed.manifest.livePresets.find(candidate => candidate.livePresetId === livePresetId)
    if (!preset) continue
    const workflow = await readWorkflow(installed.resolve(preset.workflowPath))
    if (workflow === null) {
      await markDamaged(installed.folder)
      throw damagedPreset()
    }
    if (isTooLarge(workflow)) throw oversizedPackage()
    return { workflow: withoutMusicPaths(workflow), livePreset: presetSummary(preset, installed) }
  }
  if (packages.some(({ isLost }) => isLost)) throw damagedPreset()
  for (const { error } of packages) if (error) throwExplained(error)
  throw new ActionFailure({
    zh: '找不到该直播预设，请重新同步官方包',
    en: 'This live preset is not there any more; synchronise the packages again',
    ja: 'このライブプリセットはもうありません。パッケージをもう一度同期してください',
  })
}

export function damagedPreset(): ActionFailure {
  return new ActionFailure({
    zh: '该直播预设的包已损坏，请重新下载',
    en: 'The package of this live preset is damaged; download it again',
    ja: 'このライブプリセットのパッケージが破損しています。もう一度ダウンロードしてください',
  })
}

/** Returns null if the file is missing or isn't JSON. */
async function readWorkflow(file = ''): Promise<unknown> {
  const text = await readIfThere(file)
  try {
    return parseForeignJson(text ?? '')
  } catch {
    return null
  }
}

interface OpenedPackage {
  readonly stored: StoredPackage
  /** Null if the manifest can't be read. */
  readonly installed: InstalledPackage | null
  /** True if the package's files are gone or damaged for good. */
  readonly isLost: boolean
  /** Error of the disk, if the package can't be read for the moment. */
  readonly error?: unknown
}

/**
 * Opens all packages of the store. One that can't be opened is logged and returned without content, so that the page
 * still shows the others.
 */
async function openPackages(log: (text: string) => void): Promise<readonly OpenedPackage[]> {
  const store = await readStore()
  return Promise.all(
    store.packages.map(async stored => {
      try {
        return { stored, installed: await InstalledPackage.open(store, stored), isLost: false }
      } catch (error) {
        log(`[live presets] ${stored.packageId}: ${errorText(error)}`)
        const isLost = !isDiskError(error) || isMissing(error)
        return { stored, installed: null, isLost, ...(!isLost && { error }) }
      }
    }),
  )
}

/** Returns a single preset in place of those of a package that can't be read. */
function placeholderPreset({ packageId, version, title }: StoredPackage, isLost: boolean): LivePresetSummary {
  return {
    livePresetId: packageId,
    title: title || packageId,
    packageId,
    packageVersion: version,
    package: { packageId, version, publisher: undefined },
    publisher: undefined,
    folder: '',
    dependencyAssets: [],
    resolvedPreview: {},
    resolvedCover: {},
    isDamaged: isLost,
    isHeld: !isLost,
  }
}

function summaryOf(installed: InstalledPackage): PackageSummary {
  const { assets, assetRegistry, livePresets, resourceConfigs, ...described } = installed.manifest
  const registered = new Map(assetRegistry.map(entry => [entry.assetId, entry]))
  const entries = assets.map(asset => entryOf({ ...asset, ...registered.get(asset.assetId) }, installed))
  return { ...described, assets: entries, assetRegistry: entries }
}

/**
 * Copies the members that a package may set. It can't claim that its assets are installed, or name paths on this
 * computer.
 */
function entryOf(asset: PackageAsset, installed: InstalledPackage): AssetRegistryEntry {
  const own = Object.entries(asset).filter(([member]) => !/^(resolved|install|assetRegistry)/.test(member))
  const resolvedPayloadPath = installed.resolve(payloadPathOf(asset))
  return {
    ...(Object.fromEntries(own) as PackageAsset),
    packageId: installed.manifest.packageId,
    installStatus: 'cached',
    ...(resolvedPayloadPath && { resolvedPayloadPath }),
  }
}

function presetSummary(preset: PackagedPreset, installed: InstalledPackage): LivePresetSummary {
  const { packageId, version, publisher, assets } = installed.manifest
  const { cover, preview, notes, folderName, dependencies } = preset
  const shown = mediaOf([preview.image, preview.gif, preview.video], installed)
  const coverAsset = assets.find(({ assetId }) => assetId === cover.assetId)
  const coverImage = mediaOf([cover.path, coverAsset && payloadPathOf(coverAsset)], installed).image
  return {
    ...preset,
    packageId,
    packageVersion: version,
    isDamaged: isDamaged(installed),
    package: { packageId, version, publisher },
    publisher: preset.publisher ?? publisher,
    folder: preset.folder || preset.category || folderName,
    dependencyAssets: assets
      .filter(({ assetId }) => dependencies.includes(assetId))
      .map(asset => dependencyOf(asset, installed)),
    resolvedPreview: shown,
    resolvedCover: {
      ...(coverImage && { absolutePath: coverImage }),
      ...(cover.emoji && { emoji: cover.emoji }),
    },
    notes: notes.map(note => ({ ...note, media: mediaOf([note.media.image], installed) })),
  }
}

function dependencyOf(asset: PackageAsset, installed: InstalledPackage): PresetDependency {
  const entry = entryOf(asset, installed)
  const payload = entry.resolvedPayloadPath
  return { ...entry, resolvedPreview: { ...mediaOf([payloadPathOf(asset)], installed), ...(payload && { payload }) } }
}

/** Sorts media files by the way they are shown. Leaves out encrypted files, which can't be shown. */
function mediaOf(paths: readonly (string | undefined)[], installed: InstalledPackage): Media {
  const encrypted = installed.manifest.assets.filter(({ payload }) => payload.encrypted).map(payloadPathOf)
  const visible = paths.filter(relative => relative !== undefined && !encrypted.includes(relative))
  const files = visible.flatMap(relative => installed.resolve(relative ?? '') ?? [])
  const image = files.find(isStillImage)
  const gif = files.find(isGif)
  const video = files.find(isVideo)
  return { ...(image && { image }), ...(gif && { gif }), ...(video && { video }) }
}
