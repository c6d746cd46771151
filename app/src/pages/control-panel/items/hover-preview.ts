import { Generation } from '../../../../../shared/async/generation.ts'
import { apiService } from '../../../services/api-service.ts'

const framesPerSecond = 12

/** Lets the animation or film of the card under the pointer play. It listens at the element around the cards. */
export class HoverPreview implements EventListenerObject {
  /** Of animations that were shown once, by file. One that could not be read is asked for again. */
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

  /** Nothing plays any more until the pointer comes to another card. */
  stop(): void {
    this.#plays.cancel()
    this.#stopPlaying()
    this.#stopPlaying = () => {}
    this.#card = null
  }

  /** What the folders hold now may differ. */
  forget(): void {
    this.stop()
    this.#frames.clear()
  }

  #play(card: HTMLElement): void {
    const video = card.querySelector('video')
    const picture = card.querySelector('img')
    if (video) {
      // The browser may refuse, and the first frame then stays
      video.play().catch(() => {})
      this.#stopPlaying = () => video.pause()
    } else if (card.dataset.itemType === 'AnimationFolder') void this.#animate(card, card.dataset.fileName ?? '')
    else if (card.dataset.itemType === 'GIF' && picture) this.#stopPlaying = letMove(picture)
  }

  async #animate(card: HTMLElement, fileName: string): Promise<void> {
    const play = this.#plays.begin()
    const frames = await this.#framesOf(fileName)
    const picture = card.querySelector('img')
    if (!play.current || !picture || frames.length < 2) return
    const still = picture.src
    let frame = 0
    const showNext = () => {
      picture.src = frames[frame] ?? still
      frame = (frame + 1) % frames.length
    }
    showNext()
    const timer = setInterval(showNext, 1000 / framesPerSecond)
    this.#stopPlaying = () => {
      clearInterval(timer)
      picture.src = still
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

/** Local pictures stand still unless their address says otherwise. */
function letMove(picture: HTMLImageElement): () => void {
  const still = picture.src
  const moving = new URL(still)
  moving.searchParams.set('moving', '')
  picture.src = moving.href
  return () => {
    picture.src = still
  }
}

function cardAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element | null)?.closest?.<HTMLElement>('.cp-item-card, .cp-pp-choice') ?? null
}
