import type { TemplateResult } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import type { ChildPart, DirectiveResult } from 'lit-html/directive.js'

/** An element with `content-visibility: auto` calls it at `contentvisibilityautostatechange`. */
export interface Nearness extends EventListenerObject {
  /**
   * `all`: it is in sight or soon will be, or somebody works in it. `names`: what the browser's search and other code look
   * for. `none`: nothing yet, since there was no time.
   */
  readonly shows: 'all' | 'names' | 'none'
}

type Draw = (nearness: Nearness) => TemplateResult

export type DrawnWhileNear = DirectiveResult<typeof WhileNear>

class WhileNear extends AsyncDirective implements Nearness {
  shows: Nearness['shows'] = 'none'
  entries = 0
  #draw: Draw | undefined
  #part: ChildPart | undefined

  override render(draw: Draw, _entries: number): unknown {
    return draw(this)
  }

  override update(part: ChildPart, [draw, entries]: [Draw, number]): unknown {
    this.#part = part
    this.entries = entries
    if (!this.#draw && isAmongFirst(this)) this.shows = 'all'
    this.#draw = draw
    return draw(this)
  }

  handleEvent(event: Event): void {
    nearby.delete(this)
    if (!('skipped' in event)) this.show('all')
    else if (!event.skipped) drawSoon(this)
    else if (this.shows === 'all') this.show('names')
  }

  show(shows: Nearness['shows']): void {
    if (shows === this.shows || !this.isConnected || !this.#draw) return
    this.shows = shows
    this.setValue(this.#draw(this))
  }

  isInSight(): boolean {
    const before = this.#part?.startNode as Comment | undefined
    const box = before?.nextElementSibling?.getBoundingClientRect()
    return box !== undefined && box.top < innerHeight && box.bottom > 0
  }
}

/** A part of a long list, with so many of its entries. It costs next to nothing while it is out of sight. */
export const whileNear = directive(WhileNear)

/** For somebody who needs at once what is in it. */
export function bringNear(element: Element): void {
  element.dispatchEvent(new Event('contentvisibilityautostatechange', { bubbles: true }))
}

/** Near, but not whole yet. */
const nearby = new Set<WhileNear>()

function drawSoon(one: WhileNear): void {
  if (nearby.size === 0) requestAnimationFrame(drawNearby)
  nearby.add(one)
}

/** All that is in sight at once, else a few for each picture: a show goes on meanwhile, and so does the user's hand. */
function drawNearby(): void {
  const inSight = [...nearby].filter(one => one.isInSight())
  for (const one of inSight.length > 0 ? inSight : aFewOf(nearby)) {
    nearby.delete(one)
    one.show('all')
  }
  if (nearby.size > 0) requestAnimationFrame(drawNearby)
}

function aFewOf(waiting: Iterable<WhileNear>): readonly WhileNear[] {
  let entries = 0
  return [...waiting].filter(one => {
    const isNext = entries < 12
    entries += one.entries
    return isNext
  })
}

/** So many entries are whole at once. Of the others the browser tells which are near, but only after its next picture. */
const firstEntries = 24
/** Those that have come since the last picture. */
let newcomers: WhileNear[] = []
let newEntries = 0

function isAmongFirst(newcomer: WhileNear): boolean {
  if (newcomers.length === 0) requestAnimationFrame(lookAtNewcomers)
  newcomers.push(newcomer)
  newEntries += newcomer.entries
  return newEntries <= firstEntries
}

function lookAtNewcomers(): void {
  const waiting = newcomers.filter(({ shows }) => shows === 'none')
  newcomers = []
  newEntries = 0
  const inSight = waiting.filter(one => one.isInSight())
  for (const one of inSight) one.show('all')
  for (const one of waiting) {
    nameless.add(one)
    requestIdleCallback(() => giveName(one))
  }
}

/** Drawn when there is time, which a busy computer may not have for long. */
const nameless = new Set<WhileNear>()

function giveName(one: WhileNear): void {
  nameless.delete(one)
  if (one.shows === 'none') one.show('names')
}

/** For somebody who goes by all entries of a list as they stand on the page. */
export function nameAll(): void {
  for (const one of [...newcomers, ...nameless]) giveName(one)
}
