import { html, type TemplateResult } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import type { DirectiveResult } from 'lit-html/directive.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'

// `@tanstack/virtual-core` opens a tab with thousands of cards about as fast as this module, but keeps cards far from
// the view out of the page, where the browser's search can't find them.

export interface LazyList<Entry> {
  readonly entries: readonly Entry[]
  readonly keyOf: (entry: Entry) => unknown
  /** Renders an entry, or only its name unless `isNear`. `index` counts through the whole list. */
  readonly draw: (entry: Entry, isNear: boolean, index: number) => unknown
  /** Number of entries in a row. */
  readonly columns?: number
  /** Class of each block. Its style sheet sets the height of a `--row`. */
  readonly className: string
}

const entriesInBlock = 12

let mustLeaveTime = () => false

/**
 * Renders at most one block per frame while `isNeeded` returns true, for timers that have to be punctual. Otherwise all
 * blocks in view appear in the same frame.
 */
export function leaveTimeForTimers(isNeeded: () => boolean): void {
  mustLeaveTime = isNeeded
}

/**
 * Splits a list that can have thousands of entries into blocks of full rows. Only blocks near the view are rendered
 * completely.
 */
export function lazyBlocks<Entry>({ entries, columns = 1, ...list }: LazyList<Entry>): readonly RenderedBlock[] {
  const size = Math.ceil(entriesInBlock / columns) * columns
  return Array.from({ length: Math.ceil(entries.length / size) }, (_, index) => {
    const first = index * size
    const content = entries.slice(first, first + size)
    return blockOf({ ...list, entries: content }, first, Math.ceil(content.length / columns))
  })
}

function blockOf<Entry>(list: LazyList<Entry>, first: number, rows: number): RenderedBlock {
  const { entries, keyOf, draw, className } = list
  return lazyBlock(
    ({ detail, observe }) => html`
      <div class="list-block ${className} ${detail === 'full' ? '' : 'is-far'}" style="--rows: ${rows}" ${ref(observe)}
      >${repeat(detail === 'none' ? [] : entries, keyOf, (entry, index) => draw(entry, detail === 'full', first + index))}</div>
    `,
    entries.length,
  )
}

/** The state of a block, which its template receives. */
export interface LazyBlock {
  /**
   * `full`: the block is near the view or has the focus. `names`: enough for the browser's search and for code that
   * reads the list from the page. `none`: the browser has had no time for the block yet.
   */
  readonly detail: 'full' | 'names' | 'none'
  /** Belongs into `ref` on the block's element, whose distance from the view is watched. */
  readonly observe: (element: Element | undefined) => void
}

type BlockTemplate = (block: LazyBlock) => TemplateResult
type RenderedBlock = DirectiveResult<typeof LazyBlockDirective>

class LazyBlockDirective extends AsyncDirective implements LazyBlock {
  detail: LazyBlock['detail'] = 'none'
  entryCount = 0
  element: Element | undefined
  #template: BlockTemplate | undefined

  override render(template: BlockTemplate, entryCount: number): unknown {
    this.entryCount = entryCount
    if (!this.#template) addNewBlock(this)
    this.#template = template
    return template(this)
  }

  readonly observe = (element: Element | undefined): void => {
    if (this.element) viewObserver().unobserve(this.element)
    this.element = element
    if (!element) return
    blocksByElement.set(element, this)
    viewObserver().observe(element)
  }

  renderWith(detail: LazyBlock['detail']): void {
    if (detail === this.detail || !this.isConnected || !this.#template) return
    this.detail = detail
    this.setValue(this.#template(this))
  }
}

/** Renders one part of a long list from its template and its number of entries. */
export const lazyBlock = directive(LazyBlockDirective)

/**
 * Blocks up to this distance from the view are rendered completely: about one turn of the mouse wheel. More complete
 * entries would slow down every dialog.
 */
const nearMargin = '25%'
const blocksByElement = new WeakMap<Element, LazyBlockDirective>()
let observer: IntersectionObserver | undefined

function viewObserver(): IntersectionObserver {
  observer ??= new IntersectionObserver(changes => changes.forEach(applyDistance), {
    rootMargin: nearMargin,
    scrollMargin: nearMargin,
  })
  return observer
}

function applyDistance({ target, isIntersecting, boundingClientRect }: IntersectionObserverEntry): void {
  const block = blocksByElement.get(target)
  // Blocks in a closed panel have no size. They keep their content for when it is opened again
  if (!block || boundingClientRect.width === 0) return
  if (isIntersecting) {
    addNearBlock(block)
  } else {
    nearBlocks.delete(block)
    if (block.detail === 'full' && !target.contains(document.activeElement)) block.renderWith('names')
  }
}

/** Blocks near the view that are not rendered completely yet. */
const nearBlocks = new Set<LazyBlockDirective>()

function addNearBlock(block: LazyBlockDirective): void {
  if (nearBlocks.size === 0) renderInNextFrame()
  nearBlocks.add(block)
}

function renderInNextFrame(): void {
  // A frame that is due comes before timers that are due, unless another timer requests it
  if (mustLeaveTime()) setTimeout(() => requestAnimationFrame(renderNearBlocks))
  else requestAnimationFrame(renderNearBlocks)
}

/** Renders the blocks in view at once, and the others a few per frame, so that scrolling doesn't stutter. */
function renderNearBlocks(): void {
  const visible = visibleBlocks(nearBlocks)
  try {
    for (const block of visible.length > 0 ? blocksForOneFrame(visible) : firstBlocks(nearBlocks)) {
      nearBlocks.delete(block)
      block.renderWith('full')
    }
  } finally {
    // An entry that can't be rendered must not keep all others from the page
    if (nearBlocks.size > 0) renderInNextFrame()
  }
}

function blocksForOneFrame(visible: readonly LazyBlockDirective[]): readonly LazyBlockDirective[] {
  return mustLeaveTime() ? firstBlocks(visible) : visible
}

function firstBlocks(blocks: Iterable<LazyBlockDirective>): readonly LazyBlockDirective[] {
  let entryCount = 0
  return [...blocks].filter(block => {
    const isNext = entryCount < entriesInBlock
    entryCount += block.entryCount
    return isNext
  })
}

/** Renders the block around an element completely, for code that needs its buttons now. */
export function renderBlockOf(element: Element): void {
  for (let at: Element | null = element; at; at = at.parentElement) blocksByElement.get(at)?.renderWith('full')
}

/** Renders the blocks in view before the next frame, for code that runs too late for `requestAnimationFrame`. */
export function renderVisibleBlocks(list: Element): void {
  const blocks = Array.from(list.querySelectorAll('.is-far')).flatMap(element => blocksByElement.get(element) ?? [])
  for (const block of visibleBlocks(blocks)) block.renderWith('full')
}

function visibleBlocks(blocks: Iterable<LazyBlockDirective>): readonly LazyBlockDirective[] {
  const areas = new Map<Element | null, VisibleArea>()
  return [...blocks].filter(({ element }) => {
    if (!element) return false
    const { parentElement: list } = element
    const area = areas.get(list) ?? visibleArea(list)
    areas.set(list, area)
    const { top, bottom } = element.getBoundingClientRect()
    return top < area.bottom && bottom > area.top
  })
}

interface VisibleArea {
  readonly top: number
  readonly bottom: number
}

/** Returns the part of the window in which the list's scrolling ancestor shows it. */
function visibleArea(list: Element | null): VisibleArea {
  let scroller = list
  while (scroller && getComputedStyle(scroller).overflowY === 'visible') scroller = scroller.parentElement
  const { top, bottom } = scroller?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight }
  return { top: Math.max(0, top), bottom: Math.min(innerHeight, bottom) }
}

/** Blocks added since the last frame. */
let newBlocks: LazyBlockDirective[] = []

function addNewBlock(block: LazyBlockDirective): void {
  if (newBlocks.length === 0) requestAnimationFrame(renderNewBlocks)
  newBlocks.push(block)
}

/** Renders the new blocks in view completely, and the names in all others when the browser is idle. */
function renderNewBlocks(): void {
  const blocks = newBlocks
  newBlocks = []
  const visible = visibleBlocks(blocks)
  for (const block of blocksForOneFrame(visible)) block.renderWith('full')
  for (const block of visible) if (block.detail !== 'full') addNearBlock(block)
  for (const block of blocks.filter(({ detail }) => detail === 'none')) {
    unnamedBlocks.add(block)
    requestIdleCallback(() => renderNamesIn(block))
  }
}

/** Blocks without names yet. On a busy computer the browser may not be idle for a long time. */
const unnamedBlocks = new Set<LazyBlockDirective>()

function renderNamesIn(block: LazyBlockDirective): void {
  unnamedBlocks.delete(block)
  if (block.detail === 'none') block.renderWith('names')
}

/** Renders the names in all blocks now. Call it before you read a whole list from the page. */
export function renderNames(): void {
  for (const block of [...newBlocks, ...unnamedBlocks]) renderNamesIn(block)
}
