/*
 * Runs 300 overlapping reads with one failure among them, then checks what is found, what is
 * refused and how many reads were open at once.
 */
import { expect, test } from 'vitest'
import { readEach, requireAll } from './read-each.ts'

const refusal = Object.assign(new Error('EACCES: hat.png'), { code: 'EACCES' })

test('an element that cannot be read costs only itself, and the order stays', async () => {
  let open = 0
  let mostOpen = 0
  const result = await readEach(
    Array.from({ length: 300 }, (_, index) => index),
    async index => {
      mostOpen = Math.max(mostOpen, ++open)
      // Delays from 6 down to 0 let later elements finish before earlier ones, so results kept in
      // order of completion would fail below.
      await new Promise(resolve => setTimeout(resolve, (300 - index) % 7))
      open -= 1
      if (index === 7) throw refusal
      return index * 2
    },
  )
  expect(result.refused).toEqual([{ element: 7, error: refusal }])
  // 14 is the doubled 7, the refused element.
  expect(result.found).toEqual(Array.from({ length: 300 }, (_, index) => index * 2).filter(value => value !== 14))
  expect(mostOpen).toBeGreaterThan(10)
  expect(mostOpen).toBeLessThan(100)
  expect(() => requireAll(result)).toThrow(refusal)
  expect(requireAll(await readEach('ab', async letter => letter))).toEqual(['a', 'b'])
})
