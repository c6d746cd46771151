import type { WorkflowAudioClip } from '../workflow-records.ts'
import { playableAddress } from './file-address.ts'
import { ensureMetadataLoad } from './media-waits.ts'

type Source = Pick<WorkflowAudioClip, 'id' | 'url'>

interface ClipSound {
  readonly url: string
  readonly element: HTMLAudioElement
}

/** Holds one audio element for each music clip. The elements are not in the page, so a redraw can't stop them. */
export class ClipSounds {
  readonly #sounds = new Map<string, ClipSound>()

  /**
   * Returns the clip's audio element. Null when the clip has no address. A file that couldn't be read is loaded again.
   */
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

  /** Stops and releases the audio elements of all other clips. */
  keepOnly(clips: readonly Source[]): void {
    const ids = new Set(clips.map(({ id }) => id))
    for (const [id, { element }] of this.#sounds) {
      if (ids.has(id)) continue
      release(element)
      this.#sounds.delete(id)
    }
  }
}

/** Loads the file. If it is gone, an empty address makes the element report an error, as for a damaged file. */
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
