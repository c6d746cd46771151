import type { PlaybackHost } from '../host.ts'
import { getAudios } from '../timeline-model.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../workflow-records.ts'

const watchedElements = new WeakSet<HTMLAudioElement>()

/** Reads the length of each music clip from its file, and marks the clips whose file is gone. */
export function readClipFiles(host: PlaybackHost, script: WorkflowScript | null): void {
  for (const clip of getAudios(script)) {
    const element = host._sounds.of(clip)
    if (!element) continue
    // The file may have been read while another workflow was on the page
    if (element.duration) saveLength(host, clip.id, element.duration)
    if (watchedElements.has(element)) continue
    watchedElements.add(element)
    element.addEventListener('loadedmetadata', () => saveLength(host, clip.id, element.duration))
    element.addEventListener('error', () => markMissing(host, clip.id))
  }
}

/** Saves the length of a file. Some files report none: their clips keep the length that is stored. */
function saveLength(host: PlaybackHost, clipId: string, seconds: number): void {
  const durationMs = Math.round(seconds * 1000)
  if (!Number.isFinite(durationMs) || durationMs <= 0) return
  const hasChanged = changeClip(host, clipId, clip =>
    clip.durationMs === durationMs && !clip.missing
      ? null
      : { durationMs, trimEndMs: clip.trimEndMs || durationMs, missing: false },
  )
  if (hasChanged) redrawSoon(host)
}

function markMissing(host: PlaybackHost, clipId: string): void {
  if (changeClip(host, clipId, clip => (clip.missing ? null : { missing: true }))) host._syncStepState()
}

/** Changes a clip of the current workflow. False when the clip is gone, or `changeOf` returns null. */
function changeClip(
  host: PlaybackHost,
  clipId: string,
  changeOf: (clip: WorkflowAudioClip) => Partial<WorkflowAudioClip> | null,
): boolean {
  const script = host._currentScript()
  const clips = getAudios(script)
  const clip = clips.find(({ id }) => id === clipId)
  const change = clip && changeOf(clip)
  if (!script || !change) return false
  saveClips(
    host,
    script,
    clips.map(other => (other === clip ? { ...clip, ...change } : other)),
  )
  return true
}

/** Replaces the music clips of a workflow, also of a live preset's workflow, which isn't in the store. */
export function saveClips(host: PlaybackHost, script: WorkflowScript, audios: WorkflowAudioClip[]): void {
  script.audios = audios
  script.audio = audios[0] ?? null
  host.store.updateScript(script.id, { audios })
}

const redrawTimers = new WeakMap<PlaybackHost, ReturnType<typeof setTimeout>>()

/** Redraws the tab after 80 ms, once for all files that are read until then. */
function redrawSoon(host: PlaybackHost): void {
  clearTimeout(redrawTimers.get(host))
  redrawTimers.set(
    host,
    setTimeout(() => host._renderWithScroll(true), 80),
  )
}
