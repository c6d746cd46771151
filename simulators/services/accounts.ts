/*
 * Answers the account requests of a simulated service: signing in, registering, resetting a
 * password and opening a web view. A flow with a mailed code runs in order: sending returns a
 * `verify_token`, confirming it returns a session or a one-time token, and completing spends that
 * token on a new password. Accounts and sessions are kept in the state from the storage, while
 * tokens for allowed steps and web view tickets are only in this object's memory. Records refer to
 * an account by its mail address. A handler refuses by throwing a `Refusal`.
 */
import { createHash, randomBytes, scryptSync } from 'node:crypto'
import { type MailCodes, newToken } from './mail-codes.ts'
import { Refusal, type Service, type ServiceRequest, type Visit } from './service.ts'
import type { ServiceStorage } from './service-storage.ts'

interface Account {
  readonly id: number
  readonly mail: string
  readonly username: string
  readonly isCreator: boolean
  /**
   * Salt and hash from `sealed`, not the password itself. Not readonly, since a reset replaces it.
   */
  password: string
}

/**
 * Sending and confirming a code must pass the same text.
 */
const purposes = { signIn: '登录验证码', registration: '注册验证码', reset: '重置密码验证码' }

export class Accounts implements Service {
  readonly settings = ['QUOREL_ACCOUNT_SERVICE']
  /** Gives all accounts the right to publish, for the demo. */
  areAllCreators = false
  readonly #codes: MailCodes
  /**
   * `sessions` maps the digest of a session to its owner's mail address. Methods change this
   * object in place, so that it stays the one from the storage.
   */
  readonly #state: { accounts: Account[]; sessions: Record<string, string> }
  /** Steps that a confirmed code allows, by token. Each token works once. */
  readonly #allowed = new Map<string, { readonly step: 'register' | 'reset'; readonly mail: string }>()
  /**
   * Web view sign-ins that wait for `useTicket`, by ticket.
   */
  readonly #tickets = new Map<string, { readonly mail: string; readonly target: string }>()

  constructor(storage: ServiceStorage, codes: MailCodes) {
    this.#codes = codes
    this.#state = storage.part('accounts', { accounts: [], sessions: {} })
  }

  readonly requests: Service['requests'] = {
    'sign-in': ({ content: { mail, password } }) => {
      const account = this.#find(mail)
      // An unknown address and a wrong password get the same refusal, so this answer doesn't tell
      // which one it was.
      if (!account || !isPassword(account, password)) throw new Refusal('Invalid email or password', 'SIGN_IN_REFUSED')
      return this.#signIn(account)
    },
    'send-sign-in-code': ({ content: { mail } }) => {
      if (!this.#find(mail)) throw new Refusal('该邮箱尚未注册', 'MAIL_UNKNOWN')
      return { verify_token: this.#codes.send(String(mail), purposes.signIn) }
    },
    'confirm-sign-in': ({ content: { verify_token, code } }) =>
      this.#signIn(this.#account(this.#codes.confirm(verify_token, purposes.signIn, code))),
    'send-registration-code': ({ content: { mail } }) => ({
      verify_token: this.#codes.send(String(mail), purposes.registration),
    }),
    'confirm-address': ({ content: { verify_token, code } }) => {
      const mail = this.#codes.confirm(verify_token, purposes.registration, code)
      const account = this.#find(mail)
      // An address that already has an account is signed in at once, without a new password. Only
      // a new address gets a token for `complete-registration`.
      return account ? this.#signIn(account) : { verified_token: this.#allow('register', mail) }
    },
    'complete-registration': ({ content: { verified_token, password } }) => {
      // Checked before the token is used up, so that the user can try again with a longer password
      // and the same token.
      requireLength(password)
      const mail = this.#useAllowed('register', verified_token)
      return this.#signIn(this.add({ mail, password: String(password) }))
    },
    'send-reset-code': ({ content: { mail } }) => {
      if (!this.#find(mail)) throw new Refusal('该邮箱尚未注册', 'MAIL_UNKNOWN')
      return { verify_token: this.#codes.send(String(mail), purposes.reset) }
    },
    'confirm-reset': ({ content: { verify_token, code } }) => ({
      reset_token: this.#allow('reset', this.#codes.confirm(verify_token, purposes.reset, code)),
    }),
    'complete-reset': ({ content: { reset_token, password } }) => {
      requireLength(password)
      const account = this.#account(this.#useAllowed('reset', reset_token))
      account.password = sealed(String(password))
      // Ends the sessions that were opened with the old password. The answer contains no new
      // session, so the user has to sign in again.
      this.signOutEverywhere(account.mail)
      return {}
    },
    profile: request => ({ profile: this.#profileOf(this.#account(this.#signedIn(request))) }),
    'sign-out': ({ session }) => {
      // An unknown session changes nothing, so signing out twice succeeds.
      delete this.#state.sessions[digest(session)]
      return {}
    },
    'webview-ticket': request => {
      const mail = this.#signedIn(request)
      // `URL.parse` returns null for an invalid address instead of throwing, which leads to the
      // refusal below.
      const target = URL.parse(String(request.content.targetUrl))?.href
      if (!target) throw new Refusal('目标地址无效', 'TARGET_INVALID')
      const ticket = newToken()
      this.#tickets.set(ticket, { mail, target })
      return { redirect_url: `${request.origin}/api/v1/auth/webview-login/consume?ticket=${ticket}` }
    },
  }

  /** Creates an account without registration. */
  add(given: { mail: string; password: string; username?: string; isCreator?: boolean }): Account {
    if (this.#find(given.mail)) throw new Refusal('该邮箱已注册', 'MAIL_TAKEN')
    // Ids count up from 1001. They stay unique because accounts are only appended here. Without a
    // given username, the part before the @ is used: `mika@host` becomes `mika`.
    const account = {
      id: this.#state.accounts.length + 1001,
      mail: given.mail,
      username: given.username ?? given.mail.replace(/@.*/, ''),
      isCreator: given.isCreator ?? false,
      password: sealed(given.password),
    }
    this.#state.accounts.push(account)
    return account
  }

  signOutEverywhere(mail: string): void {
    const others = Object.entries(this.#state.sessions).filter(([, owner]) => owner !== mail)
    this.#state.sessions = Object.fromEntries(others)
  }

  /** Returns the mail address of the session's account, or null. */
  ownerOf(session: string): string | null {
    return this.#state.sessions[digest(session)] ?? null
  }

  /** Signs in a web view by a ticket and redirects it. A ticket works once. */
  useTicket({ address, response }: Visit): void {
    const ticket = address.searchParams.get('ticket') ?? ''
    const found = this.#tickets.get(ticket)
    // Deleted before the check, so that a second visit with the same ticket gets the 410 page.
    this.#tickets.delete(ticket)
    if (!found) return void response.writeHead(410, htmlType).end('<h1>链接已失效</h1>')
    // Encoded because characters such as a semicolon would end the cookie's value.
    const cookie = `site_user=${encodeURIComponent(found.mail)}; Path=/; HttpOnly`
    response.writeHead(302, { Location: found.target, 'Set-Cookie': cookie }).end()
  }

  /**
   * Compares exactly, including case. A value that isn't a text finds no account.
   */
  #find(mail: unknown): Account | undefined {
    return this.#state.accounts.find(account => account.mail === mail)
  }

  #account(mail: string): Account {
    const account = this.#find(mail)
    if (!account) throw new Refusal('该账号不存在', 'MAIL_UNKNOWN')
    return account
  }

  #profileOf({ id, mail, username, isCreator }: Account): object {
    // Read anew for each profile, so a change of `areAllCreators` shows in the next answer.
    const mayPublish = isCreator || this.areAllCreators
    return {
      user: { user_id: id, username, mail, is_creator: mayPublish, is_admin: false },
      creator: { is_creator: mayPublish, can_publish: mayPublish },
    }
  }

  #signIn(account: Account): object {
    // The caller gets the session itself, but the state keeps only its digest. Earlier sessions of
    // the account stay valid.
    const session = newToken()
    this.#state.sessions[digest(session)] = account.mail
    return { session, profile: this.#profileOf(account) }
  }

  #signedIn({ session }: ServiceRequest): string {
    const owner = this.ownerOf(session)
    if (!owner) throw new Refusal('登录已过期，请重新登录', 'SIGNED_OUT')
    return owner
  }

  #allow(step: 'register' | 'reset', mail: string): string {
    const token = newToken()
    this.#allowed.set(token, { step, mail })
    return token
  }

  #useAllowed(step: 'register' | 'reset', token: unknown): string {
    const allowed = this.#allowed.get(String(token))
    // A token for the other step is refused but not deleted, so it still works for its own step.
    if (allowed?.step !== step) throw new Refusal('操作已过期，请重新发送验证码', 'STEP_EXPIRED')
    this.#allowed.delete(String(token))
    return allowed.mail
  }
}

const htmlType = { 'Content-Type': 'text/html; charset=utf-8' }

function requireLength(password: unknown): void {
  // A missing password counts as empty. Five characters are refused, six are enough.
  if (String(password ?? '').length < 6) throw new Refusal('密码至少需要 6 位', 'PASSWORD_SHORT')
}

function sealed(password: string, salt = randomBytes(8).toString('hex')): string {
  // The cost `N` isn't part of the stored text, so changing it would make all stored passwords
  // fail.
  return `${salt}:${scryptSync(password, salt, 32, { N: 1024 }).toString('hex')}`
}

function isPassword(account: Account, password: unknown): boolean {
  // Seals the given password with the stored salt and compares the results. The salt is
  // hexadecimal and has no colon, so the first part is the whole salt.
  return sealed(String(password), account.password.split(':')[0]) === account.password
}

/** Returns the digest under which a session is stored. */
function digest(session: string): string {
  return createHash('sha256').update(session).digest('hex')
}
