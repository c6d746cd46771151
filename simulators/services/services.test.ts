/*
 * Tests the services from outside, through HTTP requests and the desk page that a person would
 * use. The tests share one folder, which is removed after each of them, so stored state passes
 * between two starts within a test but not from one test to the next.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type SimulatedServices, startServices } from './index.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'services-'))
let services: SimulatedServices

afterEach(async () => {
  await services.stop()
  rmSync(folder, { recursive: true, force: true })
})

test('a person does at the desk what the user of the launcher waits for, and it is there after a restart', async () => {
  services = await startServices({ folder })
  const mail = 'xiaoman@stream.example'
  const { captcha_id } = await post('shop/send-code', { user_email: mail })
  // The desk shows the code in bold after the mail's subject, so the test reads it there as a
  // person would.
  const code = /xiaoman@stream\.example: 订单邮箱验证码 <b>(\w{6})</.exec(await desk())?.[1]
  await post('shop/confirm-code', { captcha_id, code })
  const order = { product_id: 212, platform: 'other', payment_method: 'wechatpay', user_email: mail }
  const { order_id, session_token, qrcode_url } = (await post('shop/order', order)).payment_info
  // The shop gives the address of the QR code as a path without a host.
  expect(await (await fetch(services.origin + qrcode_url)).text()).toContain('<svg')
  await press(`/desk/pay/${order_id}`)
  await post('letters/apply', { order_id, character: '<云朵>', platform: '抖音' })
  await press(`/desk/refuse/${order_id}`)
  await services.stop()

  services = await startServices({ folder })
  // The token from before the restart still finds the order, so both order and payment were
  // stored.
  expect(await post('shop/payment', { session_token })).toMatchObject({ status: 'paid' })
  expect(await post('letters/records', { order_id })).toMatchObject({ records: [{ is_auth: -1 }] })
  // Buttons appear for open payments and letters under review, so none may be left once both are
  // settled.
  expect(await desk()).not.toContain('<button>')
})

test('the stored data of the services contains no password', async () => {
  services = await startServices({ folder })
  services.accounts.add({ mail: 'a@b.example', password: 'very secret' })
  const { session } = await post('account/sign-in', { mail: 'a@b.example', password: 'very secret' })
  const stored = readFileSync(path.join(folder, 'services.json'), 'utf8')
  expect([stored.includes('very secret'), stored.includes(session)]).toEqual([false, false])
})

async function post(request: string, content: object) {
  const answer = await fetch(`${services.origin}/${request}`, { method: 'POST', body: JSON.stringify(content) })
  return answer.json()
}

async function desk(): Promise<string> {
  return (await fetch(`${services.origin}/desk`)).text()
}

/** Presses a button of the demo's control page. Fails when there is none. */
async function press(action: string): Promise<void> {
  // Checking the form first makes sure that the desk offers this action at the moment, since the
  // POST alone wouldn't show it.
  expect(await desk()).toContain(`action="${action}"`)
  await fetch(services.origin + action, { method: 'POST' })
}
