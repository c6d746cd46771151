import { randomBytes, randomInt } from 'node:crypto'
import { Refusal } from './service.ts'

export interface SentMail {
  readonly to: string
  readonly subject: string
  /** The code in the mail; absent in mails without a code. */
  readonly code?: string
  /** Token that must be sent back with the code. */
  readonly token?: string
}

interface OpenCode {
  readonly mail: string
  readonly purpose: string
  readonly code: string
  readonly validUntil: number
  tries: number
}

const tenMinutes = 10 * 60_000
/** Characters for codes, without those that look alike. */
const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

/** Collects mails in a list instead of sending them. The codes in them work. */
export class MailCodes {
  readonly sent: SentMail[] = []
  readonly #open = new Map<string, OpenCode>()

  /** Returns the newest code sent to an address. */
  codeFor(mail: string): string {
    return this.sent.findLast(({ to, code }) => to === mail && code)?.code ?? ''
  }

  sendNotice(to: string, subject: string): void {
    this.sent.push({ to, subject })
  }

  /** Sends a mail with a code. Returns the token that must be sent back with the code. */
  send(mail: string, purpose: string): string {
    if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(mail)) throw new Refusal('邮箱格式不正确', 'MAIL_INVALID')
    const code = Array.from({ length: 6 }, () => letters[randomInt(letters.length)]).join('')
    const token = newToken()
    this.#open.set(token, { mail, purpose, code, validUntil: Date.now() + tenMinutes, tries: 0 })
    this.sent.push({ to: mail, subject: purpose, code, token })
    return token
  }

  /** Checks a code, and returns the confirmed mail address. A code works once. */
  confirm(token: unknown, purpose: string, code: unknown): string {
    const open = this.#open.get(String(token))
    if (!open || open.purpose !== purpose || open.validUntil < Date.now()) {
      throw new Refusal('验证码已过期，请重新发送', 'CODE_EXPIRED')
    }
    open.tries += 1
    if (open.tries > 5) this.#open.delete(String(token))
    if (open.code !== code) throw new Refusal('验证码错误', 'CODE_WRONG')
    this.#open.delete(String(token))
    return open.mail
  }

  expire(): void {
    this.#open.clear()
  }
}

export function newToken(): string {
  return randomBytes(24).toString('base64url')
}
