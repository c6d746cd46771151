import { SingleFlight, SingleFlightByKey } from '../../../../shared/async/single-flight.ts'
import type { PaymentInfo, PaymentMethod, ShopOrder, ShopProduct } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showError, showWarning } from '../../utils/toast.ts'
import { accountMail } from '../account/signed-in.ts'
import { failureText } from './failure-text.ts'
import { requiresAuthorizationInfo } from './shop-pricing.ts'
import { ShopStreamerIdVerifier } from './shop-streamer-id-verify.ts'

export type Platform = 'other' | '抖音' | 'TT语音'

export interface PurchaseDraft {
  readonly platform: Platform
  readonly paymentMethod: PaymentMethod
  readonly streamerName: string
  readonly streamerId: string
  readonly partyName: string
  readonly email: string
  readonly emailCode: string
}

/** Ids of the fields that a message can lead to. */
export type PurchaseField = 'input-streamer-name' | 'input-streamer-id' | 'input-email' | 'input-email-code'

export interface PurchaseFormOwner {
  /** False once the form is closed. */
  isOpen(): boolean
  redraw(): void
  focus(field: PurchaseField): void
  /** Says beside the field what is wrong with it, until the buyer changes it. */
  refuse(field: PurchaseField, message: string): void
  /** Asks for the folder that the model is to go to, if need be. False when there is none. */
  hasFolder(): Promise<boolean>
  /** Also asks the shop: an earlier order may have been paid just now. */
  isBought(): Promise<boolean>
  /** Nothing is left to be bought. */
  close(): void
  /** The shop has taken the order. */
  pay(payment: PaymentInfo, withLetter: boolean): void
}

export interface EmailStatus {
  readonly text: string
  readonly kind: '' | 'pending' | 'ok' | 'error'
}

/** The way from a product to its order: platform, letter, proved address, payment. */
export class PurchaseForm {
  draft = knownDraft()
  purchaseEmailVerified = false
  isSendingCode = false
  isVerifyingCode = false
  /** What the one dark button is doing, or empty. */
  busy = ''
  readonly product: ShopProduct
  readonly streamerIdVerifier: ShopStreamerIdVerifier
  readonly #owner: PurchaseFormOwner
  /** For the address in the field; null until one is on its way. */
  #sentCode: { readonly id: string } | null = null
  #hasAskedForCode = false
  /** The shop wants one even for the address of the account. */
  #mustHaveCode = false
  #emailStatus: EmailStatus = { text: i18n.t('shop.proveEmailFirst'), kind: '' }
  /** By address. */
  readonly #sending = new SingleFlightByKey<boolean>()
  readonly #verifying = new SingleFlight<boolean>()
  readonly #confirming = new SingleFlight<void>()

  constructor(product: ShopProduct, owner: PurchaseFormOwner) {
    this.product = product
    this.#owner = owner
    this.streamerIdVerifier = new ShopStreamerIdVerifier({
      getPlatform: () => this.draft.platform,
      getValue: () => this.draft.streamerId,
      redraw: () => owner.redraw(),
    })
  }

  /** The address is that of the account, which has proved it. */
  get isOfAccount(): boolean {
    return !this.#mustHaveCode && this.#email !== '' && this.#email === accountMail()
  }

  get emailStatus(): EmailStatus {
    return this.isOfAccount ? { text: i18n.t('shop.emailOfAccount'), kind: 'ok' } : this.#emailStatus
  }

  get isCodeSent(): boolean {
    return this.#sentCode !== null
  }

  get needsLetter(): boolean {
    return requiresAuthorizationInfo(this.product, this.draft.platform)
  }

  /** A code proves only the address that it went to. */
  edit<Member extends keyof PurchaseDraft>(member: Member, value: PurchaseDraft[Member]): void {
    this.draft = { ...this.draft, [member]: value }
    if (member === 'platform') this.streamerIdVerifier.reset()
    if (member !== 'email') return
    this.isSendingCode = false
    this.#sentCode = null
    this.purchaseEmailVerified = false
    if (this.#hasAskedForCode) this.#setStatus(i18n.t('shop.emailChanged'))
  }

  /** True when a code is on its way. */
  sendPurchaseEmailCode(): Promise<boolean> {
    return this.#sending.run(this.#email, () => this.#sendCode())
  }

  /** True when the address is the buyer's. A code works once, so it is never sent in twice. */
  async verifyPurchaseEmailCode(): Promise<boolean> {
    return this.isOfAccount || this.purchaseEmailVerified || this.#verifying.run(() => this.#verifyCode())
  }

  /** Goes on from wherever the form stands: the same button leads through all steps. */
  confirmPurchase(): Promise<void> {
    return this.#confirming.run(async () => {
      await this.#confirm(this.draft)
      if (this.purchaseEmailVerified) this.#setStatus(i18n.t('shop.emailProved'), 'ok')
    })
  }

  async #confirm(draft: PurchaseDraft): Promise<void> {
    const withLetter = this.needsLetter
    if (withLetter && !(await this.#isLetterReady(draft))) return
    if (!this.#isEmailGiven(i18n.t('shop.emailMissing'))) return
    if (!this.#sentCode && !this.isOfAccount) {
      await this.#whileBusy(i18n.t('shop.sendingCode'), () => this.sendPurchaseEmailCode())
      return
    }
    const isProved = await this.#whileBusy(i18n.t('shop.checkingEmail'), () => this.verifyPurchaseEmailCode())
    if (isProved && this.#owner.isOpen()) {
      await this.#whileBusy(i18n.t('shop.ordering'), () => this.#order(draft, withLetter))
    }
  }

  async #isLetterReady({ platform, streamerName, streamerId }: PurchaseDraft): Promise<boolean> {
    const isDouyin = platform === '抖音'
    const missing = isDouyin ? i18n.t('shop.nameAndIdMissing') : i18n.t('shop.nameMissing')
    if (!streamerName.trim()) return this.#miss('input-streamer-name', missing)
    if (isDouyin && !streamerId.trim()) return this.#miss('input-streamer-id', missing)
    const verdict = await this.#whileBusy(i18n.t('shop.checkingId'), () => this.streamerIdVerifier.ensureVerified())
    if (!this.#owner.isOpen() || verdict.allowed) return this.#owner.isOpen()
    return this.#miss('input-streamer-id', i18n.t('shop.idRefused', { reason: verdict.message }))
  }

  async #sendCode(): Promise<boolean> {
    const email = this.#email
    if (!this.#isEmailGiven(i18n.t('shop.emailMissingForCode'))) return false
    this.isSendingCode = true
    this.#hasAskedForCode = true
    this.#setStatus(i18n.t('shop.sendingCode'))
    const answer = await apiService.shopSendEmailCode(email, i18n.getLanguage())
    if (email !== this.#email) return false
    this.isSendingCode = false
    this.#owner.redraw()
    if (!answer.success) {
      this.#setStatus(reasonOf(answer) || i18n.t('shop.codeNotSentTryLater'), 'error')
      showError(failureText(i18n.t('shop.codeNotSent'), answer))
      return false
    }
    this.#sentCode = { id: answer.captcha_id }
    this.purchaseEmailVerified = false
    this.draft = { ...this.draft, emailCode: '' }
    this.#setStatus(i18n.t('shop.codeSent'), 'pending')
    this.#owner.focus('input-email-code')
    return true
  }

  async #verifyCode(): Promise<boolean> {
    const sent = this.#sentCode
    const code = this.draft.emailCode.trim()
    if (!sent) return refuse(i18n.t('shop.noCodeSent'))
    if (!code) return this.#miss('input-email-code', i18n.t('shop.codeMissing'))
    this.isVerifyingCode = true
    this.#owner.redraw()
    const answer = await apiService.shopVerifyEmailCode(sent.id, code)
    this.isVerifyingCode = false
    this.#owner.redraw()
    if (sent !== this.#sentCode) return false
    this.purchaseEmailVerified = answer.success
    if (answer.success) this.#setStatus(i18n.t('shop.emailProvedGoingOn'), 'ok')
    else {
      this.#setStatus(reasonOf(answer) || i18n.t('shop.codeRefusedTryAgain'), 'error')
      showWarning(reasonOf(answer) ? failureText(i18n.t('shop.codeNotChecked'), answer) : i18n.t('shop.codeRefused'))
      this.#owner.focus('input-email-code')
    }
    return answer.success
  }

  async #order(draft: PurchaseDraft, withLetter: boolean): Promise<void> {
    if (!(await this.#owner.hasFolder())) return
    const isBought = await this.#owner.isBought()
    if (!this.#owner.isOpen()) return
    if (isBought) {
      this.#owner.close()
      return void showWarning(i18n.t('shop.alreadyBought'))
    }
    const letter = (text: string) => (withLetter ? text.trim() : '')
    const order = {
      productId: this.product.product_id,
      paymentMethod: draft.paymentMethod,
      platform: draft.platform,
      userEmail: this.#email,
      streamerName: letter(draft.streamerName),
      streamerId: letter(draft.streamerId),
      partyName: letter(draft.partyName),
    }
    rememberBuyer(order)
    const answer = await apiService.shopInitPayment(order)
    if (!this.#owner.isOpen()) return
    if (answer.success) return this.#owner.pay(answer.payment_info, withLetter)
    if (answer.code === 'MAIL_NOT_PROVED') return this.#startOverWithCode()
    showError(failureText(i18n.t('shop.orderFailed'), answer))
  }

  /** The account has been signed out elsewhere, or the code was sent in too long ago. */
  async #startOverWithCode(): Promise<void> {
    this.#mustHaveCode = true
    this.purchaseEmailVerified = false
    await this.sendPurchaseEmailCode()
  }

  async #whileBusy<Result>(busy: string, work: () => Promise<Result>): Promise<Result> {
    this.busy = busy
    this.#owner.redraw()
    const result = await work()
    this.busy = ''
    this.#owner.redraw()
    return result
  }

  get #email(): string {
    return this.draft.email.trim()
  }

  #isEmailGiven(missing: string): boolean {
    if (!this.#email) return this.#miss('input-email', missing)
    return isValidEmail(this.#email) || this.#miss('input-email', i18n.t('shop.wrongEmail'))
  }

  #miss(field: PurchaseField, message: string): false {
    this.#owner.refuse(field, message)
    return false
  }

  #setStatus(text: string, kind: EmailStatus['kind'] = ''): void {
    this.#emailStatus = { text, kind }
    this.#owner.redraw()
  }
}

function rememberBuyer({ streamerName, streamerId, partyName, userEmail }: ShopOrder): void {
  const told = { streamer_name: streamerName, streamer_id: streamerId, party_name: partyName, mail: userEmail }
  configService.setUserInfo(Object.fromEntries(Object.entries(told).filter(([, text]) => text !== '')))
}

/** Nobody types again what they have told before. */
function knownDraft(): PurchaseDraft {
  const { streamer_name = '', streamer_id = '', party_name = '', mail = '' } = configService.getUserInfo()
  return {
    platform: 'other',
    paymentMethod: 'alipay',
    streamerName: streamer_name,
    streamerId: streamer_id,
    partyName: party_name,
    email: accountMail() || mail,
    emailCode: '',
  }
}

/** Less strict than for an account: the code proves the address. */
export function isValidEmail(email: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)
}

function refuse(message: string): false {
  showWarning(message)
  return false
}
