import { RUNTIME_DECRYPTION } from '../../../../../shared/protected-assets.ts'
import { filledText, recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { configService } from '../../../services/config-service.ts'
import { CPAssetPolicy } from '../asset-policy.ts'
import type { LiveModel, Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { getAudios } from '../workflow/timeline-model.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../workflow/workflow-records.ts'

/** A file or a model's folder that goes into a bundle or package. The backend finds and packs it. */
export interface BundleAsset {
  readonly domain: 'models' | 'items' | 'itemScenes' | 'backgrounds' | 'effects' | 'audio'
  readonly id: string
  readonly name: string
  /** File name in VTube Studio's folder. Models have `vtsModelName` instead. */
  readonly fileName?: string
  readonly vtsModelName?: string
  /** Path of the file. Empty if only the backend can find it. */
  readonly sourcePath?: string
  /** Music that is stored in the workflow itself. */
  readonly dataUrl?: string
  /** True if the file is part of VTube Studio. */
  readonly isBuiltinAsset?: boolean
  readonly assetOrigin?: string
  /** The members below describe how the asset is protected. Music doesn't have them. */
  readonly protectedAsset?: boolean
  readonly runtimeProtection?: string
  readonly protection?: UnknownRecord | 'plain'
  readonly payload?: UnknownRecord
}

export interface AssetContext {
  /** Empty until the user has chosen VTube Studio's folder. */
  readonly vtsFolder: string
  readonly modelOnStage: LiveModel | null
}

export function assetContextOf({ modelInfo }: Pick<Panel, 'modelInfo'>): AssetContext {
  return { vtsFolder: configService.getVtsPath() ?? '', modelOnStage: modelInfo }
}

/** Returns the file that a resource needs on another computer. Null if it needs none. */
export function assetOf(tabId: string, resource: TabResource, context: AssetContext): BundleAsset | null {
  const asset = bareAssetOf(tabId, resource, context)
  return asset && withProtection(resource, asset)
}

/**
 * Like `assetOf`, but without the protection, which takes far longer to find out. Apart from music, only files that
 * this function returns can leave this computer. So it ignores resources of which only a workflow's step tells.
 */
export function bareAssetOf(tabId: string, resource: TabResource, context: AssetContext): BundleAsset | null {
  if (resource.isGone) return null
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
      sourcePath: sourcePath || streamingAssetPath(context.vtsFolder, domain, fileName),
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
    case 'items:itemScene': {
      const fileName = filledText(raw.fileName)
      return fileName ? { domain: 'itemScenes', id, name, fileName } : null
    }
    case 'backgrounds:background':
      return { ...origin, ...file('backgrounds', filledText(raw.fileName, id)) }
    case 'postfx:postfx':
      return file('effects', presetFileName(filledText(textOf(resource.raw), raw.fileName, raw.name, id)))
    case 'expressions:expression':
      return modelAsset(context.modelOnStage)
    default:
      return null
  }
}

function presetFileName(name: string): string {
  return name.endsWith('.effects.json') ? name : `${name}.effects.json`
}

/** Returns the current model, since expressions are files of their model. */
function modelAsset(model: LiveModel | null): BundleAsset | null {
  const vtsModelName = textOf(model?.vtsModelName)
  if (!model || !vtsModelName) return null
  return { domain: 'models', id: model.modelID || vtsModelName, name: model.modelName || vtsModelName, vtsModelName }
}

const streamingFolders = { items: 'Items', backgrounds: 'Backgrounds', effects: 'Effects' } as const

/** Returns the path in VTube Studio's folder. Empty if the folder is unknown or the domain has no files. */
export function streamingAssetPath(vtsFolder: string, domain: string, fileName: string): string {
  const folder = Object.hasOwn(streamingFolders, domain) && streamingFolders[domain as keyof typeof streamingFolders]
  if (!vtsFolder || !folder || !fileName) return ''
  return `${vtsFolder.replace(/[\\/]+$/, '')}/VTube Studio_Data/StreamingAssets/${folder}/${fileName}`
}

/** Adds the protection of an asset. Protected assets are shared encrypted. */
export function withProtection(resource: TabResource, asset: BundleAsset): BundleAsset {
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

/** Returns an asset for each clip, since clips find their file by its id. The backend packs a shared file only once. */
export function audioAssetsOf(script: WorkflowScript): readonly BundleAsset[] {
  return getAudios(script)
    .filter(hasMusic)
    .map(clip => {
      const label = clip.name || 'workflow-audio'
      return { domain: 'audio', id: clip.id || label, name: label, fileName: label, ...musicOf(clip) }
    })
}

export function hasMusic({ path, url }: WorkflowAudioClip): boolean {
  return path !== '' || url.startsWith('data:')
}

/** Returns the music's path, or its content if an earlier version has stored it in the clip. */
export function musicOf({ path, url }: WorkflowAudioClip): { readonly sourcePath: string; readonly dataUrl?: string } {
  return path ? { sourcePath: path } : { sourcePath: '', dataUrl: url }
}

/**
 * Removes the paths of music, since they can contain the user's Windows name. Importing launchers find the files by the
 * clips' ids.
 */
export function withoutMusicPaths(script: WorkflowScript): WorkflowScript {
  const audios = getAudios(script).map(withoutMusicPath)
  return { ...script, audios, audio: audios[0] ?? null }
}

export function withoutMusicPath({ dataUrl: _, ...clip }: WorkflowAudioClip): WorkflowAudioClip {
  const { installedPath: _place, ...meta } = recordOf(clip.meta)
  return { ...clip, path: '', url: '', ...('meta' in clip && { meta }) }
}
