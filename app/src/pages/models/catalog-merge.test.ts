/*
 * These tests pin down how a fresh scan is merged into the list of cards already shown. The
 * arguments are the scan first and the shown list second, and the result takes its order from the
 * shown list but its content mostly from the scan. The cases cover order, duplicates, matching
 * without a path, and the product data that a pending scan has yet to read.
 */
import { describe, expect, test } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { modelsMergeLocalScanWithVisibleState as merge } from './catalog-merge.ts'
import { modelEntry as entry } from './fake-models.ts'

const names = (entries: readonly ModelCatalogEntry[]) => entries.map(({ name }) => name).join(' ')
const [a, b, c, d] = ['A', 'B', 'C', 'D'].map(name => entry(name)) as [
  ModelCatalogEntry,
  ModelCatalogEntry,
  ModelCatalogEntry,
  ModelCatalogEntry,
]

describe('a new scan of the models', () => {
  // In the first case the shown list is walked first: A and C are found in the scan, B is not and
  // drops out, then D is added, which gives "A C D" although the scan began with C. In the last
  // case the first D records its key, so the second one is skipped.
  test.each([
    ['keeps the order of the cards and adds new ones at the end', [c, d, a], [a, b, c], 'A C D'],
    ['comes as it is while nothing is shown', [c, a], [], 'C A'],
    ['shows a model once that it lists twice', [a, d, d], [a], 'A D'],
  ])('%s', (_case, scanned, shown, expected) => {
    expect(names(merge(scanned, shown))).toBe(expected)
  })

  test('finds models without a path by their kind and name', () => {
    // Both `path` and `id` must be blank, since either would be used as the key before the kind
    // and name are.
    const bare = (name: string, author: string) => entry(name, { path: '', id: '', author })
    // The two lists run in opposite order, so pairing entries by position would fail here. The
    // shown order wins, while the author "new" can come only from the scanned entry.
    const merged = merge([bare('Mochi', 'new'), bare('Inky', 'new')], [bare('Inky', 'old'), bare('Mochi', 'old')])
    expect(merged.map(({ name, author }) => `${name} ${author}`)).toEqual(['Inky new', 'Mochi new'])
  })

  test('keeps the product data that it has not read yet', () => {
    const shown = entry('A', { author: 'Nagi', is_free: false, size: 1 })
    const quick = entry('A', { author: '', is_free: true, size: 2, metadata_pending: true })
    // `false` counts as known data, because only null, undefined and empty strings are left out of
    // what is kept. `size` is not among the kept fields, so the scanned 2 replaces the shown 1.
    expect(merge([quick], [shown])).toEqual([{ ...quick, author: 'Nagi', is_free: false }])
    // Once the scan is no longer pending, its empty author is taken as the real value and replaces
    // "Nagi".
    expect(merge([{ ...quick, metadata_pending: false }], [shown])[0]?.author).toBe('')
  })
})
