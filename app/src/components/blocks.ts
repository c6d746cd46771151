import { html } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { type DrawnWhileNear, whileNear } from './while-near.ts'

export interface Blocks<Entry> {
  readonly entries: readonly Entry[]
  readonly keyOf: (entry: Entry) => unknown
  /** Far from sight its name is enough. `index` counts through the whole list. */
  readonly draw: (entry: Entry, isNear: boolean, index: number) => unknown
  /** Entries that stand beside each other. */
  readonly columns?: number
  /** Class of each block, whose style sheet tells the height of a `--row`. */
  readonly className: string
}

const entriesInBlock = 12

/** A list that can have thousands of entries, in blocks of full rows: the browser spares itself all that are out of sight. */
export function inBlocks<Entry>({ entries, columns = 1, ...list }: Blocks<Entry>): readonly DrawnWhileNear[] {
  const size = Math.ceil(entriesInBlock / columns) * columns
  return Array.from({ length: Math.ceil(entries.length / size) }, (_, index) => {
    const first = index * size
    const content = entries.slice(first, first + size)
    return block({ ...list, entries: content }, first, Math.ceil(content.length / columns))
  })
}

function block<Entry>(list: Blocks<Entry>, first: number, rows: number): DrawnWhileNear {
  const { entries, keyOf, draw, className } = list
  return whileNear(
    nearness => html`
      <div class="list-block ${className} ${nearness.shows === 'all' ? '' : 'is-far'}" style="--rows: ${rows}" ${ref(nearness.follow)}
      >${repeat(nearness.shows === 'none' ? [] : entries, keyOf, (entry, index) => draw(entry, nearness.shows === 'all', first + index))}</div>
    `,
    entries.length,
  )
}
