/*
 * Checks that a late answer can't overwrite newer products: the first request stays open until the
 * second load has finished, and is then answered with another product, which `products` must not
 * take over.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ShopPage } from './shop-page.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

beforeEach(() => bridge.reset())

test('the shop shows the products of its newest request, also when an earlier one is answered later', async () => {
  const slow = Promise.withResolvers<object>()
  const [old, present] = ['Ember', 'Nimbus'].map(name => ({ success: true, products: [{ product_id: 1, name }] }))
  bridge.reset({ shopGetProducts: [slow.promise, present] })
  const page = new ShopPage()
  const early = page.loadProducts()
  await page.loadProducts()
  slow.resolve(old ?? {})
  await early
  expect(page.products).toEqual(present?.products)
})
