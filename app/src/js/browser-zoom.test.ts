import { expect, test, vi } from 'vitest'
import { keepBrowserZoomAway } from './browser-zoom.ts'

vi.stubGlobal('window', new EventTarget())

/** Whether the browser is kept from doing what it does with this. */
function isRefused(type: string, members: { readonly key?: string; readonly ctrlKey?: boolean }): boolean {
  return !window.dispatchEvent(Object.assign(new Event(type, { cancelable: true }), members))
}

test('the browser does not zoom, but scrolls, types and undoes an earlier zoom', () => {
  keepBrowserZoomAway()
  isRefused('keydown', { key: 'Control', ctrlKey: true })
  expect(['+', '=', '-', '0', 'c'].map(key => isRefused('keydown', { key, ctrlKey: true }))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(isRefused('wheel', { ctrlKey: true })).toBe(true)
  isRefused('keyup', { key: 'Control' })
  expect([isRefused('wheel', {}), isRefused('keydown', { key: '+' })]).toEqual([false, false])
})
