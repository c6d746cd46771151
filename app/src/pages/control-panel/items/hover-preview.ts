import { Generation } from '../../../../../shared/async/generation.ts'
import { apiService } from '../../../services/api-service.ts'

const framesPerSecond = 12

/** Plays the animation or video of the card under the pointer. Listens to the element around the cards. */
export class HoverPreview implements EventListenerObject {
  /** Frames of the animations played so far, by file name. Failed requests are repeated. */
  readonly #frames = new Map<string, Promise<readonly string[]>>()
  readonly #plays = new Generation()
  #card: HTMLElement | null = null
  #stopPlaying = () => {}

  handleEvent({ type, target, relatedTarget }: MouseEvent): void {
    const card = cardAt(type === 'mouseover' ? target : relatedTarget)
    if (card === this.#card) return
    this.stop()
    this.#card = card
    if (card) this.#play(card)
  }

  /** Stops the preview until the pointer enters another card. */
  stop(): void {
    this.#plays.cancel()
    this.#stopPlaying()
    this.#stopPlaying = () => {}
    this.#card = null
  }

  /** Stops the preview and clears the cached frames, since the files may have changed. */
  forget(): void {
    this.stop()
    this.#frames.clear()
  }

  #play(card: HTMLElement): void {
    const video = card.querySelector('video')
    const image = card.querySelector('img')
    if (video) {
      // If the browser refuses to play, the first frame stays visible
      video.play().catch(() => {})
      this.#stopPlaying = () => video.pause()
    } else if (card.dataset.itemType === 'AnimationFolder') void this.#animate(card, card.dataset.fileName ?? '')
    else if (card.dataset.itemType === 'GIF' && image) this.#stopPlaying = animateGif(image)
  }

  async #animate(card: HTMLElement, fileName: string): Promise<void> {
    const play = this.#plays.begin()
    const frames = await this.#framesOf(fileName)
    const image = card.querySelector('img')
    if (!play.current || !image || frames.length < 2) return
    const still = image.src
    let frame = 0
    const showNext = () => {
      image.src = frames[frame] ?? still
      frame = (frame + 1) % frames.length
    }
    showNext()
    const timer = setInterval(showNext, 1000 / framesPerSecond)
    this.#stopPlaying = () => {
      clearInterval(timer)
      image.src = still
    }
  }

  #framesOf(fileName: string): Promise<readonly string[]> {
    const known = this.#frames.get(fileName)
    if (known) return known
    const reading = apiService.cpGetItemAnimFrames(fileName).then(answer => {
      const frames = answer.success ? answer.frames : []
      if (frames.length < 2) this.#frames.delete(fileName)
      return frames
    })
    this.#frames.set(fileName, reading)
    return reading
  }
}

/**
 * Animates a GIF. Local images are served as still images unless their address has `moving`. Returns a function that
 * stops it.
 */
function animateGif(image: HTMLImageElement): () => void {
  const still = image.src
  const moving = new URL(still)
  moving.searchParams.set('moving', '')
  image.src = moving.href
  return () => {
    image.src = still
  }
}

function cardAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element | null)?.closest?.<HTMLElement>('.cp-item-card, .cp-pp-choice') ?? null
}
