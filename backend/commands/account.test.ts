/*
 * Runs the account commands against simulated services, from registration to the web view's
 * ticket. The tests share one backend state and must run in order: the first creates the account
 * and leaves it with its second password, and later ones rely on that account or on who was signed
 * in last. Codes come straight from the simulated service, and faults added there stand for
 * broken, late or false answers. An answer of success without a profile means that nobody is
 * signed in.
 */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { withServices } from '../../simulators/services/with-services.ts'
import { readSession } from '../account/session.ts'
import type { CommandName } from './index.ts'

const place = withServices()
const mail = 'xiaoman@stream.example'

test('an account is made, signed out, signed in with a code, and gets a new password', async () => {
  const registration = await ask('account-fast-login-init', { mail })
  // Each step passes on the whole answer of the step before, so what the init command returns must
  // be enough for the verify command.
  const confirmed = await ask('account-fast-login-verify', {
    ...registration,
    code: place.services.codes.codeFor(mail),
  })
  // A new address gets only a token for completing the registration. The exact comparison shows
  // that no profile comes with it yet.
  expect(confirmed).toEqual({ success: true, verified_token: expect.any(String) })
  const password = 'first secret'
  expect(await ask('account-register-complete', { ...confirmed, password })).toMatchObject({
    profile: { user: { mail } },
  })
  expect(await place.run('account-me')).toMatchObject({ profile: { user: { mail } } })

  expect(await place.run('account-logout')).toEqual({ success: true })
  expect(await place.run('account-me')).toEqual({ success: true })

  const signIn = await ask('account-email-login-init', { mail })
  const code = place.services.codes.codeFor(mail)
  expect(await ask('account-email-login-verify', { ...signIn, code })).toMatchObject({ success: true, profile: {} })

  const reset = await ask('account-password-reset-init', { mail })
  const allowed = await ask('account-password-reset-verify', { ...reset, code: place.services.codes.codeFor(mail) })
  expect(await ask('account-password-reset-complete', { ...allowed, password: 'second secret' })).toEqual({
    success: true,
  })
  // The new password has ended all sessions
  expect(await place.run('account-me')).toEqual({ success: true })
  expect(await ask('account-login', { mail, password })).toMatchObject({
    success: false,
    error: 'Invalid email or password',
  })
  expect(await ask('account-login', { mail, password: 'second secret' })).toMatchObject({ success: true })
})

test('registering an address that has an account signs the user in, and the session stays in the backend', async () => {
  const sent = await ask('account-fast-login-init', { mail })
  // The same two commands as in the registration above, but the address now has an account, so the
  // answer holds a profile. Its `token` is a fixed word in place of the session.
  const answer = await ask('account-fast-login-verify', { ...sent, code: place.services.codes.codeFor(mail) })
  expect(answer).toMatchObject({ success: true, token: 'stored', profile: { user: { mail } } })
})

test('a question that cannot be answered says nothing about who is signed in', async () => {
  for (const fault of [{ kind: 'broken', status: 503 }, { kind: 'lost answer' }] as const) {
    place.services.faults.add('account/profile', fault)
    // A failure must stay distinct from success without a profile, which would tell the page that
    // the user is signed out.
    expect(await place.run('account-me')).toMatchObject({ success: false, error: expect.any(String) })
  }
  expect(await place.run('account-me')).toMatchObject({ profile: { user: { mail } } })
})

test.each([
  ['wrong', 'CODE_WRONG'],
  ['too old', 'CODE_EXPIRED'],
])('a code that is %s is refused with the reason', async (fault, code) => {
  const sent = await ask('account-email-login-init', { mail })
  const right = place.services.codes.codeFor(mail)
  // The code is read before it expires, so it is the right one and only its age can be the reason
  // for the refusal.
  if (fault === 'too old') place.services.codes.expire()
  const given = fault === 'wrong' ? 'nonsense' : right
  expect(await ask('account-email-login-verify', { ...sent, code: given })).toMatchObject({ success: false, code })
})

test('a late answer to a sign-in changes nothing after the user has signed in otherwise, or out, or asked for a code', async () => {
  const late = { mail: 'late@stream.example', password: 'long enough' }
  place.services.accounts.add(late)
  const signIn = (password = late.password) => ask('account-login', { ...late, password })
  const signedIn = async () => (await place.run('account-me')).profile
  // The order matters. The first choice signs `mail` in, the next three leave that session alone,
  // and the last ends it, so the second round has to begin with signing in again.
  const choices = [
    'account-email-login-verify',
    'account-email-login-init',
    'account-fast-login-init',
    'account-password-reset-init',
    'account-logout',
  ] as const
  // With the wrong password the late answer is a refusal, and even that is reported as replaced
  // instead of as a wrong password.
  for (const password of [late.password, 'wrong']) {
    for (const choice of choices) {
      // This code is requested before the sign-in starts, so that the first choice has something
      // to verify. Requested later, it would itself replace the sign-in.
      const sent = await ask('account-email-login-init', { mail })
      const answer = Promise.withResolvers<void>()
      place.services.faults.add('account/sign-in', { kind: 'held', until: answer.promise })
      // Shows when the sign-in has reached the service. Without this wait the choice could run
      // first, and the sign-in would then be the newer action.
      const requests = vi.spyOn(place.services.faults, 'take')
      const waiting = signIn(password)
      await vi.waitFor(() => expect(requests).toHaveBeenCalledWith('account/sign-in'))
      requests.mockRestore()
      await ask(choice, { mail, ...sent, code: place.services.codes.codeFor(mail) })
      answer.resolve()
      expect(await waiting).toMatchObject({ success: false, code: 'SIGN_IN_REPLACED' })
      if (choice === 'account-logout') expect(await signedIn()).toBeUndefined()
      else expect(await signedIn()).toMatchObject({ user: { mail } })
    }
  }
  // With nothing in between, the same sign-in succeeds, so the refusals above came from the
  // choices.
  expect(await signIn()).toMatchObject({ success: true })
  expect(await signedIn()).toMatchObject({ user: { mail: late.mail } })
})

test('a web view is signed in once', async () => {
  const target = { targetUrl: `${place.services.origin}/ai/`, purpose: 'webview_sso', locale: 'zh-CN' }
  const { redirect_url } = await ask('account-webview-ticket', target)
  // The redirect isn't followed, so the test sees the ticket's own answer. That visit uses the
  // ticket up, and the next one gets 410.
  const visit = await fetch(String(redirect_url), { redirect: 'manual' })
  expect([visit.status, visit.headers.get('location')]).toEqual([302, target.targetUrl])
  expect((await fetch(String(redirect_url))).status).toBe(410)

  // Also leaves nobody signed in, which the next test needs for its last check.
  await place.run('account-logout')
  expect(await ask('account-webview-ticket', target)).toMatchObject({ success: false, code: 'SIGNED_OUT' })
})

test('a success without its members is a failure', async () => {
  // The service reports success but leaves out the session. Nothing may be stored from such an
  // answer.
  place.services.faults.add('account/sign-in', { kind: 'lie', members: { session: undefined } })
  place.services.accounts.add({ mail: 'other@stream.example', password: 'long enough' })
  const answer = await ask('account-login', { mail: 'other@stream.example', password: 'long enough' })
  expect(answer).toMatchObject({ success: false, code: 'SERVICE_ANSWER_INVALID' })
  expect(await place.run('account-me')).toEqual({ success: true })
})

test('no file and no answer holds a secret', async () => {
  const [password, error] = ['top secret', 'Wrong password: top secret']
  // The service's error text repeats the password, so the backend has to mask it before it
  // answers.
  place.services.faults.add('account/sign-in', { kind: 'refusal', error })
  expect(await ask('account-login', { mail, password })).toMatchObject({ error: 'Wrong password: ***' })

  await ask('account-login', { mail, password: 'second secret' })
  const session = await readSession()
  // Proves that there is a real session to search for; otherwise the check of the files below
  // would mean little.
  expect(session).toMatch(/^[\w-]{20,}$/)
  const entries = readdirSync(backendStateFolder(), { recursive: true, withFileTypes: true })
  const files = entries.filter(entry => entry.isFile())
  // Latin-1 turns each byte into one character, so binary files can be searched for the text as
  // well.
  const stored = files.map(({ parentPath, name }) => readFileSync(path.join(parentPath, name), 'latin1')).join()
  expect(stored).not.toContain(session)
  expect(stored).not.toContain('second secret')
})

test('without an address the user reads why', async () => {
  const address = process.env.QUOREL_ACCOUNT_SERVICE
  process.env.QUOREL_ACCOUNT_SERVICE = ''
  expect(await ask('account-login', { mail, password: 'x' })).toMatchObject({ success: false, code: 'SERVICE_NOT_SET' })
  // Plain `http` to an outside host would send the password unencrypted, so it is refused with a
  // code of its own.
  process.env.QUOREL_ACCOUNT_SERVICE = 'http://outside.example/account'
  expect(await ask('account-login', { mail, password: 'x' })).toMatchObject({
    success: false,
    code: 'SERVICE_NOT_SECURE',
  })
  process.env.QUOREL_ACCOUNT_SERVICE = address
})

function ask(command: CommandName, record: object) {
  return place.run(command, { opts_json: record })
}
