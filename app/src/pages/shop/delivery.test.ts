/*
 * Drives Delivery through payments, late payments and downloads under fake timers, while its
 * payment watch, download queue and purchase records run unmocked. A fake bridge supplies the
 * backend's answers, and its journal gathers calls, messages and page changes in order. A
 * substitute window records the stages it is given. Before each test, stored purchases are removed
 * and a new Delivery is built; the test then moves the clock past the pauses that the code waits
 * for. Bridge answers given as an array are used one per call, and the last one repeats.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../../i18n/use-texts.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { modelsPage } from '../models/models-page.ts'
import { Delivery } from './delivery.ts'
import type { DeliveryStage } from './delivery-view.ts'
import { offersOf } from './product-card.ts'
import { syncRemotePurchases } from './purchase-records.ts'

/**
 * Hoisted code runs before the static imports, so the fake bridge is loaded ahead of the services
 * that talk to it.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

await useTexts('zh-CN')

/** Delivery windows opened by a test, each with the stages that it has shown. */
const windows = vi.hoisted(() => [] as FakeWindow[])
interface FakeWindow {
  readonly stages: DeliveryStage[]
  isOpen: boolean
  close(): void
}

vi.mock('./delivery-window.ts', () => ({
  DeliveryWindow: class {
    readonly stages: DeliveryStage[]
    readonly #delivery: { readonly stage: DeliveryStage; readonly goTo: (page: string) => void }
    /**
     * Settles when the window closes. showPaymentModal() awaits it through open(), then stops the
     * payment watch and, if nothing was paid, starts the search for a late payment.
     */
    readonly #closed = Promise.withResolvers<void>()
    isOpen = true
    constructor(delivery: { readonly stage: DeliveryStage; readonly goTo: (page: string) => void }) {
      this.#delivery = delivery
      this.stages = [delivery.stage]
      windows.push(this)
    }
    get isDownloading() {
      return this.stages.at(-1)?.kind === 'download'
    }
    open() {
      return this.#closed.promise
    }
    show(stage: DeliveryStage) {
      this.stages.push(stage)
    }
    /**
     * Closes in any stage, whereas the modal of the real window stays open and warns during a
     * download.
     */
    close() {
      this.isOpen = false
      this.#closed.resolve()
    }
    leaveFor(page: string) {
      this.close()
      this.#delivery.goTo(page)
    }
  },
}))
vi.mock('../../utils/toast.ts')

const product = { product_id: 212, product_name: '云朵绵羊' }
const payment = { payment_method: 'alipay', pay_url: 'https://pay.example/1', session_token: 'S' }
const pending = { success: true, status: 'pending' }
const paid = { success: true, status: 'paid', result: { order_id: 'A1' } }

let delivery: Delivery
const findPurchases = vi.fn(async () => {})
const newDelivery = () => new Delivery({ syncRemotePurchases: findPurchases, renderProducts: () => {} })
const rememberPurchase = (id: number) => async () => configService.savePurchasedProduct(id, { order_id: 'A1' })
/**
 * Keeps the messages that begin with the product's name, because the journal puts a space between
 * the kind of message and its text.
 */
const told = () => bridge.journal.filter(line => line.includes(' 云朵绵羊'))

beforeEach(() => {
  vi.useFakeTimers()
  // Emptied in place, since the mocked window class keeps pushing to this same array.
  windows.length = 0
  findPurchases.mockReset()
  // The config service is shared by all tests here. A record left over for product 212 would end
  // the next payment at its first unpaid check.
  for (const id of Object.keys(configService.getPurchasedProducts())) configService.removePurchasedProduct(id)
  bridge.reset({ shopCheckPayment: paid, shopDownloadModel: { success: true } })
  vi.stubGlobal('app', { switchPage: async (page: string) => bridge.journal.push(`page ${page}`) })
  vi.spyOn(modelsPage, 'refreshModels').mockImplementation(async () => void bridge.journal.push('refresh models'))
  // The spy must exist before the Delivery is built, because ModelDownloads registers its progress
  // handler in its constructor. The progress test takes the handler from this spy.
  vi.spyOn(apiService, 'onProgress')
  delivery = newDelivery()
  bridge.journal = []
  return () => vi.useRealTimers()
})

/**
 * Names a payment stage by its status and any other stage by its kind. The default is evaluated at
 * each call, so it means the window opened last.
 */
const stages = (window = windows.at(-1)) => window?.stages.map(stage => ('status' in stage ? stage.status : stage.kind))
const checks = () => bridge.calls.filter(([name]) => name === 'shopCheckPayment').length

test('a paid model is recorded, downloaded and shown among the models', async () => {
  // Checks come 5 s apart: pending at 5 s, an error answer at 10 s, a rejected call at 15 s and
  // the payment at 20 s. Neither kind of failure may end the watch.
  bridge.answers.shopCheckPayment = [pending, { success: false, status: 'error' }, new Error('offline'), paid]
  void delivery.showPaymentModal(payment, product, false)
  await vi.advanceTimersByTimeAsync(4999)
  expect(checks()).toBe(0)
  await vi.advanceTimersByTimeAsync(15_001)
  expect(stages()).toEqual(['pending', 'success'])
  // The paid notice stays for 1.5 s before the download starts. After delivery, the models page
  // opens by itself 5 s later.
  await vi.advanceTimersByTimeAsync(1500)
  expect(stages()).toEqual(['pending', 'success', 'download', 'delivered'])
  expect(configService.getPurchasedProduct(212)).toMatchObject({ order_id: 'A1', isDouyin: false })
  await vi.advanceTimersByTimeAsync(5000)
  expect(bridge.journal.slice(-3)).toEqual(['shopDownloadModel', 'refresh models', 'page models'])
})

test('a free model comes at once, and nobody is asked to pay', async () => {
  void delivery.showPaymentModal({ ...payment, amount: '0.00' }, product, false)
  expect(windows[0]?.stages).toMatchObject([{ status: 'pending', code: '' }])
  // A free order is checked at once instead of after 5 s, so the 1.5 s of the paid notice are the
  // whole wait.
  await vi.advanceTimersByTimeAsync(1500)
  expect(stages()).toEqual(['pending', 'success', 'download', 'delivered'])
})

test('the shop asks 180 times for a payment, then each minute, so that users who pay late get their model', async () => {
  // This answer arrives 34 s after the start, so the check sent at 5 s is still open at 33 s. No
  // second check may be sent meanwhile.
  bridge.answers.shopCheckPayment = [new Promise(resolve => setTimeout(resolve, 34_000, pending)), pending]
  void delivery.showPaymentModal(payment, product, false)
  await vi.advanceTimersByTimeAsync(33_000)
  expect(checks()).toBe(1)
  // The clock now stands at 933 s. After the slow answer at 34 s, the other 179 checks take about
  // 895 s at 5 s each, so they are done by about 929 s.
  await vi.advanceTimersByTimeAsync(15 * 60_000)
  expect([checks(), stages()]).toEqual([180, ['pending', 'expired']])
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(checks()).toBe(190)
  bridge.answers.shopCheckPayment = paid
  // Covers a pause of up to one minute before the next check, plus the 1.5 s notice.
  await vi.advanceTimersByTimeAsync(70_000)
  expect(stages()).toEqual(['pending', 'expired', 'success', 'download', 'delivered'])
})

test('a payment that is confirmed after the window was closed still adds the model to the shop', async () => {
  const late = Promise.withResolvers()
  // The search after closing reads the purchases at once and again 10 s later. Only the second
  // reading finds the model.
  findPurchases.mockResolvedValueOnce().mockImplementationOnce(rememberPurchase(301))
  bridge.answers.shopCheckPayment = late.promise
  void delivery.showPaymentModal(payment, { ...product, product_id: 301 }, false)
  await vi.advanceTimersByTimeAsync(5000)
  windows[0]?.close()
  late.resolve(paid)
  // A third reading would come 70 s after closing, so waiting 120 s shows that the search ended
  // with its find. The paid answer to the stopped watch adds no stage.
  await vi.advanceTimersByTimeAsync(120_000)
  expect(findPurchases).toHaveBeenCalledTimes(2)
  expect([checks(), stages()]).toEqual([1, ['pending']])
  expect(told()).toEqual([expect.stringMatching(/^success 云朵绵羊 已支付成功/)])
})

test.each([
  ['an earlier order', 'A0', 'A1'],
  ['this very order', 'A1', 'A0'],
])(
  '%s turns out to be paid: nobody is asked for money again, and the model comes with its letter',
  async (_case, first, second) => {
    bridge.answers.shopCheckPayment = pending
    // In both cases it is A0 that comes with a letter, whichever window it is opened in.
    void delivery.showPaymentModal({ ...payment, order_id: first }, product, first === 'A0')
    windows[0]?.close()
    await vi.advanceTimersByTimeAsync(120_000)
    void delivery.showPaymentModal({ ...payment, order_id: second }, product, second === 'A0')
    await vi.advanceTimersByTimeAsync(60_000)
    expect(stages()).toEqual(['pending'])
    findPurchases.mockImplementationOnce(async () => configService.savePurchasedProduct(212, { order_id: 'A0' }))
    // Long enough for the first window's search to reach its last readings, 370 s and 1270 s after
    // closing. The open window finds the purchase first and takes the product off the set of
    // possibly paid ones, so that search ends without a message.
    await vi.advanceTimersByTimeAsync(20 * 60_000)
    expect(stages()).toEqual(['pending', 'success', 'download', 'delivered'])
    // The stored record says nothing of a letter. The flag comes from the order numbers remembered
    // when A0 was opened.
    expect(bridge.calls.at(-1)?.[1]).toMatchObject({ orderId: 'A0', isDouyin: true })
    // The buyer is told only when the paid order differs from the one in the open window: A0
    // against A1 gives a message, A0 against A0 none.
    expect(told()).toEqual(first === 'A0' ? [expect.stringMatching(/^success .*无需再次付款/)] : [])
  },
)

test('an order that was paid before a restart of the launcher ends the payment of the next order', async () => {
  findPurchases.mockResolvedValueOnce().mockImplementationOnce(rememberPurchase(212))
  bridge.answers.shopCheckPayment = pending
  void delivery.showPaymentModal({ ...payment, order_id: 'A2' }, product, false)
  // Leaves room for unpaid checks at 5 s and 10 s and the 1.5 s notice, which ends at 11.5 s.
  await vi.advanceTimersByTimeAsync(12_000)
  expect(stages()).toEqual(['pending', 'success', 'download', 'delivered'])
  expect(told()).toEqual([expect.stringMatching(/^success .*无需再次付款/)])
})

test('an order still has its letter when the launcher was closed before the payment', async () => {
  void delivery.showPaymentModal({ ...payment, order_id: 'A7' }, product, true)
  // A new Delivery has no memory of the payment, so the letter can only be known from the stored
  // order numbers.
  delivery = newDelivery()
  await delivery.redownloadProduct(product, { order_id: 'A7', purchasedAt: '' })
  expect([bridge.calls.at(-1)?.[1], stages()?.at(-1)]).toMatchObject([{ isDouyin: true }, 'delivered'])
})

test('a payment without a credential looks for the purchase at once', async () => {
  findPurchases.mockImplementationOnce(rememberPurchase(302))
  bridge.answers.shopCheckPayment = { success: true, status: 'paid' }
  void delivery.showPaymentModal(payment, { product_id: 302 }, false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(stages()).toEqual(['pending', 'success', 'failed'])
  // The search runs although the window is still open, and it stops at its first reading because
  // that finds the purchase.
  expect(findPurchases).toHaveBeenCalledOnce()
  expect(bridge.journal).not.toContain('shopDownloadModel')
})

test('a download goes on without its window, refuses another one, and says how it ended', async () => {
  const download = Promise.withResolvers()
  bridge.answers.shopDownloadModel = download.promise
  void delivery.showPaymentModal(payment, product, true)
  await vi.advanceTimersByTimeAsync(5000)
  windows[0]?.close()
  // At 0 ms the paid notice is still showing and only the flag for a due download blocks a second
  // one. After 1500 ms the download itself does.
  for (const pause of [0, 1500]) {
    await vi.advanceTimersByTimeAsync(pause)
    expect(delivery.isDownloading).toBe(true)
    bridge.journal = []
    await delivery.redownloadProduct({ product_id: 236 }, { order_id: 'B', purchasedAt: '' })
    expect(bridge.journal).toEqual(['warning 已有模型正在下载，请等待完成后再试'])
  }
  expect(windows).toHaveLength(1)
  download.resolve({ success: false, error: 'DOWNLOAD_BROKEN:连接中断' })
  await vi.advanceTimersByTimeAsync(0)
  expect(bridge.journal.at(-1)).toBe('error 云朵绵羊 下载失败：连接中断。您可以在商城中重新下载')
  // The payment had arrived before the window closed, so no search for a late payment may start.
  expect([delivery.isDownloading, findPurchases.mock.calls]).toEqual([false, []])
})

test('two models that were paid for arrive one after the other', async () => {
  const first = Promise.withResolvers()
  bridge.answers.shopDownloadModel = [first.promise, { success: true }]
  void delivery.showPaymentModal(payment, product, false)
  await vi.advanceTimersByTimeAsync(5000)
  windows[0]?.close()
  void delivery.showPaymentModal(payment, { product_id: 240 }, false)
  // The second payment arrives 5 s into this time and its download is due 1.5 s later, but it
  // waits in the queue behind the first.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(bridge.journal.filter(act => act === 'shopDownloadModel')).toHaveLength(1)
  first.resolve({ success: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(stages()?.at(-1)).toBe('delivered')
})

test('a download that an earlier launcher has left behind is waited for', async () => {
  bridge.answers.shopDownloadModel = [
    { success: false, code: 'DOWNLOAD_RUNNING', error: '正在下载' },
    { success: true },
  ]
  void delivery.redownloadProduct(product, { order_id: 'A1', purchasedAt: '' })
  // The request is repeated 3 s after the answer that another download is running.
  await vi.advanceTimersByTimeAsync(3000)
  expect(stages()?.at(-1)).toBe('delivered')
})

test('a user can download again after a repeated download has failed', async () => {
  bridge.answers.shopDownloadModel = [
    { success: false, error: '' },
    { success: true, download_type: 'external_link' },
  ]
  const record = { order_id: 'A1', product_name: '旧名', isDouyin: true, purchasedAt: '' }
  await delivery.redownloadProduct(product, record)
  // The character name comes from the product as shown now, while the product name is the one
  // stored with the purchase.
  expect(bridge.calls.at(-1)?.[1]).toEqual({
    productId: 212,
    characterName: '云朵绵羊',
    orderId: 'A1',
    productName: '旧名',
    isDouyin: true,
  })
  expect(windows[0]?.stages.at(-1)).toMatchObject({ kind: 'failed', reason: '下载失败' })
  await delivery.redownloadProduct(product, record)
  // The first 'download' is the stage the window opens with, the second is shown when the download
  // begins.
  expect(stages()).toEqual(['download', 'download', 'cloud-disk'])
})

test.each([
  ['抖音', true],
  ['other', false],
])(
  'after a purchase for %s, steps for a letter are shown: %s; after a later download never',
  async (platform, needsLetter) => {
    void delivery.showPaymentModal({ ...payment, order_id: 'A1', platform }, product, true)
    // The check at 5 s plus the 1.5 s notice. Both orders include a letter, so the platform alone
    // decides whether its steps appear.
    await vi.advanceTimersByTimeAsync(6500)
    expect(windows[0]?.stages.at(-1)).toEqual({ kind: 'delivered', needsLetter })
    await delivery.redownloadProduct(product, { order_id: 'A1', purchasedAt: '' })
    expect(windows[1]?.stages.at(-1)).toEqual({ kind: 'delivered', needsLetter: false })
  },
)

test('a refunded model can be bought again, and counts as paid only after the new payment', async () => {
  configService.savePurchasedProduct(212, { order_id: 'A1' })
  bridge.answers.shopDownloadModel = [{ success: false, code: 'NOT_PURCHASED', error: '没有找到' }, { success: true }]
  bridge.answers.shopCheckPayment = [pending, pending, paid]
  const offers = () => offersOf(product)
  expect(offers()).toEqual({ canBuy: false, canDownload: true })
  await delivery.redownloadProduct(product, { order_id: 'A1', purchasedAt: '' })
  // The record stays and can still be downloaded, but it no longer counts as a purchase.
  expect(offers()).toEqual({ canBuy: true, canDownload: true })
  void delivery.showPaymentModal(payment, product, false)
  // Two unpaid checks pass here, and neither may take the marked record for a payment. The third,
  // at 15 s, is paid, and delivery follows at 16.5 s.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(stages()).toEqual(['pending'])
  await vi.advanceTimersByTimeAsync(6500)
  expect(stages()?.at(-1)).toBe('delivered')
  expect(offers()).toEqual({ canBuy: false, canDownload: true })
})

test('the progress bar of a purchase ignores other downloads', async () => {
  const [follow] = vi.mocked(apiService.onProgress).mock.lastCall ?? []
  const tell = (scope: string | undefined, packageId: string | undefined, percent: number) =>
    follow?.({ type: 'progress', scope, packageId, percent, downloaded: percent, total: 100 })
  bridge.answers.shopDownloadModel = new Promise(() => {})
  void delivery.redownloadProduct(product, { order_id: 'A1', purchasedAt: '' })
  // Lets the queue start the download, since progress messages are ignored while none is running.
  await vi.advanceTimersByTimeAsync(0)
  tell('free_model', '212', 30)
  tell('shop_model', '236', 40)
  tell('shop_model', '212', 50)
  // Some backends send progress without `scope` and `packageId`
  tell(undefined, undefined, 60)
  const percents = windows[0]?.stages.map(stage => stage.kind === 'download' && stage.progress.percent)
  // The two zeros are the opening stage and the start of the download. The messages with 30 and 40
  // differ in scope or product and are dropped.
  expect(percents).toEqual([0, 0, 50, 60])
})

test('reading the purchases again keeps what only the payment knew', async () => {
  configService.savePurchasedProduct(212, { order_id: 'A1', isDouyin: true })
  const purchase = { product_id: 212, out_trade_no: 'T1', product_name: '云朵绵羊' }
  // The first answer holds a known purchase and an entry without a product id, so nothing counts
  // as new. The second lists only product 236, yet the record of 212 must survive it.
  bridge.answers.shopGetPurchases = [
    { success: true, purchases: [purchase, { product_name: '?' }] },
    { success: true, purchases: [{ ...purchase, product_id: 236 }] },
    { success: false, purchases: [] },
  ]
  expect(await syncRemotePurchases()).toEqual({ success: true, hasNew: false })
  expect(await syncRemotePurchases()).toEqual({ success: true, hasNew: true })
  expect(await syncRemotePurchases()).toMatchObject({ success: false })
  // The order number is replaced by the shop's, while the letter flag, which the list doesn't
  // contain, is kept.
  expect(configService.getPurchasedProduct(212)).toMatchObject({
    order_id: 'T1',
    character_name: '云朵绵羊',
    remoteSynced: true,
    isDouyin: true,
  })
  expect(configService.getPurchasedProduct(236)).not.toHaveProperty('isDouyin')
})
