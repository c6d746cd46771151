import { expect, test } from 'vitest'
import { type Change, changesBetween, inside, withChanges } from './record-changes.ts'
import type { UnknownRecord } from './records.ts'

const step = (id: string, startMs: number) => ({ id, startMs, meta: { size: [120, 40] } })
const scripts = [
  { id: 'intro', steps: [step('a', 0), step('b', 500)], tags: ['x'] },
  { id: 'outro', steps: [], tags: [] },
]

test.each<[string, unknown, unknown, readonly Change[]]>([
  ['nothing', scripts, structuredClone(scripts), []],
  [
    'a value deep inside',
    scripts,
    [{ ...scripts[0], steps: [step('a', 0), step('b', 700)] }, scripts[1]],
    [{ path: ['intro', 'steps', 'b', 'startMs'], value: 700 }],
  ],
  ['an entry that is gone', scripts, [scripts[1]], [{ path: ['intro'], removed: true }]],
  ['an entry at the end', [scripts[0]], scripts, [{ path: ['outro'], value: scripts[1] }]],
  [
    'entries in another order',
    [{ id: 'a' }, { id: 'b' }],
    [{ id: 'b' }, { id: 'a' }],
    [{ path: [], value: [{ id: 'b' }, { id: 'a' }] }],
  ],
  [
    'one of two entries with the same id',
    [{ id: 'a' }, { id: 'a', delay: 1 }],
    [{ id: 'a' }, { id: 'a', delay: 2 }],
    [{ path: [], value: [{ id: 'a' }, { id: 'a', delay: 2 }] }],
  ],
  ['a plain list', { order: ['a', 'b'] }, { order: ['b', 'a'] }, [{ path: ['order'], value: ['b', 'a'] }]],
  ['a member that became undefined', { a: 1, b: null }, { a: undefined, b: null }, [{ path: ['a'], removed: true }]],
  [
    'a card named like a method',
    { toString: 1 },
    { constructor: 1 },
    [
      { path: ['toString'], removed: true },
      { path: ['constructor'], value: 1 },
    ],
  ],
])('%s', (_case, before, after, changes) => {
  expect(changesBetween(before, after)).toEqual(changes)
})

test('a record can have 200,000 changes', () => {
  const members = Object.fromEntries(Array.from({ length: 200_000 }, (_, index) => [`step ${index}`, index]))
  expect(changesBetween({ all: {} }, { all: members })).toHaveLength(200_000)
  expect(changesBetween([{ id: 'a', all: {} }], [{ id: 'a', all: members }])).toHaveLength(200_000)
})

test('an entry that is mostly new is sent as a whole', () => {
  const older = { id: 'a', type: 'item', refId: 'hat' }
  const newer = { id: 'a', type: 'item', targetId: 'hat', resourceId: 'hat', delay: 0, meta: {} }
  expect(changesBetween([older], [newer])).toEqual([{ path: ['a'], value: newer }])
  // Megabytes of embedded music would block the page
  const url = `data:audio/mpeg;base64,${'A'.repeat(20_000)}`
  const changes = changesBetween([{ ...older, url }], [{ ...newer, url }])
  expect(JSON.stringify(changes).length).toBeLessThan(1000)
  expect(withChanges({ clips: [{ ...older, url }] }, inside('clips', changes))).toEqual({ clips: [{ ...newer, url }] })
})

test('a change inside a missing member has no effect, and an initial value replaces nothing', () => {
  const record = { kept: { a: 1 } }
  expect(withChanges(record, [{ path: ['gone', 'a'], value: 2 }])).toEqual(record)
  expect(
    withChanges(record, [
      { path: ['kept'], initial: {} },
      { path: ['new'], initial: {} },
      { path: ['new', 'a'], value: 3 },
    ]),
  ).toEqual({ ...record, new: { a: 3 } })
})

test('changes lead from any record to any other, also when some of them were made before', () => {
  for (let seed = 1; seed <= 300; seed += 1) {
    const random = numbers(seed)
    const versions = Array.from({ length: 5 }, () => ({ root: randomValue(random, 4) }))
    const steps = versions.slice(1).map((version, index) => changesBetween(versions[index], version))
    let state: UnknownRecord = versions[0] ?? {}
    for (const [index, changes] of steps.entries()) {
      state = withChanges(state, changes)
      expect(state).toEqual(versions[index + 1])
      expect(withChanges(state, steps.flat()), `seed ${seed}`).toEqual(versions.at(-1))
    }
  }
})

/** Makes a generator of pseudo-random numbers between 0 and 1, which are the same for the same seed. */
function numbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}

function randomValue(random: () => number, depth: number): unknown {
  const kind = Math.floor(random() * (depth > 0 ? 5 : 2))
  const names = ['a', 'b', 'c', 'd'].filter(() => random() < 0.6)
  if (kind < 2) return [null, 0, 'text', false][Math.floor(random() * 4)]
  if (kind === 2) return names
  if (kind === 3) return Object.fromEntries(names.map(name => [name, randomValue(random, depth - 1)]))
  if (random() < 0.3) names.reverse()
  return names.map(id => ({ id, content: randomValue(random, depth - 1) }))
}
