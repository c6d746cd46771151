/*
 * Takes the order form through its steps without drawing it: streamer details, mail code, folder,
 * earlier purchases and payment. The fake bridge supplies the shop's answers, and a small owner
 * object stands for the window around the form. Both write to one journal, so a test can compare
 * the exact order of shop requests, focus changes, messages and payments. Variables such as
 * isOpen, bought and hasFolder are read when the form asks for them, which lets a test change the
 * situation in the middle of an order.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ShopProduct } from '../../../../shared/shop.ts'
import { useTexts } from '../../i18n/use-texts.ts'
import { configService } from '../../services/config-service.ts'
import { accountPage } from '../account/account-page.ts'
import { type PurchaseDraft, PurchaseForm, type PurchaseFormOwner } from './purchase-form.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
vi.mock('../../utils/toast.ts')

await useTexts('zh-CN')

const mail = 'xiaoman@stream.example'
const sent = { success: true, captcha_id: 'C1' }
const ordered = { success: true, payment_info: { payment_method: 'alipay', session_token: 'S' } }
const answers = { shopSendEmailCode: sent, shopVerifyEmailCode: { success: true }, shopInitPayment: ordered }

let form: PurchaseForm
let isOpen: boolean
let bought: Awaited<ReturnType<PurchaseFormOwner['isBought']>>
let hasFolder: boolean

// The form is opened last, so it starts from an empty profile and empty user info. Otherwise the
// details of an earlier test's order would already be filled in, as the last test shows.
beforeEach(() => {
  bridge.reset(answers)
  accountPage.profile = null
  configService.setUserInfo({ streamer_name: '', streamer_id: '', party_name: '', mail: '' })
  openForm()
})

/**
 * Replaces the form and resets what its owner answers. A test that changes the account's profile
 * has to call this again to get a form that starts with it.
 */
function openForm(product: Partial<ShopProduct> = {}): void {
  isOpen = true
  bought = { success: true, isBought: false }
  hasFolder = true
  form = new PurchaseForm(
    { product_id: 7, ...product },
    {
      isOpen: () => isOpen,
      redraw: () => {},
      focus: field => bridge.journal.push(`focus ${field}`),
      refuse: (field, message) => bridge.journal.push(`focus ${field}`, `warning ${message}`),
      hasFolder: async () => hasFolder,
      isBought: async () => bought,
      close: () => bridge.journal.push('close'),
      pay: (payment, withLetter) => bridge.journal.push(`pay ${payment.session_token} ${withLetter}`),
    },
  )
}

/**
 * Types the given texts, presses the button once and returns only what that press caused, since
 * the journal is emptied after typing. bridge.calls isn't emptied here, so it still holds the
 * requests of earlier presses.
 */
async function confirm(typed: Partial<PurchaseDraft> = {}): Promise<readonly string[]> {
  for (const [member, text] of Object.entries(typed)) form.edit(member as keyof PurchaseDraft, text)
  bridge.journal = []
  await form.confirmPurchase()
  return bridge.journal
}

test('one button of the order form leads from the mail address to the payment', async () => {
  expect(await confirm()).toEqual(['focus input-email', 'warning 请填写邮箱地址'])
  expect(await confirm({ email: 'xiaoman@stream' })).toEqual(['focus input-email', 'warning 请输入正确的邮箱地址'])
  // Spaces around the address and the code are dropped: the calls below contain both without them.
  // Sending the code ends this press, because the user must first read the mail.
  expect(await confirm({ email: ` ${mail} ` })).toEqual(['shopSendEmailCode', 'focus input-email-code'])
  expect(await confirm()).toEqual(['focus input-email-code', 'warning 请输入邮箱验证码'])
  expect(await confirm({ emailCode: ' 482913 ' })).toEqual(['shopVerifyEmailCode', 'shopInitPayment', 'pay S false'])
  expect(bridge.calls).toEqual([
    ['shopSendEmailCode', mail, 'zh-CN'],
    ['shopVerifyEmailCode', 'C1', '482913'],
    [
      'shopInitPayment',
      expect.objectContaining({ productId: 7, platform: 'other', userEmail: mail, streamerName: '' }),
    ],
  ])
})

test('after an expired code or a refused order, the same button starts again', async () => {
  const refused = (error: string) => ({ success: false, error })
  // An array holds the answers to successive requests. The first mail fails, the second brings C1
  // and the third C2; the first code has expired, the next one is accepted.
  bridge.answers = {
    shopSendEmailCode: [refused('服务器暂时出错'), sent, { success: true, captcha_id: 'C2' }],
    shopVerifyEmailCode: [refused('验证码已过期，请重新发送'), { success: true }],
    shopInitPayment: [refused('您已购买过该商品'), new Error('gone'), ordered],
  }
  expect(await confirm({ email: mail })).toContain('error 服务器暂时出错')
  expect(form.emailStatus).toEqual({ text: '服务器暂时出错', kind: 'error' })
  await confirm()
  expect(await confirm({ emailCode: 'OLD' })).toEqual([
    'shopVerifyEmailCode',
    'warning 验证码已过期，请重新发送',
    'focus input-email-code',
  ])
  // A new mail makes the old code useless, so the form empties that field.
  await form.sendPurchaseEmailCode()
  expect(form.draft.emailCode).toBe('')
  expect(await confirm({ emailCode: 'NEW' })).toContain('error 您已购买过该商品')
  expect(form.emailStatus).toEqual({ text: '邮箱已验证。', kind: 'ok' })
  // A refused order doesn't undo the proof of the address. The later presses therefore go straight
  // to shopInitPayment, and a request that throws is reported like a refusal.
  expect(await form.verifyPurchaseEmailCode()).toBe(true)
  expect(await confirm()).toEqual(['shopInitPayment', 'error 创建订单失败: gone'])
  expect(await confirm()).toEqual(['shopInitPayment', 'pay S false'])
})

test('what an earlier order has paid for meanwhile is not ordered again', async () => {
  await confirm({ email: mail })
  // Changed only after the mail was sent: the form must ask about earlier purchases right before
  // ordering, not just when it opens. The journal has no shopInitPayment.
  bought = { success: true, isBought: true }
  expect(await confirm({ emailCode: '482913' })).toEqual([
    'shopVerifyEmailCode',
    'close',
    expect.stringMatching(/^warning 该商品已购买/),
  ])
})

test('nothing is ordered while the shop can’t say whether the model was bought', async () => {
  await confirm({ email: mail })
  // A failed answer must not count as "not bought", or the buyer could pay twice. The address
  // stays proved, so the next press needs only the order.
  bought = { success: false, error: '服务器暂时出错' }
  expect(await confirm({ emailCode: '482913' })).toEqual([
    'shopVerifyEmailCode',
    expect.stringMatching(/^error 没有创建订单：.*服务器暂时出错$/),
  ])
  bought = { success: true, isBought: false }
  expect(await confirm()).toEqual(['shopInitPayment', 'pay S false'])
})

test('a mail code proves only the address that it was sent to', async () => {
  form.edit('email', 'first')
  expect(form.emailStatus.text).toBe('请先验证邮箱，确保能收到订单邮件。')
  await confirm({ email: mail })
  // Changing the address after the mail was sent makes that code worthless. Verifying fails, and
  // the button sends a new mail instead of asking for the code.
  form.edit('email', `other-${mail}`)
  expect(form.emailStatus.text).toBe('邮箱已修改，请重新发送并验证验证码。')
  expect(await form.verifyPurchaseEmailCode()).toBe(false)
  expect(await confirm()).toEqual(['shopSendEmailCode', 'focus input-email-code'])

  // Two mails overlap here. The first request is still waiting when the address changes back and a
  // second one returns C2. The late answer with C1 must be ignored, so its call gives false and
  // the code is checked against C2.
  const answer = Promise.withResolvers()
  bridge.answers.shopSendEmailCode = answer.promise
  const sending = form.sendPurchaseEmailCode()
  await vi.waitFor(() => expect(form.isSendingCode).toBe(true))
  form.edit('email', mail)
  bridge.answers.shopSendEmailCode = { success: true, captcha_id: 'C2' }
  expect(await form.sendPurchaseEmailCode()).toBe(true)
  answer.resolve(sent)
  expect(await sending).toBe(false)
  expect(await confirm({ emailCode: '1' })).toContain('pay S false')
  // The last call is the order, so the check of the code is the one before it.
  expect(bridge.calls.at(-2)).toEqual(['shopVerifyEmailCode', 'C2', '1'])
})

test('an order needs no code for the address of the account, unless the shop wants one', async () => {
  // The new form takes its address from this profile, which is why the first press orders without
  // any typing. Any other address needs a code again.
  accountPage.profile = { user: { mail } }
  openForm()
  expect(await confirm()).toEqual(['shopInitPayment', 'pay S false'])
  expect(await confirm({ email: `other-${mail}` })).toEqual(['shopSendEmailCode', 'focus input-email-code'])

  // The shop can still demand a proof. The form then refreshes the account and sends the mail
  // within the same press, so the user only has to enter the code.
  const refused = { success: false, code: 'MAIL_NOT_PROVED', error: '请先验证邮箱' }
  bridge.answers.shopInitPayment = [refused, ordered]
  vi.spyOn(accountPage, 'refresh').mockImplementation(async () => void bridge.journal.push('refresh account'))
  expect(await confirm({ email: mail })).toEqual([
    'shopInitPayment',
    'refresh account',
    'shopSendEmailCode',
    'focus input-email-code',
  ])
  expect(await confirm({ emailCode: '482913' })).toEqual(['shopVerifyEmailCode', 'shopInitPayment', 'pay S false'])
})

test('a user who has bought the model on another computer is asked to sign in with that address', async () => {
  const refused = { success: false, code: 'ALREADY_PURCHASED', error: '请刷新商城后重新下载' }
  bridge.answers = { ...answers, shopInitPayment: refused }
  const open = vi.spyOn(accountPage, 'open').mockResolvedValue()
  // Signed out, or signed in with another address, the buyer can't reach the earlier purchase. In
  // both cases the form closes and the account page asks for a sign-in, naming the address that
  // was used for the order.
  for (const signedIn of [null, { user: { mail: `other-${mail}` } }]) {
    accountPage.profile = signedIn
    openForm()
    await confirm({ email: mail })
    expect(await confirm({ emailCode: '482913' })).toEqual(['shopVerifyEmailCode', 'shopInitPayment', 'close'])
    expect(open).toHaveBeenLastCalledWith({ message: expect.stringContaining(mail), reasonType: 'login' })
  }
  // The account's own purchases are found without another sign-in
  accountPage.profile = { user: { mail } }
  openForm()
  expect(await confirm()).toEqual(['shopInitPayment', 'error 请刷新商城后重新下载'])
})

test('nothing is ordered without a folder for the model', async () => {
  await confirm({ email: mail })
  // The folder is asked for after the code was accepted and before the order, so nobody pays for a
  // model that can't be stored. The form stays open, and the next press doesn't check the code
  // again.
  hasFolder = false
  expect(await confirm({ emailCode: '482913' })).toEqual(['shopVerifyEmailCode'])
  hasFolder = true
  expect(await confirm()).toEqual(['shopInitPayment', 'pay S false'])
})

test('no payment is shown if the form was closed while the order was made', async () => {
  const answer = Promise.withResolvers()
  bridge.answers.shopInitPayment = answer.promise
  await confirm({ email: mail })
  const ordering = confirm({ emailCode: '482913' })
  // The form may close only once the order request is under way; closing earlier would test a
  // different step. The answer then arrives for a closed form, and no payment follows.
  await vi.waitFor(() => expect(bridge.journal).toContain('shopInitPayment'))
  isOpen = false
  answer.resolve(ordered)
  expect(await ordering).toEqual(['shopVerifyEmailCode', 'shopInitPayment'])
})

test('two impatient clicks make one order', async () => {
  await confirm({ email: mail })
  form.edit('emailCode', '482913')
  bridge.journal = []
  // Acts like a button beside the code field that verifies and then orders. Together with two
  // presses of the main button, three paths run at once, and they must share one verification and
  // one order.
  const besideTheCode = async () => {
    if (await form.verifyPurchaseEmailCode()) await form.confirmPurchase()
  }
  await Promise.all([besideTheCode(), form.confirmPurchase(), form.confirmPurchase()])
  expect(bridge.journal).toEqual(['shopVerifyEmailCode', 'shopInitPayment', 'pay S false'])
})

// The last two columns are the warnings without a name, and with a name but no ID. 抖音 needs both,
// so its text stays the same. The others need only the name, so the missing mail address is next.
// For "other", it is the unified price mode that makes the name necessary.
test.each<[PurchaseDraft['platform'], Partial<ShopProduct>, string, string]>([
  ['抖音', {}, '请填写主播名称和主播抖音ID', '请填写主播名称和主播抖音ID'],
  ['TT语音', {}, '请填写主播名称', '请填写邮箱地址'],
  ['other', { authorization_price_mode: 'unified' }, '请填写主播名称', '请填写邮箱地址'],
])(
  'an order with a letter for %s asks for the streamer’s details',
  async (platform, product, withoutName, withoutId) => {
    openForm(product)
    expect(await confirm({ platform })).toEqual(['focus input-streamer-name', `warning ${withoutName}`])
    expect(await confirm({ streamerName: '星野小满' })).toContain(`warning ${withoutId}`)
  },
)

// Here the address is proved through the form's own methods, before the button is first pressed.
// That must not skip the streamer's details, nor may their warning change the mail status.
test('an order with a proved address still asks for the streamer’s name', async () => {
  form.edit('platform', 'TT语音')
  form.edit('email', mail)
  await form.sendPurchaseEmailCode()
  form.edit('emailCode', '482913')
  await form.verifyPurchaseEmailCode()
  expect(await confirm()).toContain('warning 请填写主播名称')
  expect(form.emailStatus.text).toBe('邮箱已验证。')
})

test('an unknown streamer ID or a closed form stops the order', async () => {
  const blocking = { success: true, valid: false, blocking: true, message: '查无此人' }
  // The first ID is refused and the second accepted. The check comes before the mail, so a wrong
  // ID costs no code.
  bridge.answers = { ...answers, verifyDouyinStreamerId: [blocking, { success: true, valid: true, blocking: false }] }
  const details = { platform: '抖音', streamerName: ' 星野小满 ', streamerId: '1', email: mail } as const
  expect(await confirm(details)).toEqual([
    'verifyDouyinStreamerId',
    'focus input-streamer-id',
    'warning 主播ID 校验未通过：查无此人',
  ])
  const left = confirm({ streamerId: '88421706' })
  // The form closes while the ID check is still running. Its good answer must not lead to a mail,
  // so the journal ends with the check.
  isOpen = false
  expect(await left).toEqual(['verifyDouyinStreamerId'])
  isOpen = true
  await confirm()
  expect(await confirm({ emailCode: '1' })).toContain('pay S true')
  expect(bridge.calls.at(-1)?.[1]).toMatchObject({ streamerName: '星野小满', streamerId: '88421706', platform: '抖音' })

  // Without a letter the order leaves out the streamer's details, although they were typed. They
  // aren't lost: the form opened next starts with the same name, ID and address.
  await confirm({ platform: 'other' })
  expect(bridge.calls.at(-1)?.[1]).toMatchObject({ streamerName: '', streamerId: '', platform: 'other' })
  openForm()
  expect(form.draft).toMatchObject({ streamerName: '星野小满', streamerId: '88421706', email: mail })
})
