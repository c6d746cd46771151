import type { WorkflowAudioClip } from '../workflow-records.ts'
import { playableAddress } from './file-address.ts'
import { ensureMetadataLoad } from './media-waits.ts'

type Source = Pick<WorkflowAudioClip, 'id' | 'url'>

interface ClipSound {
  readonly url: string
  readonly element: HTMLAudioElement
}

/** The audio elements of the clips, made when they are first needed. They stand in no page, so nothing silences them. */
export class ClipSounds {
  readonly #sounds = new Map<string, ClipSound>()

  /** Null for a clip whose file is not known. One that could not be read gets another chance. */
  of({ id, url }: Source): HTMLAudioElement | null {
    const known = this.#sounds.get(id)
    if (known?.url === url && !known.element.error) return known.element
    if (known) release(known.element)
    this.#sounds.delete(id)
    if (!url) return null
    const element = new Audio()
    this.#sounds.set(id, { url, element })
    void open(element, url)
    return element
  }

  /** Forgets all others. What can still be heard of them ends. */
  keepOnly(clips: readonly Source[]): void {
    const ids = new Set(clips.map(({ id }) => id))
    for (const [id, { element }] of this.#sounds) {
      if (ids.has(id)) continue
      release(element)
      this.#sounds.delete(id)
    }
  }
}

/** A file that is gone makes the element report its error, as a damaged one does. */
async function open(element: HTMLAudioElement, url: string): Promise<void> {
  element.src = (await playableAddress(url)) || 'data:,'
  ensureMetadataLoad(element)
}

function release(element: HTMLAudioElement): void {
  element.pause()
  const address = element.src
  element.removeAttribute('src')
  element.load()
  if (address.startsWith('blob:')) URL.revokeObjectURL(address)
}
