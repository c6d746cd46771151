import { RUNTIME_DECRYPTION } from '../../../../../shared/protected-assets.ts'
import { recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { configService } from '../../../services/config-service.ts'
import { CPAssetPolicy } from '../asset-policy.ts'
import type { LiveModel, Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { getAudios } from '../workflow/timeline-model.ts'
import { filledText } from '../workflow/values.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../workflow/workflow-records.ts'

/** A file, or the folder of a model, that a bundle or package brings along. The backend finds and packs it. */
export interface BundleAsset {
  readonly domain: 'models' | 'items' | 'itemScenes' | 'backgrounds' | 'effects' | 'audio'
  readonly id: string
  readonly name: string
  /** As VTube Studio's folders have it. Models go by `vtsModelName` instead. */
  readonly fileName?: string
  readonly vtsModelName?: string
  /** Where it lies; empty where only the backend can find it. */
  readonly sourcePath?: string
  /** VTube Studio itself ships it. */
  readonly isBuiltinAsset?: boolean
  readonly assetOrigin?: string
  /** These only describe how it travels. Music has none. */
  readonly protectedAsset?: boolean
  readonly runtimeProtection?: string
  readonly protection?: UnknownRecord | 'plain'
  readonly payload?: UnknownRecord
}

export interface AssetPlaces {
  /** Empty until the user has chosen it. */
  readonly vtsFolder: string
  readonly modelOnStage: LiveModel | null
}

export function placesIn({ modelInfo }: Pick<Panel, 'modelInfo'>): AssetPlaces {
  return { vtsFolder: configService.getVtsPath() ?? '', modelOnStage: modelInfo }
}

/** What must lie on another computer for the resource to work there. Null where that is nothing. */
export function assetOf(tabId: string, resource: TabResource, places: AssetPlaces): BundleAsset | null {
  const asset = bareAssetOf(tabId, resource, places)
  return asset && decorated(resource, asset)
}

/** Without how it travels, which takes far longer to tell than what it is. */
export function bareAssetOf(tabId: string, resource: TabResource, places: AssetPlaces): BundleAsset | null {
  const { id, name, type } = resource
  const raw = recordOf(resource.raw)
  const origin = {
    isBuiltinAsset: Boolean(resource.isBuiltinAsset || raw.isBuiltinAsset),
    assetOrigin: filledText(resource.assetOrigin, raw.assetOrigin),
  }
  const file = (domain: 'items' | 'backgrounds' | 'effects', fileName: string) => {
    const sourcePath = filledText(raw.filePath, raw.sourcePath, raw.path)
    return {
      domain,
      id,
      name,
      fileName,
      sourcePath: sourcePath || streamingAssetPath(places.vtsFolder, domain, fileName),
    }
  }
  switch (`${tabId}:${type}`) {
    case 'models:model': {
      const vtsModelName = filledText(raw.vtsModelName, raw.modelName, name, id)
      const sourcePath = filledText(raw.path, raw.datPath, raw.sourcePath)
      return { ...origin, domain: 'models', id, name, vtsModelName, sourcePath }
    }
    case 'items:item':
      return { ...origin, ...file('items', filledText(raw.sourceFileName, raw.fileName, id)) }
    case 'items:itemScene':
      // One that lacks its files would be broken there, too
      return raw.publishable ? { domain: 'itemScenes', id, name, fileName: filledText(raw.fileName) } : null
    case 'backgrounds:background':
      return { ...origin, ...file('backgrounds', filledText(raw.fileName, id)) }
    case 'postfx:postfx':
      return file('effects', presetFileName(filledText(textOf(resource.raw), raw.fileName, raw.name, id)))
    case 'expressions:expression':
      return modelAsset(places.modelOnStage)
    default:
      return null
  }
}

function presetFileName(name: string): string {
  return name.endsWith('.effects.json') ? name : `${name}.effects.json`
}

/** Expressions are files of their model. */
function modelAsset(model: LiveModel | null): BundleAsset | null {
  const vtsModelName = textOf(model?.vtsModelName)
  if (!model || !vtsModelName) return null
  return { domain: 'models', id: model.modelID || vtsModelName, name: model.modelName || vtsModelName, vtsModelName }
}

const streamingFolders = { items: 'Items', backgrounds: 'Backgrounds', effects: 'Effects' } as const

/** Empty without a folder, a name, or a domain that has a folder there. */
export function streamingAssetPath(vtsFolder: string, domain: string, fileName: string): string {
  const folder = Object.hasOwn(streamingFolders, domain) && streamingFolders[domain as keyof typeof streamingFolders]
  if (!vtsFolder || !folder || !fileName) return ''
  return `${vtsFolder.replace(/[\\/]+$/, '')}/VTube Studio_Data/StreamingAssets/${folder}/${fileName}`
}

/** Tells with the asset whether it is protected. Protected assets travel encrypted. */
export function decorated(resource: TabResource, asset: BundleAsset): BundleAsset {
  const protectedAsset = CPAssetPolicy.isProtected(resource)
  const raw = recordOf(resource.raw)
  const layered = (member: 'protection' | 'payload') => ({
    ...recordOf(raw[member]),
    ...recordOf(resource[member]),
    ...recordOf(asset[member]),
  })
  const [protection, payload] = [layered('protection'), layered('payload')]
  const encrypted = { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: RUNTIME_DECRYPTION }
  const isPlain = !protectedAsset && Object.keys(protection).length === 0
  return {
    ...asset,
    protectedAsset,
    runtimeProtection: asset.runtimeProtection || (protectedAsset ? 'encrypted-vfs' : 'plain'),
    protection: isPlain ? 'plain' : { ...(protectedAsset && encrypted), ...protection },
    payload: { ...payload, ...(protectedAsset && { encrypted: true }) },
  }
}

/** Each clip has a record of its own, by which it finds its file again. The backend packs a file only once. */
export function audioAssetsOf(script: WorkflowScript): readonly BundleAsset[] {
  return getAudios(script)
    .filter(({ path }) => path)
    .map(({ id, name, path }) => {
      const label = name || 'workflow-audio'
      return { domain: 'audio', id: id || label, name: label, fileName: label, sourcePath: path }
    })
}

/** As others get it. Places on this computer tell the name of its user; the files are found again by the clips' ids. */
export function withoutMusicPlaces(script: WorkflowScript): WorkflowScript {
  const audios = getAudios(script).map(withoutPlace)
  return { ...script, audios, audio: audios[0] ?? null }
}

export function withoutPlace(clip: WorkflowAudioClip): WorkflowAudioClip {
  const { installedPath: _, ...meta } = recordOf(clip.meta)
  const isElsewhere = /^(file|blob):/i.test(clip.url)
  return { ...clip, path: '', url: isElsewhere ? '' : clip.url, ...('meta' in clip && { meta }) }
}
