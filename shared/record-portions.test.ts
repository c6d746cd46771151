import { expect, test } from 'vitest'
import { portionsOf, RecordInPortions } from './record-portions.ts'

const workflows = Array.from({ length: 30 }, (_, index) => ({
  id: `w${index}`,
  steps: [{ id: 's', notes: '宵'.repeat(50) }],
}))

test.each([
  [
    'a panel with many workflows',
    { schema: 'cp', workflows: { scripts: workflows, order: ['w1', 'w0'] }, engine: null },
  ],
  [
    'lists whose entries have no ids of their own',
    { a: { list: [{ id: 1 }, { id: 1 }, 'text', null], empty: [], none: {} } },
  ],
  ['deep and odd members', { a: { b: { c: { d: [[]] } } }, '': { '': 0 }, off: false, list: [[1], { id: 'x' }] }],
  ['nothing at all', null],
])('%s comes out of its portions as it was, twice', (_case, record) => {
  const whole = new RecordInPortions()
  const portions = [...portionsOf(record, 1000)]
  for (const portion of portions) whole.add(portion)
  expect(JSON.stringify([whole.content, whole.original]), 'in the same order').toBe(JSON.stringify([record, record]))
  expect(portions.map(({ isLast }) => isLast)).toEqual([...Array(portions.length - 1).fill(false), true])
  expect(Math.max(...portions.map(({ changes }) => changes.length))).toBeLessThan(1100)
})
