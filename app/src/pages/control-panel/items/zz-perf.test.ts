/*
 * Times how long the building blocks of an item card take for 1000 made-up items, and prints one
 * line per block. It checks nothing, so only an error can make it fail. Each figure is the fastest
 * of 60 passes over the items, which keeps pauses and warm-up out of the result.
 */
import { test, vi } from 'vitest'

// Runs before the static imports below, so they already find what the fake bridge sets up.
await vi.hoisted(() => import('../../models/fake-bridge.ts'))

import { useTexts } from '../../../i18n/use-texts.ts'
import { i18n } from '../../../services/i18n.ts'
import { cardButton, favoriteButton } from '../cards/buttons.ts'
import { cornerButton } from '../cards/card.ts'
import { dataAttributes } from '../cards/data-attributes.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { itemOf, startItemsTest } from './fake-items.ts'
import { itemCardAt } from './item-card.ts'
import { itemKind } from './item-resources.ts'
import { itemSigns } from './item-signs.ts'
import { getLayer, getLoadSettings, isKeptOffModel } from './load-settings.ts'

test('perf', async () => {
  startItemsTest()
  await useTexts('en-US')
  const items = Array.from({ length: 1000 }, (_, i) => itemOf(`prop ${i}.png`))
  const out: string[] = []
  const time = (name: string, work: (n: string) => unknown) => {
    const t: number[] = []
    for (let k = 0; k < 60; k += 1) {
      const b = performance.now()
      for (const i of items) work(i.fileName)
      t.push(performance.now() - b)
    }
    // Milliseconds for a pass of 1000 calls, which reads equally as microseconds per call: 2.50
    // means 2.5 µs for one item.
    out.push(`${name} ${Math.min(...t).toFixed(2)}`)
  }
  const byName = new Map(items.map(i => [i.fileName, i]))
  time('card', n => itemCardAt(byName.get(n)!, { section: 'assets', folders: [] }, false))
  time('signs', n => itemSigns(n, false))
  time('settings', n => getLoadSettings(n))
  time('layer', n => getLayer(n))
  time('kept', n => isKeptOffModel(n))
  time('t', () => i18n.t('cp.items.badgeUnique'))
  time('shortcut', n => shortcutButton({ tabId: 'items', type: 'item', id: n, name: n }))
  time('favorite', n => favoriteButton({ ...itemKind, id: n }))
  time('button', n => cardButton({ ...itemKind, id: n }, { action: 'duplicate-item', title: 'x', icon: ['copy', 'x'] }))
  time('data', n => dataAttributes({ a: n }))
  time('corner', n =>
    cornerButton({ ...itemKind, id: n }, { section: 'assets', folders: [] }, { action: 'a', title: 'b' }),
  )
  // Needs `console.warn` to be a mock by now, since a plain function has no `mock.calls`. Without
  // warnings it prints 0 and undefined.
  out.push('warned ' + vi.mocked(console.warn).mock.calls.length + ' ' + vi.mocked(console.warn).mock.calls[0])
  process.stdout.write(out.join('\n') + '\n')
})
