import { filledText } from '../../../../../../shared/records.ts'
import { hasMusic, musicOf } from '../../share/bundle-assets.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../../workflow/workflow-records.ts'
import { audioNameOf, livePresetAudioAssetId } from '../ids/asset-ids.ts'
import { livePresetPayloadPath } from '../ids/payload-path.ts'
import { stableIdentityToken, withSuffix } from '../ids/slug.ts'
import { type AssetLists, type AssetPair, listsOf, packageAsset } from './package-asset.ts'

export interface AudioAssets extends AssetLists {
  /** Asset ids of a workflow's clips, in the clips' order, by the workflow's id. */
  readonly byScript: ReadonlyMap<string, readonly string[]>
}

/** Returns the music of the workflows as assets. Skips clips whose files are not on this computer. */
export function buildLivePresetAudioAssets(_host: unknown, scripts: readonly WorkflowScript[]): AudioAssets {
  const names = new Map<string, string>()
  const pairs: AssetPair[] = []
  const byScript = new Map<string, readonly string[]>()
  for (const script of scripts) {
    const clips = getAudios(script).filter(hasMusic)
    const ids = clips.map(clip => {
      const name = audioNameOf(script, clip)
      const defaultId = livePresetAudioAssetId(script, clip)
      const assetId = (names.get(defaultId) ?? name) === name ? defaultId : distinctAudioId(script, clip)
      if (!names.has(assetId)) pairs.push(clipPair(clip, assetId))
      names.set(assetId, name)
      return assetId
    })
    byScript.set(script.id, ids)
  }
  return { ...listsOf(pairs), byScript }
}

/** Returns an id for a clip if another clip has its default id. This happens to long ids, which are cut off. */
export function distinctAudioId(script: WorkflowScript, clip: WorkflowAudioClip): string {
  return withSuffix(livePresetAudioAssetId(script, clip), `_${stableIdentityToken(audioNameOf(script, clip))}`)
}

function clipPair(clip: WorkflowAudioClip, assetId: string): AssetPair {
  const { id, name, path } = clip
  const fileName = filledText(name, path.replaceAll('\\', '/').split('/').at(-1)) || `${assetId}.audio`
  const asset = packageAsset({
    assetId,
    domain: 'audio',
    title: fileName,
    path: livePresetPayloadPath('audio', assetId, { fileName }),
    originalName: fileName,
    runtimeProtection: 'plain',
    configData: { type: 'workflowAudio', audioId: filledText(id), name: fileName },
  })
  const { runtimeProtection, protection, payload } = asset
  const source = { id: filledText(id, assetId), domain: 'audio', name: fileName, fileName, path, ...musicOf(clip) }
  return { asset, exportAsset: { assetId, ...source, runtimeProtection, protection, payload } }
}
