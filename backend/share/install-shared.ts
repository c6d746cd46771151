import { isPlainFileName, removeWithRetry } from '../../platform/files.ts'
import { isMusic } from '../../shared/media-files.ts'
import type { WebPage } from '../../shared/web-pages.ts'
import { installBackground, installEffect, installItem } from '../assets/install.ts'
import { installAudio } from '../assets/install-audio.ts'
import { shareModel } from '../assets/install-model.ts'
import { stemOf } from '../models/encrypted-models.ts'
import { keepProtectedAsset } from '../protected/keep.ts'
import { isSealedPayload } from '../protected/sealed-payload.ts'
import type { Installation } from '../vts/installation.ts'
import { sceneExtension } from '../vts/item-scene-library.ts'
import { addEncryptedModel } from './add-encrypted-model.ts'
import { damagedBundle } from './bundle.ts'
import { findInstalledModel } from './find-installed-model.ts'
import { installPage, pagesFolder } from './item-page.ts'
import { installScene } from './item-scene.ts'
import type { UnpackedAsset } from './unpack-assets.ts'

export interface SharedAsset {
  readonly domain: string
  readonly id: string
  readonly name: string
  readonly fileName?: string
  readonly targetPath?: string
  readonly installedAsEncryptedModel?: boolean
}

export interface InstalledShared {
  readonly asset: SharedAsset
  readonly wasThere: boolean
}

interface Installed {
  readonly fileName: string
  readonly targetPath: string
  readonly wasThere?: boolean
}

/**
 * Installs all assets or none: if one fails, the new ones are deleted again. Adds pages from the web that it removes from
 * scenes to `pages`.
 */
export async function installShared(
  assets: readonly UnpackedAsset[],
  installation: Installation,
  pages: WebPage[],
): Promise<readonly InstalledShared[]> {
  if (!assets.every(hasValidFiles)) throw damagedBundle()
  const installed = new Map<string, Installed>()
  const outcomes: InstalledShared[] = []
  const isScene = ({ asset }: UnpackedAsset) => asset.domain === 'itemScenes'
  try {
    // Install scenes last: they name items, which may get other names on this computer
    for (const unpacked of [...assets.filter(one => !isScene(one)), ...assets.filter(isScene)]) {
      const { domain, id, name, isSealed } = unpacked.asset
      const before = installed.get(unpacked.staged.path)
      const placed = before ?? (await install(unpacked, outcomes, installation, pages))
      if (!placed) continue
      const { fileName, targetPath, wasThere = false } = placed
      installed.set(unpacked.staged.path, { fileName, targetPath, wasThere })
      const encrypted = isSealed && domain === 'models' ? { installedAsEncryptedModel: true } : {}
      outcomes.push({ asset: { domain, id, name, fileName, targetPath, ...encrypted }, wasThere })
    }
  } catch (error) {
    const added = [...installed.values()].filter(({ wasThere }) => !wasThere)
    await Promise.allSettled(added.map(({ targetPath }) => removeWithRetry(targetPath)))
    throw error
  }
  return outcomes
}

/**
 * Returns true if the files match the asset's kind. A forged bundle could otherwise put any file into VTube Studio's
 * folders or the launcher's.
 */
function hasValidFiles({ asset: { domain, isFolder, isSealed, entry, files }, staged }: UnpackedAsset): boolean {
  if (entry) {
    const isPage = entry.split('/').every(isPlainFileName) && /\.html?$/i.test(entry)
    const isPacked = files.some(file => file.path.split('/').slice(2).join('/') === `${staged.name}/${entry}`)
    return domain === 'items' && isFolder && !isSealed && isPage && isPacked
  }
  if (domain === 'audio') return !isFolder && isMusic(staged.name)
  if (domain === 'itemScenes') return !isFolder && staged.name.endsWith(sceneExtension)
  if (isSealed) return !isFolder
  // With images in it, VTube Studio would show the folder of all web pages as an item, which can be shared
  if (isFolder && domain === 'items' && staged.name.toUpperCase() === pagesFolder) return false
  return domain === 'items' || isFolder === (domain === 'models')
}

async function install(
  { asset, staged, digest }: UnpackedAsset,
  before: readonly InstalledShared[],
  installation: Installation,
  pages: WebPage[],
): Promise<Installed | null> {
  const { domain, isSealed, entry } = asset
  const rules = { targetName: '', renameOnConflict: true, collisionKey: digest }
  // Keep changes that the user has made to plain files. Encrypted files can't be edited, so one that differs is damaged
  const plainFileRules = { ...rules, keepsChanges: true } as const
  if (domain === 'audio') return installAudio(staged, digest)
  if (entry) {
    const { name, path: targetPath, wasThere } = await installPage(staged, entry, plainFileRules, installation)
    return { fileName: name, targetPath, wasThere }
  }
  if (domain === 'itemScenes') {
    const items = before.filter(one => one.asset.domain === 'items')
    return installScene(
      staged,
      new Map(items.map(one => [one.asset.id, one.asset.fileName ?? ''])),
      installation,
      pages,
    )
  }
  if (domain === 'models' && !isSealed) return shareModel(staged, plainFileRules, installation)
  if (domain === 'models') {
    const present = await findInstalledModel(staged.path, installation.folder)
    if (present) return { fileName: stemOf(present), targetPath: present, wasThere: true }
    return addEncryptedModel(staged, rules, installation)
  }
  if (isSealed) {
    if (!isSealedPayload(staged.path)) throw damagedBundle()
    const kept = await keepProtectedAsset(staged.path, { domain, fileName: staged.name, packageId: '' }, installation)
    return { fileName: kept.fileName, targetPath: kept.sealed, wasThere: kept.wasThere }
  }
  const installers = { items: installItem, backgrounds: installBackground, effects: installEffect }
  return installers[domain](staged, plainFileRules, installation)
}
