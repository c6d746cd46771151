import * as v from 'valibot'
import { readIfThere } from '../../platform/files.ts'
import { withoutMusicPlaces } from '../../shared/foreign-music.ts'
import { isGif, isStillPicture, isVideo } from '../../shared/media-files.ts'
import { isBoundless, text } from '../../shared/outside-records.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { parseForeignJson } from '../json-file.ts'
import { ActionFailure } from '../vts/errors.ts'
import { hasBlankFile, isDamaged, noteDamage } from './damage.ts'
import { InstalledPackage } from './installed-package.ts'
import { boundlessPackage, type PackageAsset, type PackagedPreset, payloadPathOf } from './manifest.ts'
import { readStore, type StoredPackage } from './store.ts'

/** What the page knows of the installed packages. Paths are full paths of files that are there, or left out. */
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
  /** Its package has lost files: only another download of it helps. */
  readonly isDamaged: boolean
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
      if (isLost) return lostPreset(stored)
      return installed?.manifest.livePresets.map(preset => describe(preset, installed)) ?? []
    }),
    packages: summaries,
    assetRegistry: summaries.flatMap(({ assetRegistry }) => assetRegistry),
  }
}

export interface CheckedPackage extends StoredPackage {
  readonly isDamaged?: true
}

/** For a comparison with the catalogue: a damaged package is as good as none. */
export async function checkPackages(log: (text: string) => void): Promise<readonly CheckedPackage[]> {
  const packages = await openPackages(log)
  return Promise.all(
    packages.map(async ({ stored, installed, isLost }) => {
      const hasLost = isLost || (installed !== null && (isDamaged(installed) || (await hasBlankFile(installed))))
      if (hasLost && installed) await noteDamage(installed.folder)
      return hasLost ? { ...stored, isDamaged: true } : stored
    }),
  )
}

export interface PresetWorkflow {
  readonly workflow: unknown
  readonly livePreset: LivePresetSummary
}

export const presetRequest = v.object({
  livePresetId: text,
  /** Two packages may have a preset of one id, as when somebody publishes what he has changed. Empty: the first one. */
  packageId: text,
})

/** Throws an `ActionFailure` when no package has the preset, or when its workflow cannot be read. */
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
      await noteDamage(installed.folder)
      throw damagedPreset()
    }
    if (isBoundless(workflow)) throw boundlessPackage()
    return { workflow: withoutMusicPlaces(workflow), livePreset: describe(preset, installed) }
  }
  if (packages.some(({ isLost }) => isLost)) throw damagedPreset()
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

/** Null for what is no workflow any more. */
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
  /** Null when not even the manifest can be read. */
  readonly installed: InstalledPackage | null
  /** There is nothing left to be read, now or later. */
  readonly isLost: boolean
}

/** One package that somebody has damaged must not hide the others. */
async function openPackages(log: (text: string) => void): Promise<readonly OpenedPackage[]> {
  const store = await readStore()
  return Promise.all(
    store.packages.map(async stored => {
      try {
        return { stored, installed: await InstalledPackage.open(store, stored), isLost: false }
      } catch (error) {
        log(`[live presets] ${stored.packageId}: ${errorText(error)}`)
        const { code = '' } = error as NodeJS.ErrnoException
        return { stored, installed: null, isLost: !['EACCES', 'EBUSY', 'EPERM'].includes(code) }
      }
    }),
  )
}

/** Stands for all presets of a package that does not tell them any more. */
function lostPreset({ packageId, version, title }: StoredPackage): LivePresetSummary {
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
    isDamaged: true,
  }
}

function summaryOf(installed: InstalledPackage): PackageSummary {
  const { assets, assetRegistry, livePresets, resourceConfigs, ...described } = installed.manifest
  const registered = new Map(assetRegistry.map(entry => [entry.assetId, entry]))
  const entries = assets.map(asset => entryOf({ ...asset, ...registered.get(asset.assetId) }, installed))
  return { ...described, assets: entries, assetRegistry: entries }
}

/** What a package claims about this computer is not passed on, nor the registry in which it would claim the same. */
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

function describe(preset: PackagedPreset, installed: InstalledPackage): LivePresetSummary {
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

/** Sorts pictures by how they are shown. Encrypted payloads cannot be shown at all. */
function mediaOf(paths: readonly (string | undefined)[], installed: InstalledPackage): Media {
  const encrypted = installed.manifest.assets.filter(({ payload }) => payload.encrypted).map(payloadPathOf)
  const visible = paths.filter(relative => relative !== undefined && !encrypted.includes(relative))
  const files = visible.flatMap(relative => installed.resolve(relative ?? '') ?? [])
  const image = files.find(isStillPicture)
  const gif = files.find(isGif)
  const video = files.find(isVideo)
  return { ...(image && { image }), ...(gif && { gif }), ...(video && { video }) }
}
