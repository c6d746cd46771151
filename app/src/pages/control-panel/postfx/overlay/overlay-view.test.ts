/*
 * Draws the panel's view from made-up props, with a reload status in which one domain has changed,
 * and searches the result for the key of the reload hint.
 */
import { expect, test, vi } from 'vitest'
import { cleanStatus } from '../../live/reload-status-rules.ts'

await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { type OverlayProps, overlayView } from './overlay-view.ts'

const pending = { ...cleanStatus.domains.colorOverlay, needsReload: true, pendingCount: 1 }
const summary = { ...cleanStatus.summary, needsReload: true, needsApply: true, applyMode: 'reload' as const }

test.each([
  ['colorOverlay', true],
  ['backgrounds', false],
])('changed %s: it is %s that the presets wait for a reload', (domain, isShown) => {
  // Both rows share one summary; only the domain that carries the pending change differs.
  const reload = { ...cleanStatus, summary, domains: { ...cleanStatus.domains, [domain]: pending } }
  const props = { presets: [], failure: '', activePresetId: null, isOpen: true, awaitedId: '', isBusy: false }
  // JSON.stringify turns the nested templates into text, so a hint deep in the tree is found
  // without a DOM.
  const view = overlayView({ ...props, cooldownSeconds: 0, reload, actions: {} } as unknown as OverlayProps)
  expect(JSON.stringify(view).includes('cp.coReloadHint')).toBe(isShown)
})
