import type { TemplateResult } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import type { DirectiveResult } from 'lit-html/directive.js'

export interface Nearness {
  /**
   * `all`: it is in sight or soon will be, or somebody works in it. `names`: what the browser's search and other code look
   * for. `none`: nothing yet, since there was no time.
   */
  readonly shows: 'all' | 'names' | 'none'
  /** For `ref`: the element whose distance counts. */
  readonly follow: (element: Element | undefined) => void
}

type Draw = (nearness: Nearness) => TemplateResult

export type DrawnWhileNear = DirectiveResult<typeof WhileNear>

class WhileNear extends AsyncDirective implements Nearness {
  shows: Nearness['shows'] = 'none'
  entries = 0
  #draw: Draw | undefined
  #element: Element | undefined

  override render(draw: Draw, entries: number): unknown {
    this.entries = entries
    if (!this.#draw) expect(this)
    this.#draw = draw
    return draw(this)
  }

  readonly follow = (element: Element | undefined): void => {
    if (this.#element) distances().unobserve(this.#element)
    this.#element = element
    if (!element) return
    followed.set(element, this)
    distances().observe(element)
  }

  show(shows: Nearness['shows']): void {
    if (shows === this.shows || !this.isConnected || !this.#draw) return
    this.shows = shows
    this.setValue(this.#draw(this))
  }

  get element(): Element | undefined {
    return this.#element
  }
}

/** A part of a long list, with so many of its entries. It costs next to nothing while it is out of sight. */
export const whileNear = directive(WhileNear)

/** Whole entries cost time with each dialog and each change of colours: only what the next turn of the wheel brings. */
const nextTurn = '25%'

const followed = new WeakMap<Element, WhileNear>()
let observer: IntersectionObserver | undefined

function distances(): IntersectionObserver {
  observer ??= new IntersectionObserver(changes => changes.forEach(seeChange), {
    rootMargin: nextTurn,
    scrollMargin: nextTurn,
  })
  return observer
}

function seeChange({ target, isIntersecting, boundingClientRect }: IntersectionObserverEntry): void {
  const one = followed.get(target)
  // A closed panel has no size, and comes back as it was
  if (!one || boundingClientRect.width === 0) return
  if (isIntersecting) drawSoon(one)
  else {
    nearby.delete(one)
    if (one.shows === 'all' && !target.contains(document.activeElement)) one.show('names')
  }
}

/** For somebody who needs at once what is in it. */
export function bringNear(element: Element): void {
  for (let at: Element | null = element; at; at = at.parentElement) followed.get(at)?.show('all')
}

/** For somebody who lays out a list when its next picture is due, and no animation frame comes before that. */
export function drawInSight(list: Element): void {
  const far = Array.from(list.querySelectorAll('.is-far')).flatMap(element => followed.get(element) ?? [])
  for (const one of inSightOf(far)) one.show('all')
}

/** Those that the window shows, and the area that scrolls them. */
function inSightOf(some: Iterable<WhileNear>): readonly WhileNear[] {
  const views = new Map<Element | null, Sight>()
  return [...some].filter(({ element }) => {
    if (!element) return false
    const { parentElement: list } = element
    const view = views.get(list) ?? sightOf(list)
    views.set(list, view)
    const { top, bottom } = element.getBoundingClientRect()
    return top < view.bottom && bottom > view.top
  })
}

interface Sight {
  readonly top: number
  readonly bottom: number
}

function sightOf(list: Element | null): Sight {
  let area = list
  while (area && getComputedStyle(area).overflowY === 'visible') area = area.parentElement
  const { top, bottom } = area?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight }
  return { top: Math.max(0, top), bottom: Math.min(innerHeight, bottom) }
}

/** Near, but not whole yet. */
const nearby = new Set<WhileNear>()

function drawSoon(one: WhileNear): void {
  if (nearby.size === 0) requestAnimationFrame(drawNearby)
  nearby.add(one)
}

/** All that is in sight at once, else a few for each picture: a show goes on meanwhile, and so does the user's hand. */
function drawNearby(): void {
  const inSight = inSightOf(nearby)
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

/** Those that have come since the last picture. */
let newcomers: WhileNear[] = []

function expect(newcomer: WhileNear): void {
  if (newcomers.length === 0) requestAnimationFrame(lookAtNewcomers)
  newcomers.push(newcomer)
}

/** The next picture shows whole what is in sight, and nothing has been drawn in vain. */
function lookAtNewcomers(): void {
  const waiting = newcomers
  newcomers = []
  for (const one of inSightOf(waiting)) one.show('all')
  for (const one of waiting.filter(({ shows }) => shows === 'none')) {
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
