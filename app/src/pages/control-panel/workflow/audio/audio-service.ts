import { filledText, isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../../shared/records.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { PlaybackHost } from '../host.ts'
import { wfId } from '../ids.ts'
import { normalizedAudio } from '../normalize.ts'
import { getAudios, resolveLaneForClip } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../workflow-records.ts'
import { saveClips } from './clip-files.ts'
import { spanOf } from './clip-span.ts'
import { pathToFileUrl } from './file-address.ts'
import { seekAudio } from './media-waits.ts'

// Background music of workflows. `ClipPlayback` plays it.

/** Completes the music clips of a workflow before it is drawn, and marks those whose file is lost. */
export function repairWorkflowAudios(host: PlaybackHost, script: WorkflowScript | null): void {
  if (!script) return
  const clips = getAudios(script)
  host._sounds.keepOnly([...clips, ...getAudios(host._run?.script)])
  const repairs = clips.map(repairOf)
  if (repairs.every(repair => Object.keys(repair).length === 0)) return
  const repaired = clips.map((clip, index) => ({ ...clip, ...repairs[index] }))
  saveClips(host, script, repaired)
}

const maxWaveformPoints = 1600

function repairOf(clip: WorkflowAudioClip): Partial<WorkflowAudioClip> {
  const { id, path, url, blobUrl, durationMs, trimEndMs, waveform } = clip
  const isLength = (value: number) => Number.isFinite(value) && value >= 0
  return {
    ...(!id && { id: wfId('audio') }),
    ...(path && !url && { url: pathToFileUrl(path) }),
    ...(blobUrl && url.startsWith('blob:') && { url: '', missing: true }),
    ...(!isLength(durationMs) && { durationMs: 0 }),
    ...(!isLength(trimEndMs) && { trimEndMs: 0 }),
    ...(waveform?.length > maxWaveformPoints && { waveform: waveform.slice(0, maxWaveformPoints) }),
  }
}

/** Seeks the music under the playhead, so that it can start there without delay. Does nothing during a run. */
export function previewAtPlayhead(host: PlaybackHost, script: WorkflowScript | null, playheadMs: number): void {
  if (host._run) return
  for (const clip of getAudios(script)) {
    const { startMs, endMs, offsetMs } = spanOf(clip)
    if (playheadMs < startMs || playheadMs > endMs) continue
    void seekAudio(host._sounds.of(clip), (playheadMs + offsetMs) / 1000)
  }
}

/** Lets the user choose an audio file, and adds it at the playhead. */
export async function importTimelineAudio(host: PlaybackHost): Promise<void> {
  try {
    const script = host._currentScript()
    if (!script) return
    const file = await apiService.cpSelectAudioFile(i18n.t('workflow.chooseAudio'))
    if (!file.success && file.error) throw new Error(file.error)
    if (!file.success || !file.url) return
    const startMs = lengthOr(script.playheadMs)
    const laneId = resolveLaneForClip(script, 'track_1', startMs, 30_000)
    const { name, path, url, size } = file
    const clip = normalizedAudio({ name, path, url, size, startMs, laneId, positionMs: 0, shareMode: 'external-file' })
    saveClips(host, script, [...getAudios(script), clip])
    host._renderWithScroll(true)
  } catch (error) {
    console.error('[Workflow] 选择音频失败:', error)
    showWarning(i18n.t('workflow.audioNotAdded'))
  }
}

/**
 * Points the music clips of an imported workflow to the files that came with it. The clips must still have their old
 * ids, because several files can have the same name. A file that matches no clip goes to the first clip without a file.
 */
export function resolveImportedAudio(script: WorkflowScript, bundle: UnknownRecord = {}): void {
  const clips = getAudios(script)
  if (clips.length === 0) return
  const files = audioFilesIn(bundle)
  const matchingFiles = clips.map(
    clip =>
      files.find(({ id }) => id && id === clip.id) ??
      files.find(({ name, fileName }) => [name, fileName].includes(clip.name)),
  )
  const unmatchedFiles = files.filter(file => !matchingFiles.includes(file))
  for (const [index, clip] of clips.entries()) {
    const path = filledText((matchingFiles[index] ?? unmatchedFiles.shift())?.targetPath)
    if (path) Object.assign(clip, { path, url: pathToFileUrl(path), missing: false, shareMode: 'external-file' })
    // Without an address there is no audio element that would report the missing file
    else if (!clip.url) clip.missing = true
  }
  script.audios = clips
  script.audio = clips[0] ?? null
}

function audioFilesIn({ imported, skipped, manifest }: UnknownRecord): readonly UnknownRecord[] {
  const inBundle = [imported, skipped].filter(Array.isArray).flat()
  const inManifest = recordsIn(recordOf(manifest).assets)
  return (inBundle.length > 0 ? inBundle : inManifest)
    .filter(isRecord)
    .filter(file => file.domain === 'audio' && (file.targetPath || file.bundlePath))
}
