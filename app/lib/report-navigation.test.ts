/*
 * Checks which addresses a web view may open from the page it shows, and which addresses count as
 * the filing site. The module works out its site while it loads, so the environment is set first
 * and the import follows in beforeAll.
 */
import { beforeAll, expect, test, vi } from 'vitest'

let navigation: typeof import('./report-navigation.ts')

beforeAll(async () => {
  vi.stubEnv('LAUNCHER_ADDRESSES', JSON.stringify({ filingOrigin: 'https://filing.example' }))
  navigation = await import('./report-navigation.ts')
})

const filing = 'https://filing.example/v/copyright'
const shop = 'https://shop.example/'

// The page shown matters as much as the address: the same alipay address is open to a shop and
// blocked for the filing page.
test.each([
  ['an empty page', filing, 'about:blank', false],
  ['an empty address', filing, '', false],
  ['another site', filing, 'HTTPS://help.example/', false],
  ['a scheme that nothing takes', shop, 'bytedance://dispatch_message/', true],
  ['no address at all', shop, 'copyright/list', true],
  ['a payment program from a shop', shop, 'alipay://pay?order=1', false],
  ['a payment program from the filing page', filing, 'alipay://pay?order=1', true],
  ['an open line from a shop', shop, 'http://shop.example/', false],
  ['an open line from the filing page', filing, 'http://filing.example/v/copyright', true],
  ['a page made of text', filing, 'data:text/html,x', true],
  ['a page of its own making', filing, 'blob:https://filing.example/1', true],
])('the filing browser opens only what its page may lead to: %s', (_case, shown, address, isBlocked) => {
  expect(navigation.shouldBlockReportNavigation(shown, address)).toBe(isBlocked)
})

// The columns are the strict and the lenient answer, which differ only for a view without a page.
// Hosts are compared whole, so `filing.example.evil.example` fails despite its beginning.
test.each([
  [filing, true, true],
  [' https://FILING.example/v/copyright/list ', true, true],
  ['http://filing.example/', false, false],
  ['https://filing.example.evil.example/', false, false],
  ['about:blank', false, true],
  ['', false, true],
])('the filing site is recognised by its address: %s', (address, strictly, leniently) => {
  expect(navigation.isStrictlyAllowedReportUrl(address)).toBe(strictly)
  expect(navigation.isAllowedReportUrl(address)).toBe(leniently)
})
