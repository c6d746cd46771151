import { isPlainFileName, removePatiently } from '../../platform/files.ts'
import { isMusic } from '../../shared/media-files.ts'
import { installBackground, installEffect, installItem, installModelFile } from '../assets/install.ts'
import { installAudio } from '../assets/install-audio.ts'
import { shareModel } from '../assets/install-model.ts'
import { keepProtectedAsset } from '../protected/keep.ts'
import { isSealedPayload } from '../protected/sealed-payload.ts'
import type { Installation } from '../vts/installation.ts'
import { damagedBundle } from './bundle.ts'
import { installPage } from './item-page.ts'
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
  try {
    for (const unpacked of assets) {
      const { domain, id, name, isSealed } = unpacked.asset
      const before = installed.get(unpacked.staged.path)
      const { fileName, targetPath, wasThere = false } = before ?? (await install(unpacked, installation))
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
  if (isSealed) return !isFolder
  return domain === 'items' || isFolder === (domain === 'models')
}

async function install({ asset, staged, digest }: UnpackedAsset, installation: Installation): Promise<Installed> {
  const { domain, isSealed, entry } = asset
  const rules = { targetName: '', renameOnConflict: true, collisionKey: digest }
  // Nobody edits encrypted files: one that differs is damaged
  const changeable = { ...rules, keepsChanges: true } as const
  if (domain === 'audio') return installAudio(staged, digest)
  if (entry) {
    const { name, path: targetPath, wasThere } = await installPage(staged, entry, changeable, installation)
    return { fileName: name, targetPath, wasThere }
  }
  if (domain === 'models')
    return isSealed ? installModelFile(staged, rules, installation) : shareModel(staged, changeable, installation)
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
