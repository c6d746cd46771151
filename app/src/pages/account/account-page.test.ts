import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useTexts } from '../../i18n/use-texts.ts'
import { AccountPage } from './account-page.ts'
import type { AuthDraft, AuthStep } from './auth-forms.ts'
import { validateMail } from './sign-in.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../config/features.ts', async original => {
  const { features, ...others } = await original<typeof import('../../config/features.ts')>()
  return { ...others, features: { ...features, isEnabled: () => true, isCN: () => true } }
})
vi.mock('../../utils/toast.ts')
/** The account window, so that tests can close it as the user would. */
const opened = vi.hoisted(() => ({ window: null as { escape(): void; close(): void } | null }))
vi.mock('../../components/modal.ts', () => ({
  Modal: class {
    element = null
    open = async () => Object.assign(opened, { window: this })
    escape() {}
    close() {}
    redraw() {}
  },
}))

const mail = 'xiaoman@stream.example'
const profile = { user: { username: '星野小满', mail } }
const signedIn = { success: true, profile }
const refused = (error: string) => ({ success: false, error })

let page: AccountPage

beforeEach(async () => {
  bridge.reset()
  vi.stubGlobal('document', { getElementById: () => null })
  await useTexts('zh-CN')
  page = new AccountPage()
})
async function take(step: AuthStep, typed: Partial<AuthDraft> = {}): Promise<readonly string[]> {
  for (const [member, text] of Object.entries(typed)) page.signIn.edit(member as keyof AuthDraft, text)
  bridge.journal = []
  await page.signIn.run(step)
  return bridge.journal
}

test('a new user makes an account only when both passwords still agree at the last click', async () => {
  bridge.reset({
    accountFastLoginInit: { success: true, verify_token: 'V' },
    accountFastLoginVerify: { success: true, verified_token: 'OK' },
    accountRegisterComplete: [refused('离线'), signedIn],
  })
  const typed = { mail: ` ${mail} `, password: 'moon', confirm: 'moon' }
  expect(await take('sendRegisterCode', typed)).toEqual(['warning 密码至少需要 6 位'])
  expect(await take('sendRegisterCode', { password: 'moonlight' })).toEqual(['warning 两次输入的密码不一致'])
  expect(await take('sendRegisterCode', { confirm: 'moonlight' })).toContain('success 注册验证码已发送')
  expect(page.signIn.authMode).toBe('register-code')

  expect(await take('verifyRegisterCode')).toEqual(['warning 请输入邮箱验证码'])
  expect(await take('verifyRegisterCode', { code: '482913', password: 'moonlights' })).toEqual([
    'warning 两次输入的密码不一致',
  ])
  expect(await take('verifyRegisterCode', { confirm: 'moonlights' })).toContain('error 离线')
  expect(page).toMatchObject({ profile: null, message: { text: '离线', look: 'is-error' } })
  expect(await take('verifyRegisterCode')).toEqual(
    expect.arrayContaining(['taken back: 离线', 'success 注册成功，已自动登录']),
  )
  expect(bridge.calls.at(-1)).toEqual(['accountRegisterComplete', { verified_token: 'OK', password: 'moonlights' }])
  expect(page.profile).toEqual(profile)
  expect(JSON.stringify(page.signIn)).not.toContain('moonlight')
})

test('registering an address that has an account signs the user in', async () => {
  bridge.reset({
    accountFastLoginInit: { success: true, verify_token: 'V' },
    accountFastLoginVerify: { ...signedIn, token: 'T' },
  })
  await take('sendRegisterCode', { mail, password: 'moonlight', confirm: 'moonlight' })
  expect(await take('verifyRegisterCode', { code: '1' })).toEqual([
    'accountFastLoginVerify',
    'success 邮箱已验证，已直接登录',
  ])
})

test('a double click on the button sends the mail code in once', async () => {
  bridge.reset({ accountEmailLoginInit: { success: true, verify_token: 'V' }, accountEmailLoginVerify: signedIn })
  await take('sendLoginCode', { mail })
  page.signIn.edit('code', '482913')
  bridge.journal = []
  await Promise.all([page.signIn.run('verifyLoginCode'), page.signIn.run('verifyLoginCode')])
  expect(bridge.journal).toEqual(['accountEmailLoginVerify', 'success 登录成功'])
})

test.each([
  ['escape', { authMode: 'code-login-code', registerDraft: { mail } }],
  ['close', { authMode: 'login', registerDraft: { mail: '' } }],
] as const)(
  'leaving the account form by "%s" while a code is being sent keeps the form only after Escape',
  async (way, expected) => {
    bridge.reset({ accountEmailLoginInit: { success: true, verify_token: 'V' } })
    await page.open()
    await take('sendLoginCode', { mail })
    opened.window?.[way]()
    await page.open()
    expect(page.signIn).toMatchObject(expected)
  },
)

test('Escape empties the account form if no code was sent yet', async () => {
  await page.open()
  page.signIn.edit('password', 'moonlight')
  opened.window?.escape()
  await page.open()
  expect(page.signIn.registerDraft.password).toBe('')
})

test('a user replaces a forgotten password, with a new code when the first has expired', async () => {
  bridge.reset({
    accountLogin: refused('Invalid email or PASSWORD'),
    accountPasswordResetInit: [
      { success: true, verify_token: 'V1' },
      { success: true, verify_token: 'V2' },
    ],
    accountPasswordResetVerify: [refused('验证码已过期，请重新发送'), { success: true, reset_token: 'R' }],
    accountPasswordResetComplete: { success: true },
  })
  expect(await take('login', { mail, password: 'forgotten' })).toContain('error 邮箱或密码不正确，请检查后重试。')
  page.signIn.switchAuthMode('reset')
  await take('sendPasswordResetCode')
  expect(await take('verifyPasswordReset', { code: 'OLD' })).toContain('error 验证码已过期，请重新发送')
  expect(page.signIn).toMatchObject({ authMode: 'reset-code', registerDraft: { code: 'OLD' } })
  await take('sendPasswordResetCode')
  await take('verifyPasswordReset', { code: 'NEW' })
  expect(bridge.calls.at(-1)).toEqual(['accountPasswordResetVerify', { verify_token: 'V2', code: 'NEW' }])
  await take('completePasswordReset', { newPassword: 'sunlight' })
  expect(bridge.calls.at(-1)).toEqual(['accountPasswordResetComplete', { reset_token: 'R', password: 'sunlight' }])
  expect(page.profile).toBeNull()
  expect(page.signIn).toMatchObject({ authMode: 'login', registerDraft: { mail, password: '', newPassword: '' } })
})

test('a mail code is used only with the address that it was sent to', async () => {
  bridge.reset({ accountEmailLoginInit: { success: true, verify_token: 'V' }, accountEmailLoginVerify: signedIn })
  await take('sendLoginCode', { mail, password: 'moonlight' })
  page.signIn.edit('code', '482913')
  page.signIn.switchAuthMode('register')
  expect(page.signIn.registerDraft).toMatchObject({ mail, password: 'moonlight', code: '' })
  expect(await take('verifyLoginCode', { code: '482913' })).toEqual(['warning 请先发送邮箱验证码'])
  await take('sendLoginCode')
  await take('verifyLoginCode', { code: ' 482913 ' })
  expect(bridge.calls.at(-1)).toEqual(['accountEmailLoginVerify', { verify_token: 'V', code: '482913' }])
  expect(page.profile).toEqual(profile)
})

test.each<[AuthStep, AuthStep]>([
  ['sendLoginCode', 'verifyLoginCode'],
  ['sendRegisterCode', 'verifyRegisterCode'],
  ['sendPasswordResetCode', 'verifyPasswordReset'],
])('changing the address after %s asks for a new code', async (send, verify) => {
  const late = Promise.withResolvers()
  const sent = [{ success: true, verify_token: 'V' }, late.promise]
  bridge.reset({ accountEmailLoginInit: sent, accountFastLoginInit: sent, accountPasswordResetInit: sent })
  await take(send, { mail, password: 'moonlight', confirm: 'moonlight' })
  const form = page.signIn.authMode
  page.signIn.edit('mail', `other-${mail}`)
  expect(page.signIn.authMode).toBe(form.replace(/-code$/, ''))
  expect(await take(verify, { code: '482913' })).toEqual(['warning 请先发送邮箱验证码'])

  const sending = page.signIn.run(send)
  page.signIn.edit('mail', mail)
  late.resolve({ success: true, verify_token: 'V2' })
  await sending
  expect(await take(verify, { code: '482913' })).toEqual(['warning 请先发送邮箱验证码'])
})

test('a user whose account could not be made tries again without a new code', async () => {
  bridge.reset({
    accountFastLoginInit: { success: true, verify_token: 'V' },
    accountFastLoginVerify: [{ success: true, verified_token: 'OK' }, refused('验证码已过期')],
    accountRegisterComplete: [refused('离线'), signedIn],
  })
  await take('sendRegisterCode', { mail, password: 'moonlight', confirm: 'moonlight' })
  await take('verifyRegisterCode', { code: '482913' })
  expect(await take('verifyRegisterCode')).toContain('success 注册成功，已自动登录')
})

test('the user stays signed in unless the service says otherwise', async () => {
  bridge.reset({
    accountMe: [signedIn, refused('连接超时'), new Error('The backend is gone'), { success: true }],
  })
  const changes: unknown[] = []
  window.addEventListener('account-profile-changed', ({ detail }) => changes.push(detail))
  for (const expected of [profile, profile, profile, null]) {
    await page.refresh({ silent: true })
    expect(page.profile).toEqual(expected)
  }
  expect(changes).toEqual([
    { profile, previousProfile: null, reason: '' },
    { profile: null, previousProfile: profile, reason: '' },
  ])
})

test('a user whose account cannot be asked about at the start does not look signed out for long', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  bridge.reset({ accountMe: [refused('无法连接服务器'), refused('连接超时'), signedIn] })
  await page.refresh({ silent: true })
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect([page.profile, bridge.journal]).toEqual([profile, ['accountMe', 'accountMe', 'accountMe']])
})

test('opening the account window reads the profile again after a failure, without a new sign-in', async () => {
  bridge.reset({ accountMe: [refused('无法连接服务器'), signedIn] })
  await page.refresh({ silent: true })
  await page.open()
  await vi.waitFor(() => expect(page.profile).toEqual(profile))
})

test('what the service said before a sign-in does not undo it, nor empties a form', async () => {
  let answer = (_status: object) => {}
  const pending = new Promise(resolve => {
    answer = resolve
  })
  bridge.reset({ accountMe: [pending, { success: true }], accountLogin: signedIn })
  const early = page.refresh({ silent: true })
  await take('login', { mail, password: 'moonlight' })
  answer({ success: true })
  await early
  expect(page.profile).toEqual(profile)

  const other = new AccountPage()
  other.signIn.edit('mail', mail)
  await other.refresh({ silent: true })
  expect(other.signIn.registerDraft.mail).toBe(mail)
})

test('an answer to a sign-in that another one has replaced changes and says nothing', async () => {
  bridge.reset({ accountLogin: { success: false, code: 'SIGN_IN_REPLACED', error: '已取消' } })
  page.setProfile(profile)
  expect(await take('login', { mail, password: 'moonlight' })).toEqual(['accountLogin'])
  expect(page.profile).toEqual(profile)
})

test('a successful sign-in removes the message of an earlier failure', async () => {
  bridge.reset({ accountMe: [refused('连接超时'), signedIn], accountLogout: refused('服务器繁忙') })
  await page.refresh()
  await page.refresh()
  expect(bridge.journal.slice(-3)).toEqual(['taken back: 连接超时', 'accountMe', 'success 账号状态已刷新'])
  await page.logout()
  await page.refresh()
  expect(page.message).toBeNull()
})

test('a failed sign-out shows a message, and the user stays signed in', async () => {
  bridge.reset({ accountLogout: [refused(''), { success: true }] })
  page.setProfile(profile)
  await page.logout()
  expect(page).toMatchObject({ profile, message: { text: '退出登录失败' } })
  const gone = new Promise<CustomEvent>(resolve => window.addEventListener('account-profile-changed', resolve))
  await page.logout()
  expect((await gone).detail).toMatchObject({ profile: null, reason: 'logout' })
})

test.each([
  ['xiao.man_1%+-@a-b.example', true],
  ['', false],
  ['xiaoman@stream。example', false],
  ['xiaoman@stream.e', false],
  ['小满@stream.example', false],
  ['a@b@c.example', false],
])('the account form checks the address %s: valid is %s', (address, isValid) => {
  expect(validateMail(address)).toBe(isValid)
})
