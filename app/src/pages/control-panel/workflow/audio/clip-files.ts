import type { PlaybackHost } from '../host.ts'
import { getAudios } from '../timeline-model.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../workflow-records.ts'

const watched = new WeakSet<HTMLAudioElement>()

/** Learns from the files how long the clips are and which are gone. For the workflow that has just been drawn. */
export function readClipFiles(host: PlaybackHost, script: WorkflowScript | null): void {
  for (const clip of getAudios(script)) {
    const element = host._sounds.of(clip)
    if (!element) continue
    // Also one that was read while another workflow was on the page
    if (element.duration) takeLength(host, clip.id, element.duration)
    if (watched.has(element)) continue
    watched.add(element)
    element.addEventListener('loadedmetadata', () => takeLength(host, clip.id, element.duration))
    element.addEventListener('error', () => noteMissing(host, clip.id))
  }
}

/** Some files do not tell their end: those keep what is known of them. */
function takeLength(host: PlaybackHost, clipId: string, seconds: number): void {
  const durationMs = Math.round(seconds * 1000)
  if (!Number.isFinite(durationMs) || durationMs <= 0) return
  const hasNews = changeClip(host, clipId, clip =>
    clip.durationMs === durationMs && !clip.missing
      ? null
      : { durationMs, trimEndMs: clip.trimEndMs || durationMs, missing: false },
  )
  if (hasNews) redrawSoon(host)
}

function noteMissing(host: PlaybackHost, clipId: string): void {
  if (changeClip(host, clipId, clip => (clip.missing ? null : { missing: true }))) host._syncStepState()
}

/** True when the clip is there and something of it was to be changed. */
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

/** Also for the workflow of a live preset, which is not in the store. */
export function saveClips(host: PlaybackHost, script: WorkflowScript, audios: WorkflowAudioClip[]): void {
  script.audios = audios
  script.audio = audios[0] ?? null
  host.store.updateScript(script.id, { audios })
}

const redraws = new WeakMap<PlaybackHost, ReturnType<typeof setTimeout>>()

/** Several files tend to be read at once. */
function redrawSoon(host: PlaybackHost): void {
  clearTimeout(redraws.get(host))
  redraws.set(
    host,
    setTimeout(() => host._renderWithScroll(true), 80),
  )
}
