import { html, noChange, type TemplateResult } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive, type ElementPart } from 'lit-html/directive.js'
import { pathToFileUrl, playableAddress } from '../workflow/audio/file-address.ts'

/** The first frame of a film. It plays while the pointer is on its card. */
export function videoPicture(path: string): TemplateResult {
  return html`<video muted loop playsinline preload="metadata" ${shows(path)}></video>`
}

/** Opens the file once its card comes into view, and lets go of it with the card. */
class ShownFile extends AsyncDirective {
  #path = ''
  #video: HTMLVideoElement | undefined

  override render(_path: string) {
    return noChange
  }

  override update({ element }: ElementPart, [path]: [string]) {
    if (path === this.#path) return noChange
    this.disconnected()
    this.#path = path
    this.#video = element as HTMLVideoElement
    this.#video.muted = true
    opener.watch(element, () => void this.#open(path))
    return noChange
  }

  override disconnected(): void {
    if (!this.#video) return
    opener.forget(this.#video)
    URL.revokeObjectURL(this.#video.src)
    this.#path = ''
  }

  async #open(path: string): Promise<void> {
    const address = await playableAddress(pathToFileUrl(path))
    if (path === this.#path && this.#video) this.#video.src = address
    else URL.revokeObjectURL(address)
  }
}

const shows = directive(ShownFile)

/** Calls once for each element that comes into view. */
const opener = {
  calls: new WeakMap<Element, () => void>(),
  observer: undefined as IntersectionObserver | undefined,

  watch(element: Element, call: () => void): void {
    opener.calls.set(element, call)
    opener.observer ??= new IntersectionObserver(entries => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue
        opener.forget(target)
        opener.calls.get(target)?.()
      }
    })
    opener.observer.observe(element)
  },

  forget(element: Element): void {
    opener.observer?.unobserve(element)
  },
}
