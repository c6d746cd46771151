import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { inView } from '../utils/in-view.ts'

const entriesPerStep = 60

/** Renders the first 60 entries of a list from a web service, and 60 more whenever the user scrolls to the end. */
export class InfiniteList {
  readonly #redraw: () => void
  #renderedCount = entriesPerStep

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  view<Entry>(entries: readonly Entry[], draw: (entries: readonly Entry[]) => unknown): TemplateResult {
    const end = keyed(
      this.#renderedCount,
      html`<span ${ref(end => end && inView.watch(end, this.#renderMore))}></span>`,
    )
    return html`${draw(entries.slice(0, this.#renderedCount))}${this.#renderedCount < entries.length ? end : nothing}`
  }

  #renderMore = () => {
    this.#renderedCount += entriesPerStep
    this.#redraw()
  }
}
