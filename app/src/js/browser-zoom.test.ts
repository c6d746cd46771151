/*
 * Sends hand-made events through a bare EventTarget in place of the window and looks at which ones
 * the page prevents.
 */
import { expect, test, vi } from 'vitest'
import { disableBrowserZoom } from './browser-zoom.ts'

vi.stubGlobal('window', new EventTarget())

/** True when the page prevents the browser's own reaction to this event. */
function isRefused(type: string, members: { readonly key?: string; readonly ctrlKey?: boolean }): boolean {
  // `dispatchEvent` returns false once a listener has prevented a cancelable event, hence the
  // negation.
  return !window.dispatchEvent(Object.assign(new Event(type, { cancelable: true }), members))
}

test('Ctrl with the wheel or a key doesn’t zoom the page, but scrolling, typing and undoing an earlier zoom still work', () => {
  disableBrowserZoom()
  isRefused('keydown', { key: 'Control', ctrlKey: true })
  expect(['+', '=', '-', '0', 'c'].map(key => isRefused('keydown', { key, ctrlKey: true }))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(isRefused('wheel', { ctrlKey: true })).toBe(true)
  // Releasing Ctrl removes the wheel listener, so plain scrolling is tested after it.
  isRefused('keyup', { key: 'Control' })
  expect([isRefused('wheel', {}), isRefused('keydown', { key: '+' })]).toEqual([false, false])
})
