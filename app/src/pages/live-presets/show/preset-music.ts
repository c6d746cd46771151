import type { ClipSounds } from '../../control-panel/workflow/audio/clip-sounds.ts'
import { waitForMetadata } from '../../control-panel/workflow/audio/media-waits.ts'
import { lengthOr } from '../../control-panel/workflow/values.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'

/**
 * Loads the music and sets missing lengths, since a run lasts as long as its music. Returns the names of missing files.
 */
export async function readMusic({ audios }: WorkflowScript, sounds: ClipSounds): Promise<readonly string[]> {
  const music = audios.map(clip => ({ clip, element: sounds.of(clip) }))
  await Promise.all(music.map(({ element }) => waitForMetadata(element)))
  for (const { clip, element } of music) {
    if (!(clip.durationMs > 0)) clip.durationMs = lengthOr(1000 * (element?.duration ?? 0))
  }
  return music.flatMap(({ clip, element }) => (element && !element.error ? [] : clip.name))
}
