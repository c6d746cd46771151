/*
 * Calls the operations of the page's `apiService` against simulated web services and checks the
 * answers, along with the files that some of them write. Requests go through `ask` when they must
 * succeed and through `call` when a refusal is expected or the answer has another shape.
 * Passwords, codes, tokens and payment addresses are collected by `secret` along the way, and the
 * last test searches the launcher's files for them. The tests therefore build on each other: the
 * one before the last stops the services for good, and the last closes the launcher.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { UnknownRecord } from '../shared/records.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { eventually } from './panel.ts'

/** Uses the maker's web services through the page, from the first visit to the letter on the desktop. */

let userData: string
let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
/**
 * Filled by all tests and read by the last one. A new test that receives a confidential value has
 * to pass it through `secret`, or nobody will look for it.
 */
const secrets: unknown[] = []
const mail = 'xiaoman@stream.example'

beforeAll(async () => {
  userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-services-'))
  services = await startServices()
  vts = await startSimulatedVts({ running: false })
  launcher = await startLauncher({
    edition: 'cn',
    userData,
    vtsRoot: vts.folder,
    env: services.environment,
  })
})

// The question marks let the cleanup run even if the setup failed halfway. The folder goes last,
// when nothing writes to it any more.
afterAll(async () => {
  await launcher?.close()
  await vts?.stop()
  await services?.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })
})

test('a user makes an account, confirms it, signs in, and resets the password', async () => {
  const registration = await ask('accountFastLoginInit', { mail })
  const { verified_token } = await ask('accountFastLoginVerify', { ...tokenOf(registration), code: newestCode() })
  const password = secret('first-password')
  await ask('accountRegisterComplete', { verified_token: secret(verified_token), password })
  // There was no sign-in in between: completing the registration already signs the user in.
  expect(await ask('accountMe')).toMatchObject({ profile: { user: { mail } } })

  await ask('accountLogout')
  // Uses `call`, since `ask` would fail the test on the refusal that is expected here.
  expect(await call('accountLogin', { mail, password: 'wrong' })).toMatchObject({
    success: false,
    code: 'SIGN_IN_REFUSED',
  })
  const reset = await ask('accountPasswordResetInit', { mail })
  const { reset_token } = await ask('accountPasswordResetVerify', { ...tokenOf(reset), code: newestCode() })
  const newPassword = secret('second-password')
  await ask('accountPasswordResetComplete', { reset_token: secret(reset_token), password: newPassword })
  // Proves that the reset took effect, as this password was unknown before.
  expect(await ask('accountLogin', { mail, password: newPassword })).toMatchObject({ profile: { user: { mail } } })
  const ticket = { targetUrl: `${services.origin}/ai/`, purpose: 'webview_sso', locale: 'zh-CN' }
  secret((await ask('accountWebviewTicket', ticket)).redirect_url)
})

// The first column serves only the test's title. The price depends on product and platform;
// product 212 on 抖音, for instance, has to come to 176.
test.each([
  ['the older price', 212, '抖音', 176],
  ['a price of its own', 240, 'TT语音', 218],
  ['one price for all', 218, 'other', 198],
])('a model is bought at %s, downloaded, and downloaded again', async (_mode, productId, platform, amount) => {
  const { captcha_id } = await ask('shopSendEmailCode', mail, 'zh-CN')
  await ask('shopVerifyEmailCode', captcha_id, newestCode())
  const { payment_info } = await ask('shopInitPayment', {
    productId,
    paymentMethod: 'alipay',
    platform,
    userEmail: mail,
    streamerName: '星野小满',
    streamerId: '88421706',
    partyName: '',
  })
  const payment = payment_info as Record<string, string>
  expect(payment.amount).toBe(amount)
  secret(payment.pay_url)
  // Asked before and after the payment, so an answer that is always "paid" or always "pending"
  // fails.
  expect(await ask('shopCheckPayment', secret(payment.session_token))).toMatchObject({ status: 'pending' })
  services.shop.pay(String(payment.order_id))
  expect(await ask('shopCheckPayment', payment.session_token)).toMatchObject({ status: 'paid' })

  const { purchases } = await ask('shopGetPurchases')
  // All three runs buy with the same address, so the list grows and the product's own entry must
  // be picked out.
  const purchase = (purchases as UnknownRecord[]).find(bought => bought.product_id === productId)
  const { order_id: orderId, character_name: characterName, product_name: productName } = purchase ?? {}
  const download = { productId, characterName, orderId, productName, isDouyin: true }
  // The second round finds the model already installed and still has to report success.
  for (let time = 0; time < 2; time += 1)
    expect(await ask('shopDownloadModel', download)).toMatchObject({ success: true })
  const catalogue = await launcher.evaluate(`apiService.scanModelCatalog(${JSON.stringify(vts.folder)})`)
  expect(catalogue).toContainEqual(expect.objectContaining({ product_name: productName, source_type: 'encrypted' }))

  const images = await ask('downloadAuthImagesResult', orderId, characterName)
  // An array in `toMatchObject` must have the same length, so this asks for exactly two images,
  // whatever they contain.
  expect(images).toMatchObject({ images: [{}, {}] })
})

test('the progress of a download names its product', async () => {
  const orderId = services.shop.addPurchase(236, mail)
  // The list is kept on `globalThis` so that a later evaluation can read it. The final 0 is the
  // result of this one, in place of whatever `onProgress` returns.
  await launcher.evaluate(`globalThis.told = []; launcher.onProgress(progress => told.push(progress)); 0`)
  // Limits the speed for this download; the 0 further down lifts the limit again for the tests
  // that follow.
  services.files.bytesPerSecond = 16_000_000
  await ask('shopDownloadModel', {
    productId: 236,
    characterName: '墨墨',
    orderId,
    productName: '墨墨',
    isDouyin: false,
  })
  services.files.bytesPerSecond = 0
  // The product goes in as the number 236 and comes back as text in `packageId`.
  expect(await launcher.evaluate('told')).toContainEqual(
    expect.objectContaining({ scope: 'shop_model', packageId: '236', percent: 100 }),
  )
})

test('a user applies for a letter, and saves it on the desktop once it is approved', async () => {
  const order = '4021883622170951823'
  expect(await ask('verifyDouyinStreamerId', '88421706', { platform: '抖音' })).toMatchObject({ valid: true })
  await ask('applyDouyinAuth', order, '琥珀狐', '抖音', '淘宝', '星野小满', '88421706', mail, '')
  // The letter exists but can't be fetched until it is approved below. The next call shows that
  // the refusal has a code of its own.
  expect(await ask('checkAuthDownloadStatus', order, '琥珀狐')).toMatchObject({ can_download: false })
  expect(await call('downloadAuthImagesResult', order, '琥珀狐')).toMatchObject({
    success: false,
    code: 'PENDING_REVIEW',
  })
  services.letters.approve(order)
  expect(await call('getAuthRecordsByOrder', order)).toMatchObject([{ is_auth: 1, characterenum: '琥珀狐' }])
  expect(await ask('getUserInfo', vts.folder)).toMatchObject({ characters: { 琥珀狐: { order_id: order } } })

  const { images } = await ask('downloadAuthImagesResult', order, '琥珀狐')
  // The character's name tries to lead out of the desktop. The checks below want a folder directly
  // on it, with only 琥珀狐 left of the name, and a time without colons, which Windows forbids in
  // file names.
  const { folder, savedCount } = await ask('saveAuthImages', images, '..\\琥珀狐')
  expect(savedCount).toBe(2)
  expect(path.dirname(String(folder))).toBe(path.join(userData, 'home', 'Desktop'))
  expect(path.basename(String(folder))).toMatch(/^抖音授权书_琥珀狐_\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d$/)
  expect(await readdir(String(folder))).toHaveLength(2)

  // Two refusals with different causes: first the data is no image, then real image data comes
  // with a file name that means the parent folder.
  expect(await call('saveAuthImages', [{ filename: 'a.png', data: 'x' }], '琥珀狐')).toMatchObject({ success: false })
  expect(await call('saveAuthImages', [{ ...(images as object[])[0], filename: '..' }], 'x')).toMatchObject({
    success: false,
  })
  // The path leads to a program, and opening that like a folder could start it.
  expect(await call('openFolder', vts.programFile)).toMatchObject({ success: false })
})

test('a user gets a free model', async () => {
  const { campaigns } = await ask('freeModelList')
  expect(campaigns).toHaveLength(3)
  // Nothing is downloaded for this campaign, yet the answer is a success, so `ask` accepts it.
  expect(await ask('freeModelDownload', { campaignId: 31, characterName: '云朵绵羊' })).toMatchObject({ skipped: true })
  const onCloudDisk = await call('freeModelDownload', { campaignId: 32, characterName: '蘑菇精灵' })
  expect(onCloudDisk).toMatchObject({ success: false, code: 'FREE_MODEL_EXTERNAL_DOWNLOAD' })
  const { download_url, extract_code } = onCloudDisk.download_info as UnknownRecord
  secret(download_url)
  secret(extract_code)
})

test('an endless shop page shows its beginning, and more when the user scrolls there', async () => {
  const products = Array.from({ length: 20_000 }, (_, index) => ({ product_id: index + 1, product_name: `${index}` }))
  // Replaces the product list in the service's answer with 20,000 entries of our own.
  services.faults.add('shop/products', { kind: 'lie', members: { products } })
  await launcher.evaluate(`app.switchPage('store')`)
  const cards = `document.querySelectorAll('[data-product-id]')`
  const drawn = Number(await launcher.evaluate(`${cards}.length`))
  // Some cards, but far fewer than the list has. The count is read once, so the cards must be
  // there when `switchPage` is done.
  expect([drawn > 0, drawn < 500]).toEqual([true, true])
  await launcher.evaluate(`[...${cards}].at(-1).scrollIntoView()`)
  await eventually(() => launcher.evaluate(`${cards}.length`)).toBeGreaterThan(drawn)
})

test('every failure of a web service comes back as an answer', async () => {
  // Ends the services for the rest of the file; only a test that needs none of them may follow.
  await services.stop()
  const requests = ['accountMe', 'shopGetProducts', 'shopGetPurchases', 'freeModelList'] as const
  for (const request of requests) {
    expect(await call(request)).toMatchObject({
      success: false,
      code: 'SERVICE_UNREACHABLE',
      error: expect.any(String),
    })
  }
  expect(await call('shopInitPayment')).toMatchObject({ success: false })
  expect(await call('shopCheckPayment', 'x')).toMatchObject({ success: false, status: 'error' })
  // The check of the streamer's id must not hold the user up when its provider can't be reached,
  // hence `blocking: false`.
  expect(await call('verifyDouyinStreamerId', '1')).toMatchObject({ blocking: false, code: 'PROVIDER_ERROR' })
})

test('no log and no file of the launcher holds a secret', async () => {
  // Values that an answer didn't contain are dropped here. An empty text must go too, because
  // every file "includes" it.
  const known = secrets.filter(Boolean).map(String)
  // Guards the search itself: if answers no longer held their tokens, there would be little to
  // look for and the test would pass without meaning.
  expect(known.length).toBeGreaterThan(15)
  // Closed first, so that whatever the launcher writes at its end is searched as well.
  await launcher.close()
  const files = (await readdir(userData, { recursive: true, withFileTypes: true })).filter(entry => entry.isFile())
  for (const { parentPath, name } of files) {
    // Latin-1 turns each byte into one character, so binary files can be searched too. This finds
    // secrets in plain ASCII.
    const content = await readFile(path.join(parentPath, name), 'latin1')
    // The name is part of the comparison so that a failure tells which file holds which secret.
    expect([name, known.filter(text => content.includes(text))]).toEqual([name, []])
  }
})

/** Remembers a value that must not appear in logs or files. */
function secret(value: unknown): unknown {
  // The value is handed back, so a call can be wrapped around it right where it is used.
  secrets.push(value)
  return value
}

function newestCode(): unknown {
  // Asks at the moment of the call, so it must come after the request that sends the code.
  return secret(services.codes.codeFor(mail))
}

function tokenOf({ verify_token }: UnknownRecord): UnknownRecord {
  return { verify_token: secret(verify_token) }
}

async function ask(operation: string, ...given: readonly unknown[]): Promise<UnknownRecord> {
  const answer = await call(operation, ...given)
  expect(answer).toMatchObject({ success: true })
  return answer
}

function call(operation: string, ...given: readonly unknown[]) {
  // The arguments travel as JSON inside the expression, so only plain data can be passed, and an
  // `undefined` among them arrives as null.
  return launcher.evaluate(`apiService.${operation}(...${JSON.stringify(given)})`) as Promise<UnknownRecord>
}
