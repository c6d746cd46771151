import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Fault } from '../../simulators/services/faults.ts'
import { withServices } from '../../simulators/services/with-services.ts'
import { isIntact, readProduct } from '../models/encrypted-models.ts'

const disk = vi.hoisted(() => ({ free: 2 ** 40, isRefused: false }))
vi.mock('../../platform/disk-space.ts', () => ({ availableBytes: async () => disk.free }))
vi.mock('../state-file.ts', async original => {
  const stateFile = await original<typeof import('../state-file.ts')>()
  const changeStateFile: typeof stateFile.changeStateFile = async (...change) => {
    if (disk.isRefused) throw Object.assign(new Error('write'), { code: 'ENOSPC' })
    return stateFile.changeStateFile(...change)
  }
  return { ...stateFile, changeStateFile }
})

const place = withServices()
const mail = 'xiaoman@stream.example'
let buyer = mail

beforeEach(async () => {
  buyer = `buyer${Date.now()}${Math.random()}@stream.example`
  place.installVts()
})

test('a model is ordered, paid, downloaded and remembered', async () => {
  const { products } = await place.run('shop-list', { vts: place.vts })
  const [product] = products as { product_id: number }[]
  expect(await place.run('shop-detail', { vts: place.vts, product_id: String(product?.product_id) })).toMatchObject({
    product: { product_name: '薇尔薇特 · 月下舞会', product_desc: expect.any(String) },
  })

  const payment = await order('218', '抖音')
  expect(payment).toMatchObject({ amount: 198, payment_method: 'alipay', order_id: expect.any(String) })
  expect(await check(payment)).toEqual({ success: true, status: 'pending' })
  expect(await place.run('shop-purchases', { vts: place.vts })).toMatchObject({ purchases: [] })
  place.services.shop.pay(payment.order_id)
  expect(await check(payment)).toMatchObject({ status: 'paid', result: { order_id: payment.order_id } })
  const [purchase] = (await place.run('shop-purchases', { vts: place.vts })).purchases as object[]
  expect(purchase).toMatchObject({ product_id: 218, order_id: payment.order_id, product_name: '薇尔薇特 · 月下舞会' })

  expect(await download('218', payment.order_id)).toEqual({ success: true })
  const file = path.join(place.vts, 'Velvet_Moonlit_Ball.dat')
  expect(isIntact(file)).toBe(true)
  const { size } = { size: readFileSync(file).length }
  expect(place.progress.at(-1)).toMatchObject({ scope: 'shop_model', packageId: '218', downloaded: size, total: size })
  expect(await place.run('get-user-info', { vts: place.vts })).toMatchObject({
    user_info: { streamer_name: '星野小满', mail: buyer },
    characters: { '薇尔薇特 · 月下舞会': { order_id: payment.order_id, where_buy: '启动器-商城' } },
  })
})

test.each([
  ['legacy', '212', 'other', 88],
  ['legacy', '212', 'TT语音', 176],
  ['custom', '240', 'other', 168],
  ['custom', '240', '抖音', 218],
])('the %s price of product %s for %s is %d', async (_mode, product, platform, amount) => {
  expect(await order(product, platform)).toMatchObject({ amount })
})

test('an order whose answer was lost is not made twice', async () => {
  place.services.faults.add('shop/order', { kind: 'lost answer' })
  expect(await tryOrder('236', 'other')).toMatchObject({ success: false, code: 'SERVICE_UNREACHABLE' })
  const before = place.services.shop.orders.length
  await order('236', 'other')
  expect(place.services.shop.orders).toHaveLength(before)
})

test('no payment is requested for an order whose number is missing or cannot be stored', async () => {
  place.services.faults.add('shop/order', { kind: 'lie', members: { payment_info: { session_token: 'token' } } })
  expect(await tryOrder('236', 'other')).toMatchObject({ success: false, code: 'SERVICE_ANSWER_INVALID' })
  disk.isRefused = true
  expect(await tryOrder('236', 'other')).toMatchObject({
    success: false,
    error: expect.stringContaining('磁盘空间不足'),
  })
  disk.isRefused = false
  const { order_id } = await order('236', 'other')
  place.services.shop.pay(order_id)
  const { purchases } = await place.run('shop-purchases', { vts: place.vts })
  expect(purchases).toContainEqual(expect.objectContaining({ order_id }))
})

test('who leaves before the payment is seen finds the model’s order all the same, and keeps an earlier one', async () => {
  const ordersHere = async () => (await place.run('get-user-info', { vts: place.vts })).characters
  const { order_id } = await order('231', '抖音')
  place.services.shop.pay(order_id)
  await place.run('shop-purchases', { vts: place.vts })
  expect(await ordersHere()).toMatchObject({ '琥珀狐 · 夏日祭典': { order_id, where_buy: '启动器-商城' } })

  const told = { characters: [{ characterenum: '琥珀狐 · 夏日祭典', order_id: 'TOLD' }] }
  writeFileSync(path.join(place.vts, 'user_info.json'), JSON.stringify(told))
  await place.run('shop-purchases', { vts: place.vts })
  expect(await ordersHere()).toContainEqual(told.characters[0])
})

test('a letter for another order stays listed when its model is downloaded again', async () => {
  const letter = { order_id: 'TAOBAO-1', character: '云朵绵羊', platform: '抖音', wherebuy: '淘宝' }
  await place.run('apply-douyin-auth', { vts: place.vts, ...letter })
  const bought = await buy('212')
  for (const _time of [1, 2]) await download('212', bought)
  const earlier_orders = [{ order_id: 'TAOBAO-1', where_buy: '淘宝' }]
  expect(await place.run('get-user-info', { vts: place.vts })).toMatchObject({
    characters: { 云朵绵羊: { order_id: bought, where_buy: '启动器-商城', earlier_orders } },
  })
})

test('the shop is asked with all orders of the user or not at all', async () => {
  const file = path.join(place.vts, 'user_info.json')
  const purchases = () => place.run('shop-purchases', { vts: place.vts })
  const boughtElsewhere = place.services.shop.addPurchase(190, buyer)
  writeFileSync(file, `{"characters": {"糯米兔": {"order_id": "${boughtElsewhere}"`)
  expect((await purchases()).purchases).toContainEqual(expect.objectContaining({ order_id: boughtElsewhere }))
  // A folder can't be read as a file, like a file that another program has locked
  rmSync(file)
  mkdirSync(file)
  expect(await purchases()).toMatchObject({ success: false, error: expect.stringContaining('现在无法打开') })
  rmSync(place.vts, { recursive: true })
  expect(await purchases()).toMatchObject({ success: false, code: 'VTS_FOLDER_MISSING' })
})

test('an order whose number comes as a number is known by it', async () => {
  const payment = await order('240', 'other')
  place.services.shop.pay(payment.order_id)
  place.services.faults.add('shop/payment', { kind: 'lie', members: { result: { order_id: 4711 } } })
  expect(await check(payment)).toMatchObject({ result: { order_id: '4711' } })
})

test('a paid model counts as bought although the shop gives no credential', async () => {
  const payment = await order('236', 'other')
  place.services.shop.pay(payment.order_id)
  place.services.shop.givesCredentials = false
  expect(await check(payment)).toEqual({ success: true, status: 'paid' })
  place.services.shop.givesCredentials = true
  const { purchases } = await place.run('shop-purchases', { vts: place.vts })
  expect(purchases).toContainEqual(expect.objectContaining({ order_id: payment.order_id }))
  expect(await download('236', '')).toEqual({ success: true })
})

test.each<[string, Fault, object]>([
  ['breaks at 90 %', { kind: 'cut', percent: 90 }, { success: true }],
  ['brings damaged bytes', { kind: 'damage' }, { success: false, code: 'DOWNLOAD_DAMAGED' }],
  ['is not offered any more', { kind: 'broken', status: 503 }, { success: true }],
])('a download that %s once', async (_case, fault, expected) => {
  const bought = await buy('212')
  place.services.faults.add('files', fault)
  expect(await download('212', bought)).toMatchObject(expected)
  // After any failure the next try succeeds
  expect(await download('212', bought)).toEqual({ success: true })
  expect(isIntact(path.join(place.vts, 'Nimbus_Cloud.dat'))).toBe(true)
  expect(filesBesideVts()).toEqual(['Nimbus_Cloud.dat', 'user_info.json'])
})

test('a download that always breaks gives up, and goes on from there the next time', async () => {
  const bought = await buy('212')
  place.services.faults.add('files', { kind: 'cut', percent: 90 }, Number.POSITIVE_INFINITY)
  expect(await download('212', bought)).toMatchObject({ success: false, error: expect.stringContaining('下载中断') })
  expect(existsSync(path.join(place.vts, 'Nimbus_Cloud.dat'))).toBe(false)
  place.services.faults.clear()
  const { sent } = place.services.files
  const before = sent.length
  expect(await download('212', bought)).toEqual({ success: true })
  expect(sent.slice(before)).toEqual([{ fileName: 'Nimbus_Cloud.dat', from: expect.any(Number) }])
  expect(sent.at(-1)?.from).toBeGreaterThan(1_000_000)
})

test('a full disk is called so, and not a bad connection', async () => {
  const bought = await buy('212')
  disk.free = 1000
  expect(await download('212', bought)).toMatchObject({
    success: false,
    error: expect.stringContaining('磁盘空间不足'),
  })
  disk.free = 2 ** 40
  expect(await download('212', bought)).toEqual({ success: true })
})

test('a model that is there is replaced only by itself, and keeps the name that the user knows', async () => {
  const bought = await buy('212')
  await download('212', bought)
  const [original, renamed] = ['Nimbus_Cloud.dat', 'My sheep.dat'].map(name => path.join(place.vts, name))
  const whole = readFileSync(String(original))
  writeFileSync(String(renamed), whole.subarray(0, whole.length - 5))
  writeFileSync(String(original), 'something of the user')
  expect(await download('212', bought)).toEqual({ success: true })
  expect(readFileSync(String(original), 'utf8')).toBe('something of the user')
  expect(readFileSync(String(renamed)).equals(whole)).toBe(true)

  rmSync(String(renamed))
  await download('212', bought)
  expect(readProduct(path.join(place.vts, 'Nimbus_Cloud (2).dat')).product_name).toBe('云朵绵羊')
})

test('a model file that cannot be read, even one of the same name, keeps no bought model from being installed', async () => {
  // Opening this file works, but reading it fails, as on a bad sector
  const unreadable = '/proc/self/mem'
  for (const name of ['A held file.dat', 'Nimbus_Cloud.dat']) symlinkSync(unreadable, path.join(place.vts, name))
  expect(await download('212', await buy('212'))).toEqual({ success: true })
  expect(isIntact(path.join(place.vts, 'Nimbus_Cloud (2).dat'))).toBe(true)
})

test('a bought model that was damaged is repaired from the maker’s copy', async () => {
  await download('212', await buy('212'))
  const file = path.join(place.vts, 'Nimbus_Cloud.dat')
  const whole = readFileSync(file)
  writeFileSync(file, whole.subarray(0, whole.length / 2))
  const repair = () => place.run('repair-model', { vts: place.vts, dat: file })
  place.services.faults.add('files', { kind: 'cut', percent: 90 }, Number.POSITIVE_INFINITY)
  expect(await repair()).toMatchObject({ success: false, error: expect.stringMatching(/^下载中断/) })
  place.services.faults.clear()
  expect(await repair()).toMatchObject({ success: true })
  expect(place.services.files.sent.at(-1)?.from).toBeGreaterThan(1_000_000)
  expect(readFileSync(file).equals(whole)).toBe(true)
})

test('a name from outside never leads out of the folder', async () => {
  const bought = await buy('212')
  const offered = { url: `${place.services.origin}/files/x`, size: 5, sha256: '0'.repeat(64) }
  for (const file_name of ['../Nimbus.dat', 'C:\\Nimbus.dat', 'Nimbus.exe', '.dat', '']) {
    place.services.faults.add('shop/download', { kind: 'lie', members: { file: { ...offered, file_name } } })
    expect(await download('212', bought)).toMatchObject({ success: false })
  }
  expect(filesBesideVts()).toEqual(['user_info.json'])
})

test('a model on a cloud disk comes as a link', async () => {
  const answer = await download('207', await buy('207'))
  const link = { download_type: 'external_link', provider: 'baidu_pan', extract_code: 'm0re' }
  expect(answer).toMatchObject({ success: true, ...link, download_info: link })
})

test.each([
  ['nothing bought', '190', 'NOT_PURCHASED'],
  ['no such product', '1', 'PRODUCT_UNKNOWN'],
])('the shop refuses the download of a model: %s', async (_case, product, code) => {
  expect(await download(product, '99999')).toMatchObject({ success: false, code })
})

test('a unique model is sold only once', async () => {
  expect(await tryOrder('218', 'other')).toMatchObject({ success: false, error: '该商品已售出' })
})

test('failed shop commands answer with the members that the page reads', async () => {
  place.services.faults.add('shop/purchases', { kind: 'broken', status: 500 })
  expect(await place.run('shop-purchases')).toMatchObject({ success: false, purchases: [] })
  place.services.faults.add('shop/payment', { kind: 'broken', status: 500 })
  expect(await place.run('shop-check-payment', { session_token: 'x' })).toMatchObject({
    success: false,
    status: 'error',
  })
  place.services.faults.add('shop/products', { kind: 'lie', members: { products: [{ product_id: 1 }, { name: 'x' }] } })
  expect(await place.run('shop-list')).toEqual({ success: true, products: [{ product_id: 1 }] })
  place.services.faults.add('shop/products', { kind: 'lie', members: { products: undefined } })
  expect(await place.run('shop-list')).toMatchObject({ success: false })
})

test('without VTube Studio nothing is downloaded, and its folder is not created again', async () => {
  const bought = await buy('212')
  const moved = `${place.vts} 2`
  renameSync(place.vts, moved)
  const letter = { order_id: '4021883622', character: '琥珀狐', streamer_name: '星野小满' }
  expect(await place.run('apply-douyin-auth', { vts: place.vts, ...letter })).toMatchObject({ success: true })
  await place.run('shop-purchases', { vts: place.vts })
  const picture = { domain: 'items', source_paths: [path.join(moved, 'VTube Studio.exe')] }
  expect(await place.run('cp-import-assets', { vts: place.vts, opts_json: picture })).toMatchObject({ success: false })
  expect(await download('212', bought)).toMatchObject({ code: 'VTS_FOLDER_UNKNOWN' })
  expect(existsSync(place.vts)).toBe(false)
  rmSync(moved, { recursive: true })
})

test('a download does not create the folder of VTube Studio again when the user has moved it', async () => {
  const bought = await buy('212')
  place.services.faults.add('files', { kind: 'cut', percent: 50 }, 2)
  const downloading = download('212', bought)
  await vi.waitUntil(() => place.progress.length > 0, 15_000)
  const moved = `${place.vts} 2`
  renameSync(place.vts, moved)
  expect(await downloading).toMatchObject({ code: 'VTS_FOLDER_UNKNOWN' })
  expect(existsSync(place.vts)).toBe(false)
  rmSync(moved, { recursive: true })
})

test('a damaged list of the user’s models is kept beside', async () => {
  const file = path.join(place.vts, 'user_info.json')
  writeFileSync(file, '{"user_info": {')
  await download('212', await buy('212'))
  expect(readFileSync(`${file}.corrupt.bak`, 'utf8')).toBe('{"user_info": {')
  copyFileSync(`${file}.corrupt.bak`, file)
  expect(await place.run('get-user-info', { vts: place.vts })).toMatchObject({ success: false })
})

function filesBesideVts(): string[] {
  return readdirSync(place.vts).filter(name => !name.startsWith('VTube Studio'))
}

interface Payment {
  readonly order_id: string
  readonly session_token: string
}

async function buy(product: string): Promise<string> {
  const { order_id } = await order(product, 'other')
  place.services.shop.pay(order_id)
  return order_id
}

async function order(product: string, platform: string): Promise<Payment> {
  const answer = await tryOrder(product, platform)
  expect(answer).toMatchObject({ success: true })
  return answer.payment_info as Payment
}

async function tryOrder(product: string, platform: string) {
  const { captcha_id } = await place.run('shop-send-code', { user_email: buyer, locale: 'zh-CN' })
  const code = place.services.codes.codeFor(buyer)
  await place.run('shop-verify-code', { captcha_id: String(captcha_id), code })
  return place.run('shop-init-payment', {
    vts: place.vts,
    product_id: product,
    payment_method: 'alipay',
    platform,
    user_email: buyer,
    streamer_name: '星野小满',
    streamer_id: '88421706',
    party_name: '',
  })
}

function check({ session_token }: Payment) {
  return place.run('shop-check-payment', { vts: place.vts, session_token })
}

function download(product: string, order_id: string) {
  const names = { character: '云朵绵羊', product_name: '云朵绵羊' }
  return place.run('shop-download', { vts: place.vts, product_id: product, order_id, ...names })
}
