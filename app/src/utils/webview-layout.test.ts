/*
 * Checks with fake elements that toasts are clipped to their container before they count as covers
 * of the site.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { measureWebview, siteWindowBounds } from './webview-layout.ts'

afterEach(() => vi.unstubAllGlobals())

/** A fake element with only a size and a container. */
function element(top: number, height: number, container?: Element): Element {
  const shape = { left: 0, width: 100, top, height }
  return { getBoundingClientRect: () => shape, closest: () => container ?? null } as unknown as Element
}

test('a site makes room only for the toasts that are in view', () => {
  const container = element(70, 100)
  // The container spans 70 to 170. The toast at 40 ends at 90, so 70 to 90 remains; those at -20
  // and 220 get negative heights and drop out.
  const toasts = [-20, 40, 100, 160, 220].map(top => element(top, 50, container))
  const view = Object.assign(element(60, 600), { contains: () => true })
  vi.stubGlobal('getComputedStyle', () => ({ borderTopLeftRadius: '0px' }))
  // Sampled points hit the view itself; otherwise `siteWindowBounds` would return null.
  vi.stubGlobal('document', { querySelectorAll: () => toasts, elementFromPoint: () => view })
  const covers = siteWindowBounds(measureWebview(view))?.covers
  expect(covers?.map(({ top, height }) => [top, height])).toEqual([
    [70, 20],
    [100, 50],
    [160, 10],
  ])
})
