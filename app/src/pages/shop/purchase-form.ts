import { SingleFlight, SingleFlightByKey } from '../../../../shared/async/single-flight.ts'
import type { Answer } from '../../../../shared/results.ts'
import type { PaymentInfo, PaymentMethod, ShopOrder, ShopProduct } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showError, showWarning } from '../../utils/toast.ts'
import { accountPage } from '../account/account-page.ts'
import { accountMail } from '../account/signed-in.ts'
import { failureText } from './failure-text.ts'
import { priceOn, requiresAuthorizationInfo } from './shop-pricing.ts'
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

/** Ids of the fields that can show an error message or get the focus. */
export type PurchaseField = 'input-streamer-name' | 'input-streamer-id' | 'input-email' | 'input-email-code'

export interface PurchaseFormOwner {
  /** False once the buyer has closed the form. */
  isOpen(): boolean
  redraw(): void
  focus(field: PurchaseField): void
  /** Shows an error message beside the field until the buyer changes it. */
  refuse(field: PurchaseField, message: string): void
  /** Asks the user for the VTube Studio folder if necessary. False when there is none. */
  hasFolder(): Promise<boolean>
  /** Asks the shop whether an earlier order was paid just now. Fails when the shop can't be asked. */
  isBought(): Promise<Answer<{ readonly isBought: boolean }>>
  /** Closes the form when the product turns out to be bought already. */
  close(): void
  /** Shows the payment for an order that the shop has accepted. */
  pay(payment: PaymentInfo, withLetter: boolean): void
}

export interface EmailStatus {
  readonly text: string
  readonly kind: '' | 'pending' | 'ok' | 'error'
}

/** State and steps of the order form: letter details, verified email address, order. */
export class PurchaseForm {
  draft = initialDraft()
  purchaseEmailVerified = false
  isSendingCode = false
  isVerifyingCode = false
  /** Text of the main button while a step is running, otherwise empty. The fields are locked meanwhile. */
  busy = ''
  #afterStep: (() => void) | undefined
  readonly product: ShopProduct
  readonly streamerIdVerifier: ShopStreamerIdVerifier
  readonly #owner: PurchaseFormOwner
  /** Code that was sent to the address in the email field; null before it is sent. */
  #sentCode: { readonly id: string } | null = null
  #hasAskedForCode = false
  /** True once the shop has asked for a code although the address belongs to the user's account. */
  #mustHaveCode = false
  #emailStatus: EmailStatus = { text: i18n.t('shop.proveEmailFirst'), kind: '' }
  /** Requests for codes, one at a time for each email address. */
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

  /** True when the email address belongs to the signed-in account, and so needs no code. */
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

  /** Changes a field. A new email address needs a new code. */
  edit<Member extends keyof PurchaseDraft>(member: Member, value: PurchaseDraft[Member]): void {
    this.draft = { ...this.draft, [member]: value }
    if (member === 'platform') this.streamerIdVerifier.reset()
    if (member !== 'email') return
    this.isSendingCode = false
    this.#sentCode = null
    this.purchaseEmailVerified = false
    if (this.#hasAskedForCode) this.#setStatus(i18n.t('shop.emailChanged'))
  }

  /** Sends a code to the email address. True when it was sent. */
  sendPurchaseEmailCode(): Promise<boolean> {
    return this.#sending.run(this.#email, () => this.#sendCode())
  }

  /** Verifies the email address with the entered code. Calls share one request, since a code works only once. */
  async verifyPurchaseEmailCode(): Promise<boolean> {
    return this.isOfAccount || this.purchaseEmailVerified || this.#verifying.run(() => this.#verifyCode())
  }

  /** Runs the next open step of the order. The main button calls this for every step. */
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
    if (!streamerName.trim()) return this.#refuse('input-streamer-name', missing)
    if (isDouyin && !streamerId.trim()) return this.#refuse('input-streamer-id', missing)
    const verdict = await this.#whileBusy(i18n.t('shop.checkingId'), () => this.streamerIdVerifier.ensureVerified())
    if (!this.#owner.isOpen() || verdict.allowed) return this.#owner.isOpen()
    return this.#refuse('input-streamer-id', i18n.t('shop.idRefused', { reason: verdict.message }))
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
    this.#whenStepEnds(() => this.#owner.focus('input-email-code'))
    return true
  }

  async #verifyCode(): Promise<boolean> {
    const sent = this.#sentCode
    const code = this.draft.emailCode.trim()
    if (!sent) return refuse(i18n.t('shop.noCodeSent'))
    if (!code) return this.#refuse('input-email-code', i18n.t('shop.codeMissing'))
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
      this.#whenStepEnds(() => this.#owner.focus('input-email-code'))
    }
    return answer.success
  }

  async #order(draft: PurchaseDraft, withLetter: boolean): Promise<void> {
    if (!(await this.#owner.hasFolder())) return
    const answer = await this.#owner.isBought()
    if (!this.#owner.isOpen()) return
    if (!answer.success) return showError(i18n.t('shop.purchasesUnknown', { reason: reasonOf(answer) }))
    if (answer.isBought) {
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
    const made = await apiService.shopInitPayment(order)
    if (!this.#owner.isOpen()) return
    if (made.success) {
      const { platform } = draft
      const shownPrice = priceOn(this.product, platform)
      return this.#owner.pay({ ...made.payment_info, platform, shownPrice }, withLetter)
    }
    if (made.code === 'MAIL_NOT_PROVED') return this.#startOverWithCode()
    if (made.code === 'ALREADY_PURCHASED' && this.#email !== accountMail()) return this.#askForBuyersAccount()
    showError(failureText(i18n.t('shop.orderFailed'), made))
  }

  /** On a new computer, the shop finds a purchase only by the account with the buyer's email address. */
  async #askForBuyersAccount(): Promise<void> {
    this.#owner.close()
    const message = i18n.t('shop.boughtWithMail', { mail: this.#email })
    await accountPage.open({ message, reasonType: 'login' })
  }

  /** Requests a code although the address was verified: the shop doesn't accept the verification any more. */
  async #startOverWithCode(): Promise<void> {
    // The account's own address needs no code while the session is valid
    if (this.isOfAccount) void accountPage.refresh({ silent: true })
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
    this.#afterStep?.()
    this.#afterStep = undefined
    return result
  }

  /** Runs `act` when the current step has ended, since locked fields can't get the focus. */
  #whenStepEnds(act: () => void): void {
    if (this.busy) this.#afterStep = act
    else act()
  }

  get #email(): string {
    return this.draft.email.trim()
  }

  #isEmailGiven(missing: string): boolean {
    if (!this.#email) return this.#refuse('input-email', missing)
    return isValidEmail(this.#email) || this.#refuse('input-email', i18n.t('shop.wrongEmail'))
  }

  #refuse(field: PurchaseField, message: string): false {
    this.#whenStepEnds(() => this.#owner.refuse(field, message))
    return false
  }

  #setStatus(text: string, kind: EmailStatus['kind'] = ''): void {
    this.#emailStatus = { text, kind }
    this.#owner.redraw()
  }
}

function rememberBuyer({ streamerName, streamerId, partyName, userEmail }: ShopOrder): void {
  const entered = { streamer_name: streamerName, streamer_id: streamerId, party_name: partyName, mail: userEmail }
  configService.setUserInfo(Object.fromEntries(Object.entries(entered).filter(([, text]) => text !== '')))
}

/** Fills in what the buyer has entered in earlier orders. */
function initialDraft(): PurchaseDraft {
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

/** Checks the format of an email address, less strictly than for an account: the code verifies the address anyway. */
export function isValidEmail(email: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)
}

function refuse(message: string): false {
  showWarning(message)
  return false
}
