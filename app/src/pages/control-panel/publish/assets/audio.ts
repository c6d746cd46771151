import { getAudios } from '../../workflow/timeline-model.ts'
import { filledText } from '../../workflow/values.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../../workflow/workflow-records.ts'
import { audioNameOf, livePresetAudioAssetId } from '../ids/asset-ids.ts'
import { livePresetPayloadPath } from '../ids/payload-path.ts'
import { stableIdentityToken, withEnding } from '../ids/texts.ts'
import { type AssetLists, type AssetPair, listsOf, packageAsset } from './package-asset.ts'

export interface AudioAssets extends AssetLists {
  /** By workflow, for each clip in turn. */
  readonly byScript: ReadonlyMap<string, readonly string[]>
}

/** The music of the workflows. Clips without a file on this computer have none. */
export function buildLivePresetAudioAssets(_host: unknown, scripts: readonly WorkflowScript[]): AudioAssets {
  const names = new Map<string, string>()
  const pairs: AssetPair[] = []
  const byScript = new Map<string, readonly string[]>()
  for (const script of scripts) {
    const clips = getAudios(script).filter(({ path }) => path)
    const ids = clips.map(clip => {
      const name = audioNameOf(script, clip)
      const usual = livePresetAudioAssetId(script, clip)
      const assetId = (names.get(usual) ?? name) === name ? usual : ownAudioId(script, clip)
      if (!names.has(assetId)) pairs.push(clipPair(clip, assetId))
      names.set(assetId, name)
      return assetId
    })
    byScript.set(script.id, ids)
  }
  return { ...listsOf(pairs), byScript }
}

/** For a clip whose usual id is another's. Long ids lose their ends, which tell one clip from the next. */
export function ownAudioId(script: WorkflowScript, clip: WorkflowAudioClip): string {
  return withEnding(livePresetAudioAssetId(script, clip), `_${stableIdentityToken(audioNameOf(script, clip))}`)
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
  const source = { id: filledText(id, assetId), domain: 'audio', name: fileName, fileName, sourcePath: path, path }
  return { asset, exportAsset: { assetId, ...source, runtimeProtection, protection, payload } }
}
