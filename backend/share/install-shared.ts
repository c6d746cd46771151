import { isPlainFileName, removePatiently } from '../../platform/files.ts'
import { isMusic } from '../../shared/media-files.ts'
import { installBackground, installEffect, installItem, installModelFile } from '../assets/install.ts'
import { installAudio } from '../assets/install-audio.ts'
import { shareModel } from '../assets/install-model.ts'
import { stemOf } from '../models/encrypted-models.ts'
import { keepProtectedAsset } from '../protected/keep.ts'
import { isSealedPayload } from '../protected/sealed-payload.ts'
import type { Installation } from '../vts/installation.ts'
import { sceneEnding } from '../vts/item-scene-library.ts'
import { damagedBundle } from './bundle.ts'
import { installPage } from './item-page.ts'
import { installScene } from './item-scene.ts'
import { sameModelHere } from './same-model.ts'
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

/** Brings all of them to their places, or none: what is new goes again when one cannot be installed. */
export async function installShared(
  assets: readonly UnpackedAsset[],
  installation: Installation,
): Promise<readonly InstalledShared[]> {
  if (!assets.every(isWhatItSays)) throw damagedBundle()
  const installed = new Map<string, Installed>()
  const outcomes: InstalledShared[] = []
  const isScene = ({ asset }: UnpackedAsset) => asset.domain === 'itemScenes'
  try {
    // Scenes name the items, which may get other names here
    for (const unpacked of [...assets.filter(one => !isScene(one)), ...assets.filter(isScene)]) {
      const { domain, id, name, isSealed } = unpacked.asset
      const before = installed.get(unpacked.staged.path)
      const { fileName, targetPath, wasThere = false } = before ?? (await install(unpacked, outcomes, installation))
      installed.set(unpacked.staged.path, { fileName, targetPath, wasThere })
      const encrypted = isSealed && domain === 'models' ? { installedAsEncryptedModel: true } : {}
      outcomes.push({ asset: { domain, id, name, fileName, targetPath, ...encrypted }, wasThere })
    }
  } catch (error) {
    const added = [...installed.values()].filter(({ wasThere }) => !wasThere)
    await Promise.allSettled(added.map(({ targetPath }) => removePatiently(targetPath)))
    throw error
  }
  return outcomes
}

/** Whoever has made the bundle: nothing else may get among VTube Studio's files, or ours. */
function isWhatItSays({ asset: { domain, isFolder, isSealed, entry, files }, staged }: UnpackedAsset): boolean {
  if (entry) {
    const isPage = isPlainFileName(entry) && /\.html?$/i.test(entry)
    const isPacked = files.some(file => file.path.split('/').slice(2).join('/') === `${staged.name}/${entry}`)
    return domain === 'items' && isFolder && !isSealed && isPage && isPacked
  }
  if (domain === 'audio') return !isFolder && isMusic(staged.name)
  if (domain === 'itemScenes') return !isFolder && staged.name.endsWith(sceneEnding)
  if (isSealed) return !isFolder
  return domain === 'items' || isFolder === (domain === 'models')
}

async function install(
  { asset, staged, digest }: UnpackedAsset,
  before: readonly InstalledShared[],
  installation: Installation,
): Promise<Installed> {
  const { domain, isSealed, entry } = asset
  const rules = { targetName: '', renameOnConflict: true, collisionKey: digest }
  // Nobody edits encrypted files: one that differs is damaged
  const changeable = { ...rules, keepsChanges: true } as const
  if (domain === 'audio') return installAudio(staged, digest)
  if (entry) {
    const { name, path: targetPath, wasThere } = await installPage(staged, entry, changeable, installation)
    return { fileName: name, targetPath, wasThere }
  }
  if (domain === 'itemScenes') {
    const items = before.filter(one => one.asset.domain === 'items')
    return installScene(staged, new Map(items.map(one => [one.asset.id, one.asset.fileName ?? ''])), installation)
  }
  if (domain === 'models' && !isSealed) return shareModel(staged, changeable, installation)
  if (domain === 'models') {
    const present = await sameModelHere(staged.path, installation.folder)
    if (present) return { fileName: stemOf(present), targetPath: present, wasThere: true }
    return installModelFile(staged, rules, installation)
  }
  if (isSealed) {
    if (!isSealedPayload(staged.path)) throw damagedBundle()
    const kept = await keepProtectedAsset(
      staged.path,
      { domain, fileName: staged.name, mayReplace: false },
      installation,
    )
    return { fileName: kept.fileName, targetPath: kept.sealed, wasThere: kept.wasThere }
  }
  const installers = { items: installItem, backgrounds: installBackground, effects: installEffect }
  return installers[domain](staged, changeable, installation)
}
