import { beforeEach, expect, test, vi } from 'vitest'
import type { ProductPrices, ShopProduct } from '../../../../shared/shop.ts'
import { useTexts } from '../../i18n/use-texts.ts'
import { getShopExternalDownloadInfo, isShopExternalDownloadResult } from './cloud-disk.ts'
import { DownloadMeter } from './download-meter.ts'
import { coverAddresses, resolveProductShowcaseMedia } from './product-media.ts'
import { getPriceDisplay, priceOn, pricingOf, requiresAuthorizationInfo, yuan } from './shop-pricing.ts'

vi.mock('../../config/addresses.ts', async original => ({
  ...(await original<typeof import('../../config/addresses.ts')>()),
  addresses: {
    shopWebOrigin: 'https://shop.example',
    shopFileOrigin: 'https://files.example',
    videoPlayer: 'https://player.example/player.html',
  },
}))

await useTexts('zh-CN')

beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

const custom = (prices: ProductPrices) => ({ product_price: 100, authorization_price_mode: ' CUSTOM ', ...prices })
const unified = (included?: ProductPrices['authorization_included_by_default']) => ({
  product_price: 100,
  authorization_price_mode: 'unified',
  authorization_included_by_default: included,
})

test.each<[string, ProductPrices, number, number, boolean]>([
  ['the older price', { product_price: '100' }, 100, 200, false],
  ['an unknown mode', { product_price: 100, authorization_price_mode: 'half' }, 100, 200, false],
  ['a price of its own', custom({ authorization_platform_price: 150 }), 100, 150, false],
  ['one below the base', custom({ authorization_platform_price: 60 }), 100, 60, false],
  ['the second price', custom({ authorization_platform_price: '0', authorization_price: 80 }), 100, 80, false],
  [
    'no price for the letter',
    custom({ authorization_platform_price: 'free', authorization_price: -1 }),
    100,
    200,
    false,
  ],
  ['one price for all', unified(), 100, 100, true],
  ['the text false', unified('false'), 100, 100, true],
  ['one price without a letter', unified(false), 100, 100, false],
  ['a free product', { product_price: 0, price: 50 }, 0, 0, false],
  ['only the other price', { price: ' 50 ' }, 50, 100, false],
  ['a damaged price', { product_price: -5, price: 50 }, 0, 0, false],
])(
  'the shop calculates the prices of a product with %s',
  (_name, prices, basePrice, authorizationPrice, includesAuthorization) => {
    const pricing = pricingOf(prices)
    expect(pricing).toMatchObject({ basePrice, authorizationPrice, includesAuthorization })
    expect(pricing.extraPrice).toBe(authorizationPrice - basePrice)
    expect(requiresAuthorizationInfo(prices, 'other')).toBe(includesAuthorization)
    expect(requiresAuthorizationInfo(prices, ' TT语音 ')).toBe(true)
  },
)

test('money has two decimals, and an amount that cannot be read is not shown as another one', () => {
  expect([0.125, '12.5', 0, '0'].map(yuan)).toEqual(['¥0.13', '¥12.50', '¥0.00', '¥0.00'])
  expect(['abc', undefined, null, '', -5].map(yuan)).toEqual(['', '', '', '', ''])
  const prices = [
    { product_price: 0 },
    { product_price: 'abc' },
    {},
    custom({ product_price: '?', authorization_price: 80 }),
  ]
  expect(prices.map(price => [priceOn(price, 'other'), priceOn(price, '抖音')])).toEqual([
    [0, 0],
    [null, null],
    [null, null],
    [null, 80],
  ])
  expect(getPriceDisplay({ price_display: '会员价 ¥39.90', product_price: 50 })).toBe('会员价 ¥39.90')
})

test.each<[string, Partial<ShopProduct>, string, string]>([
  ['nothing known', {}, 'video', 'https://files.example/webdata/products/7/video.mp4'],
  ['a product without a number', { product_id: '' }, '', ''],
  ['the shop’s folder', { video: 'uploads\\a.mp4' }, 'video', 'https://shop.example/uploads/a.mp4'],
  ['no scheme', { videoUrl: '//cdn.example/a.mp4' }, 'video', 'https://cdn.example/a.mp4'],
  ['a path of the maker', { video_url: 'D:\\a.mp4' }, 'video', 'https://files.example/webdata/products/7/video.mp4'],
  ['a player', { showcase_video: { embed_url: '//p.example/?a=1&amp;b=2' } }, 'embed', 'https://p.example/?a=1&b=2'],
  ['markup', { showcase_video_url: "<iframe src='https://p.example/1'>" }, 'embed', 'https://p.example/1'],
  ['a number', { showcaseVideoBvid: ' BV1 ' }, 'embed', 'https://player.example/player.html?bvid=BV1&p=1'],
  [
    'a text that is no address',
    { showcase_video: { raw: 'soon', bvid: 'BV1' }, video: '/a.mp4' },
    'video',
    'https://shop.example/a.mp4',
  ],
  [
    'a script',
    { showcase_video_embed_url: 'javascript:alert(1)', video: '/a.mp4' },
    'video',
    'https://shop.example/a.mp4',
  ],
])('the shop finds the video of a product with %s', (_name, members, type, url) => {
  expect(resolveProductShowcaseMedia({ product_id: 7, ...members })).toEqual(url ? { type, url } : null)
})

test('the shop looks for the picture of a product at two addresses', () => {
  const small = 'https://shop.example/webdata/products/7/cover_small.jpg'
  expect(coverAddresses({ product_id: 7 })).toEqual(['https://files.example/webdata/products/7/cover.png', small])
  expect(coverAddresses({ product_id: 7, cover_small_url: 'https://a.example/b.png' })).toEqual([
    'https://a.example/b.png',
    small,
  ])
})

test.each<[object, boolean, object]>([
  [{ success: true }, false, { provider: '第三方网盘', url: '' }],
  [{ success: true, downloadType: 'external_link' }, true, { url: '' }],
  [{ success: false, url: 'https://d.example' }, false, {}],
  [
    { success: true, data: { download_info: { link: ' https://d.example ', provider: 'baidu_pan', pwd: 1234 } } },
    true,
    { url: 'https://d.example', provider: 'baidu_pan', extractCode: '1234' },
  ],
])('the shop recognises a download from a cloud disk in %j', (answer, isExternal, info) => {
  expect(isShopExternalDownloadResult(answer as { success: boolean })).toBe(isExternal)
  expect(getShopExternalDownloadInfo(answer)).toMatchObject(info)
})

const MB = 1024 * 1024

/** Returns the speed and remaining time shown after two seconds at this speed, with `left` bytes to go. */
function sayingAt(bytesPerSecond: number, left: number): string {
  const meter = new DownloadMeter()
  const total = 2 * bytesPerSecond + left
  for (const second of [1, 2]) {
    vi.advanceTimersByTime(1000)
    const text = meter.read({ type: 'progress', downloaded: second * bytesPerSecond, total })
    if (second === 2) return text.replace(/^[^·]*· /, '')
  }
  return ''
}

test.each([
  [1023, 1023 * 42.3, '1023 B/s · 剩余 43 秒'],
  [1536, 1536 * 59.5, '2 KB/s · 剩余 1分0秒'],
  [MB, 90 * MB, '1.0 MB/s · 剩余 1分30秒'],
  [MB, 119.5 * MB, '1.0 MB/s · 剩余 2分0秒'],
  [MB, 3599.5 * MB, '1.0 MB/s · 剩余 1.0 小时'],
])('a download shows its speed and the time left: %d bytes a second, %d to go', (speed, left, text) => {
  expect(sayingAt(speed, left)).toBe(text)
})

test('a download says nothing of its speed until it is known', () => {
  const meter = new DownloadMeter()
  const read = (downloaded: number) => meter.read({ type: 'progress', downloaded, total: 10 * MB })
  vi.advanceTimersByTime(1000)
  expect(read(0)).toBe('0.0 MB / 10.0 MB')
  expect(read(4 * MB)).toBe('4.0 MB / 10.0 MB')
  vi.advanceTimersByTime(1000)
  expect(read(2 * MB)).toBe('2.0 MB / 10.0 MB')
})
