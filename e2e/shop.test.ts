/*
 * Plays one buyer's story in a single window of the cn edition, against simulated shop services
 * and a simulated VTS. The tests build on each other and must run in order: the account made early
 * on is used for later orders, purchases and refunds refer to earlier ones, and the last test
 * closes the launcher to search its files. Failures are injected through services.faults and the
 * shop's switches just before the step they should hit. Nearly every step waits through sees for a
 * text on the page, which keeps input and page in step.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { renderSVG } from 'uqr'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import {
  forgetMessages,
  type Launcher,
  mayRestartVts,
  startLauncher,
  startSimulatedVts,
  userOf,
  withoutGuide,
} from './launcher.ts'

/** From the first visit to the purchased model in VTube Studio, with real input and all possible failures. */

let userData: string
let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>
const mail = 'xiaoman@stream.example'
/** The first order uses this address instead of the account's. */
const otherMail = 'orders@stream.example'
/**
 * Holds the passwords typed along the way. The last test adds the codes and tokens which the
 * services gave out, and looks for all of them in the launcher's files.
 */
const secrets: string[] = []

const patiently = { timeout: 60_000, interval: 100 }

beforeAll(async () => {
  userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-shop-'))
  services = await startServices()
  // The page is built with the shop's addresses
  vi.stubEnv('LAUNCHER_ADDRESSES', services.environment.LAUNCHER_ADDRESSES)
  vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  launcher = await startLauncher({ edition: 'cn', userData, vtsRoot: vts.folder, env: services.environment })
  user = userOf(launcher)
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
  await launcher.evaluate(`${withoutGuide}; ${mayRestartVts}`)
})

afterAll(async () => {
  await launcher?.close()
  await vts?.stop()
  await services?.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })
})

test('on a new computer, a buyer without an account is asked to sign in, and not to pay again', async () => {
  // Records a purchase for an address that has no account yet. The same purchase of 190 is needed
  // again later, when that model is no longer sold.
  services.shop.addPurchase(190, mail)
  await user.clickOn('[data-page="store"]')
  await openForm(190)
  await fill('#input-email', mail)
  await user.press('Enter')
  await sees('#modal-purchase', '验证码已发送')
  await fill('#input-email-code', newestCode())
  await user.press('Enter')
  await sees('.account-reason', `${mail} 已购买过该商品，无需再次付款。请用此邮箱登录或注册账号`)
  await user.clickOn('#btn-account-close')
})

test('an account is made with the second code, and its forgotten password replaced', async () => {
  // The number of codes already sent depends on earlier tests, so only the difference is checked:
  // one for the registration and one for the resend make two.
  const codesBefore = services.codes.sent.length
  await user.clickOn('#btn-account-entry')
  await sees('.account-modal', '登录或注册')
  await user.clickOn('#btn-account-register')
  await fill('#account-mail', mail)
  await fill('#account-password', secret('first-password'))
  await fill('#account-register-confirm', 'first-password')
  await user.press('Enter')
  await sees('.account-modal', '完成注册')
  // Makes the first code too old before it is typed, so that the registration has to go through a
  // resend.
  services.codes.expire()
  await fill('#account-register-code', newestCode())
  await user.press('Enter')
  await sees('#account-auth-message', '验证码已过期，请重新发送')
  // Clicks twice on purpose: a hurried double click must send one new code, not two.
  await user.clickOn('#btn-account-register-resend', 2)
  await vi.waitUntil(() => services.codes.sent.length === codesBefore + 2, patiently)
  // The wait before ends as soon as the second code exists. Half a second more gives an unwanted
  // third one time to show up before the count is checked again.
  await launcher.evaluate(`new Promise(resolve => setTimeout(resolve, 500))`)
  expect(services.codes.sent).toHaveLength(codesBefore + 2)
  await fill('#account-register-code', newestCode())
  await user.press('Enter')
  await sees('.account-status', mail)
  await sees('#btn-account-entry', 'xiaoman')

  await user.clickOn('#btn-account-logout')
  await sees('.account-modal', '登录或注册')
  await user.clickOn('#btn-account-reset')
  // The clicked button no longer exists
  expect(await launcher.evaluate('document.activeElement.id')).toBe('account-mail')
  await fill('#account-mail', mail)
  await user.press('Enter')
  await sees('.account-modal', '验证验证码')
  await fill('#account-reset-code', newestCode())
  await user.press('Enter')
  await sees('.account-modal', '重置密码')
  await fill('#account-reset-password', secret('second-password'))
  await user.press('Enter')
  await sees('#btn-account-login', '登录')
  // Only the password is filled in, so the form must still know the address from the reset.
  await fill('#account-password', 'second-password')
  await user.press('Enter')
  await sees('.account-status', mail)
  await user.clickOn('#btn-account-close')
})

test('a model at the older price: the first order’s answer is lost, the download breaks, and it arrives', async () => {
  await user.clickOn('[data-page="store"]')
  await openForm(212)
  await user.clickOn('input[value="抖音"]')
  await fill('#input-streamer-name', '星野小满')
  await user.clickOn('#input-streamer-id')
  await sees('#modal-douyin-uid-tutorial', '如何获取抖音主播ID？')
  await user.press('Escape')
  // A wrong ID moves nothing, and leaves the way to the guide
  const nextField = () => launcher.evaluate(`document.querySelector('#input-party-name').getBoundingClientRect().y`)
  // Remembers where the next field stands. The error message must fit into room that is already
  // there, or the fields below would jump while the user is typing.
  const before = await nextField()
  // Types without clicking first, so closing the guide with Escape must have put the focus back
  // into the ID field.
  await user.type('xiaoman')
  await user.press('Enter')
  await sees('.field-error', '主播ID 校验未通过')
  expect(await nextField()).toBe(before)
  await user.clickOn('.order-form .link')
  await user.press('Escape')
  await fill('#input-streamer-id', '88421706')
  await sees('.order-total', '应付金额 ¥176.00')
  await sees('.order-form', '已登录账号的邮箱，无需验证码')
  // The account's own address needs no code. Another one does, which brings the code step into
  // this order.
  await fill('#input-email', otherMail)
  await user.press('Enter')
  await sees('#modal-purchase', '验证码已发送')
  // newestCode looks up the account's address only, so the code for this one is fetched directly.
  await fill('#input-email-code', services.codes.codeFor(otherMail))
  // The order request fails from the launcher's point of view, and the buyer is asked to try
  // again. The second confirmation further down must lead to a payment all the same.
  services.faults.add('shop/order', { kind: 'lost answer' })
  await user.clickOn('#input-email-code + .btn')
  await sees('.toast-error', '请检查网络后重试')
  services.faults.add('shop/payment', { kind: 'broken', status: 502 })
  // Infinity keeps the fault in place for each attempt, so retries cannot get past it: the
  // download keeps breaking off until clear() is called.
  services.faults.add('files', { kind: 'cut', percent: 90 }, Number.POSITIVE_INFINITY)
  await user.clickOn('.btn-confirm')
  await pay('¥176.00')
  await sees('#modal-payment', '正在下载模型文件')
  // Closing is refused with a warning while the download runs. The box stays, which the next line
  // relies on to read the failure.
  await user.clickOn('#modal-payment .shop-modal-close')
  await sees('.toast-warning', '下载进行中，请勿关闭窗口')
  await sees('#modal-payment', '您可以在商城中点击该商品重新下载')

  services.faults.clear()
  await user.clickOn('#modal-payment footer .btn')
  await downloadAgain(212)
  await sees('#modal-payment', '下载完成')
  await user.clickOn('#modal-payment .btn-primary')
  await vi.waitUntil(() => launcher.evaluate(`app.currentPage === 'models'`), patiently)
})

test('a model at a price of its own: the payment brings no credential, the shop knows of the purchase', async () => {
  await user.clickOn('[data-page="store"]')
  await openForm(240)
  await user.clickOn('input[value="TT语音"]')
  await fill('#input-streamer-name', '星野小满')
  await fill('#input-email', mail)
  // Has to be set before the payment, which then succeeds without a download credential. It is
  // switched back before the second download, which gets one because the shop knows of the
  // purchase.
  services.shop.givesCredentials = false
  // Three seconds leave time to try another platform while the order is being created. The click
  // must change nothing: total and payment page still show ¥218.00 and the platform chosen before.
  services.faults.add('shop/order', { kind: 'slow', milliseconds: 3000 })
  await user.press('Enter')
  await sees('.btn-confirm', '正在创建订单')
  await clickAtOnce('input[value="other"]')
  expect(await launcher.evaluate(`document.querySelector('.order-total strong').textContent`)).toBe('¥218.00')
  await pay('¥218.00 TT语音')
  await sees('#modal-payment', '服务器没有返回下载凭证')
  services.shop.givesCredentials = true
  await user.clickOn('#modal-payment footer .btn')
  await downloadAgain(240)
  await sees('#modal-payment', '下载完成')
  await user.clickOn('#modal-payment .btn-primary')
})

test('a model at one price for all: who leaves right after paying gets it all the same', async () => {
  await user.clickOn('[data-page="store"]')
  await openForm(218)
  await user.clickOn('input[value="wechatpay"]')
  await fill('#input-email', mail)
  // The price rises while the form is open
  Object.assign(services.shop.products.find(({ id }) => id === 218)?.prices ?? {}, { product_price: 208 })
  await user.press('Enter')
  // The form was opened at ¥198.00, and the shop now asks ¥208.00. The payment page has to point
  // out the difference before the buyer pays the new sum.
  await sees('#modal-payment', '金额与下单页显示的 ¥198.00 不同')
  await pay('¥208.00')
  await sees('#payment-status', '支付成功！')
  // Leaves as soon as the payment is confirmed. The download must go on without the box and report
  // its end in a toast.
  await user.clickOn('#modal-payment .shop-modal-close')
  await sees('.toast-success', '薇尔薇特 · 月下舞会 已下载')
})

test('what was bought elsewhere is not sold twice', async () => {
  await openForm(236)
  // Added after the form has opened, so the form still offers the model for sale and the check at
  // confirmation has to find the purchase.
  services.shop.addPurchase(236, mail)
  // While the purchases cannot be read, no order may be created, since the buyer might pay twice.
  // Once the fault is gone, the same button finds the purchase and again creates none.
  services.faults.add('shop/purchases', { kind: 'broken', status: 500 }, Number.POSITIVE_INFINITY)
  const orders = services.shop.orders.length
  await user.clickOn('.btn-confirm')
  await sees('.toast-error', '没有创建订单：暂时无法确认您是否已购买该商品')
  services.faults.clear()
  await user.clickOn('.btn-confirm')
  await sees('.toast-warning', '该商品已购买，无需再次付款')
  expect(services.shop.orders).toHaveLength(orders)
  await downloadAgain(236)
  await sees('#modal-payment', '下载完成')
  // The page switches to the models without a click
  await vi.waitUntil(() => launcher.evaluate(`app.currentPage === 'models'`), patiently)
})

test('ordering a model again before the first payment is confirmed costs only one payment', async () => {
  await user.clickOn('[data-page="store"]')
  for (const method of ['alipay', 'wechatpay']) {
    await openForm(231)
    await user.clickOn(`input[value="${method}"]`)
    await user.clickOn('.btn-confirm')
    await sees('#modal-payment', '¥128.00')
    // Only the first round is cancelled. The second leaves its payment page open, and that page
    // has to react when the older order is paid.
    if (method === 'alipay') await press('#btn-cancel-payment')
  }
  // The loop has just created two orders, so the last but one is the cancelled one. Paying it must
  // settle the purchase and spare the buyer the second payment.
  services.shop.pay(String(services.shop.orders.at(-2)?.id))
  await sees('.toast-success', '琥珀狐 · 夏日祭典 已支付成功，无需再次付款')
  await sees('#modal-payment', '购买成功！')
  await user.clickOn('#modal-payment .btn-primary')
})

test('a bought model that is no longer sold can be downloaded again, and a refunded one bought again', async () => {
  services.shop.delisted.add(190)
  await user.clickOn('[data-page="store"]')
  await sees('.product-card:last-of-type', '糯米兔 · 元宵灯会')
  await downloadAgain(190)
  await sees('#modal-payment', '下载完成')
  await user.clickOn('#modal-payment .btn-primary')

  // The launcher itself created no order for 236, so this finds the purchase that was added as
  // bought elsewhere. After its refund, the download is refused and the model can be bought anew.
  services.shop.refund(String(services.shop.orders.find(({ productId }) => productId === 236)?.id))
  await user.clickOn('[data-page="store"]')
  await downloadAgain(236)
  await sees('#modal-payment', '没有找到该商品的购买记录')
  await user.clickOn('#modal-payment footer .btn')
  await openForm(236)
  await user.clickOn('.btn-confirm')
  await pay('¥48.00')
  await sees('#modal-payment', '购买成功！')
  await user.clickOn('#modal-payment .btn-primary')
})

test('the new model goes on stage', async () => {
  await press('.btn-launch[data-path$="Nimbus_Cloud.dat"]')
  // The state cannot be read while the simulated program is not reachable. Such an error becomes
  // null, so the poll goes on until the model's name appears.
  const onStage = async () => (await vts.state().catch(() => null))?.model?.name
  await expect.poll(onStage, patiently).toBe('Nimbus the Cloud')
})

test('no log and no file of the launcher holds a secret', async () => {
  // Closed first, so that whatever the launcher writes on its way out is searched too.
  await launcher.close()
  const known = [...secrets, ...services.codes.sent.flatMap(({ code, token }) => [code ?? [], token ?? []].flat())]
  const tokens = services.shop.orders.flatMap(({ id, token }) => [token, `/pay/${id}`])
  const files = (await readdir(userData, { recursive: true, withFileTypes: true })).filter(entry => entry.isFile())
  for (const { parentPath, name } of files) {
    // Latin-1 turns each byte into one character, so binary files can be searched as well, and
    // plain ASCII secrets keep their form.
    const content = await readFile(path.join(parentPath, name), 'latin1')
    // The file's name is part of both sides, so a failure tells which file holds which text.
    expect([name, [...known, ...tokens].filter(text => content.includes(text))]).toEqual([name, []])
  }
  const log = await launcher.log()
  // Names, addresses and order numbers are looked for in the log alone. Unlike the secrets, they
  // are not checked in the other files.
  const personal = [mail, otherMail, '星野小满', '88421706', ...services.shop.orders.map(({ id }) => id)]
  expect(personal.filter(text => log.includes(text))).toEqual([])
})

async function openForm(productId: number): Promise<void> {
  await press(`.product-card[data-product-id="${productId}"] .btn-launch`)
  await sees('#modal-product-detail footer', '立即购买')
  await user.clickOn('#modal-product-detail .btn-primary')
  await sees('#modal-purchase', '直播平台')
}

async function downloadAgain(productId: number): Promise<void> {
  await press(`.product-card[data-product-id="${productId}"] [data-download]`)
}

/** Removes earlier messages before the click, since the next one may have the same text. */
async function press(selector: string): Promise<void> {
  await launcher.evaluate(forgetMessages)
  await user.clickOn(selector)
}

/** Opens the payment page from the QR code in the window, as a phone would. */
async function pay(sum: string): Promise<void> {
  // Waits for the sum before looking for the order, since the payment page must be showing for the
  // newest open order to be the right one.
  await sees('#modal-payment', sum)
  const order = services.shop.orders.findLast(({ state }) => state === 'open')
  const page = `${services.origin}/pay/${order?.id}`
  // A width above zero means that the picture has really loaded, not merely that its element
  // exists.
  const isDrawn = `(document.querySelector('.payment-code')?.naturalWidth > 0)`
  await vi.waitUntil(() => launcher.evaluate(isDrawn), patiently)
  const code = decodeURIComponent(String(await launcher.evaluate(`document.querySelector('.payment-code').src`)))
  // For alipay the launcher draws the code itself from the payment address, while for other
  // methods it shows the shop's picture. Only the end is compared, because a drawn code comes in a
  // data address with a prefix, percent-encoded until decoded above.
  const expected = order?.method === 'alipay' ? renderSVG(page, { border: 0 }) : `${page}/code.svg`
  expect(code.endsWith(expected)).toBe(true)
  services.shop.pay(String(order?.id))
}

/** Clicks even where another element covers the target. */
async function clickAtOnce(selector: string): Promise<void> {
  // Aims 5 pixels inside the upper left corner, as a click on the very edge could miss the
  // element.
  const place = `(({ x, y }) => ({ x: x + 5, y: y + 5 }))(document.querySelector('${selector}').getBoundingClientRect())`
  const { x, y } = (await launcher.evaluate(place)) as { x: number; y: number }
  await user.click(x, y)
}

async function fill(selector: string, text: string): Promise<void> {
  // Every text contains the empty one, so this only waits until the field exists. Selecting its
  // content afterwards makes the typed text replace what was there.
  await sees(selector, '')
  await user.clickOn(selector)
  await launcher.evaluate(`document.querySelector('${selector}').select()`)
  await user.type(text)
}

async function sees(selector: string, text: string): Promise<void> {
  // Runs of white space become one space, so expected texts need not follow the markup's line
  // breaks. One matching element is enough, and JSON.stringify lets selectors contain quotes.
  const texts = `[...document.querySelectorAll(${JSON.stringify(selector)})].map(element => element.textContent.replace(/\\s+/g, ' '))`
  await expect.poll(() => launcher.evaluate(texts), patiently).toContainEqual(expect.stringContaining(text))
}

function newestCode(): string {
  return services.codes.codeFor(mail)
}

/**
 * Returns its argument, so a password is noted in the same step that types it. Call it before the
 * text is first used, or the final search would not know it.
 */
function secret(text: string): string {
  secrets.push(text)
  return text
}
