import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProgressMessage } from '../bridge/events.ts'
import { CommandOutput, extractResult, unwrapped } from './backend-output.ts'
import { OutputThrottle } from './output-throttle.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an endless line of backend output is dropped, and the result after it is found', () => {
  const heard: ProgressMessage[] = []
  const output = new CommandOutput(progress => heard.push(progress))
  const part = Buffer.alloc(4 * 1024 * 1024, '{"type":"progress"}')
  for (let count = 0; count < 20; count += 1) output.add(part)
  expect(output.text.length).toBeLessThan(64 * 1024 * 1024)
  output.add(Buffer.from('\n{"type":"progress","percent":9}\n{"success":true}'))
  output.end()
  expect(heard).toEqual([{ type: 'progress', percent: 9 }])
  expect(extractResult(output.text)).toEqual({ success: true })
})

test('the page gets the first 100 of thousands of progress messages, and then only the newest', () => {
  const passed: number[] = []
  const gate = new OutputThrottle<number>(item => passed.push(item))
  for (let item = 0; item < 5000; item += 1) gate.add(item)
  expect(passed).toHaveLength(100)
  vi.advanceTimersByTime(1000)
  expect(passed.slice(99)).toEqual([99, 4999])
  gate.add(5000)
  expect(passed.at(-1)).toBe(5000)
})

const envelope = { success: true, code: 'OK' }

test.each<[string, unknown, unknown]>([
  [
    'a failure inside',
    { ...envelope, data: { success: false, error: 'e', a: 1 } },
    { success: false, error: 'e', a: 1 },
  ],
  ['a failure outside', { success: false, error: 'o', data: { success: true } }, { success: false, error: 'o' }],
  [
    'a failure around a whole answer',
    { success: false, code: 'X', message: '', error: 'o', data: { ...envelope, message: 'ok', data: null } },
    { success: false, code: 'X', error: 'o' },
  ],
  ['members inside', { ...envelope, data: { profile: {}, code: 'X' } }, { success: true, profile: {}, code: 'X' }],
  ['a list', { ...envelope, data: [1] }, { ...envelope, data: [1] }],
  ['no data', { success: false, error: 'e' }, { success: false, error: 'e' }],
  ['a bare list', [1], [1]],
])('a backend answer with %s is unwrapped', (_case, result, expected) => {
  expect(unwrapped(result, ['error'])).toMatchObject(expected as object)
})

test('the `message` of a failed answer counts as its reason only where the caller says so', () => {
  const result = { success: true, error: 'outer', data: { success: false, message: 'inner' } }
  expect(unwrapped(result, ['error'])).toMatchObject({ success: false, error: 'outer' })
  expect(unwrapped(result, ['error', 'message'])).toMatchObject({ success: false, error: 'inner' })
})
