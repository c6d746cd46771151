import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProgressMessage } from '../bridge/events.ts'
import { FloodGate } from './backend-flood.ts'
import { CommandOutput, extractResult } from './backend-output.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a line without an end takes no memory, and the result behind it is found', () => {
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

test('of a flood the first ones and then only the newest get through', () => {
  const passed: number[] = []
  const gate = new FloodGate<number>(item => passed.push(item))
  for (let item = 0; item < 5000; item += 1) gate.add(item)
  expect(passed).toHaveLength(100)
  vi.advanceTimersByTime(1000)
  expect(passed.slice(99)).toEqual([99, 4999])
  gate.add(5000)
  expect(passed.at(-1)).toBe(5000)
})
