import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { inView } from '../utils/in-view.ts'

const entriesAtOnce = 60

/** Nobody knows how long a list from outside is: more of it is drawn whenever its end comes into view. */
export class LongList {
  readonly #redraw: () => void
  #drawn = entriesAtOnce

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  view<Entry>(entries: readonly Entry[], draw: (entries: readonly Entry[]) => unknown): TemplateResult {
    const end = keyed(this.#drawn, html`<span ${ref(end => end && inView.watch(end, this.#goOn))}></span>`)
    return html`${draw(entries.slice(0, this.#drawn))}${this.#drawn < entries.length ? end : nothing}`
  }

  #goOn = () => {
    this.#drawn += entriesAtOnce
    this.#redraw()
  }
}
