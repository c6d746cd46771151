/*
 * Draws the order form and its footer from the state of a `PurchaseForm`. The templates keep no
 * state: typed text and chosen options go to `form.edit`, the buttons start steps such as
 * `confirmPurchase`, and the next redraw reads the result back from the form. What is visible
 * follows from that state, for example the letter fields from `needsLetter` and the code field
 * from `isCodeSent`. The ids of the inputs must match `PurchaseField`, because errors and focus
 * find their field by id.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { PaymentMethod } from '../../../../shared/shop.ts'
import { i18n } from '../../services/i18n.ts'
import { coverErrorHandler, coverOf } from './product-cover.ts'
import type { EmailStatus, Platform, PurchaseDraft, PurchaseForm } from './purchase-form.ts'
import { getPriceDisplay, priceOn, pricingOf, yuan } from './shop-pricing.ts'
import type { StreamerIdHint } from './shop-streamer-id-verify.ts'

interface PurchaseActions {
  redraw(): void
  close(): void
  showGuide(): void
  /** Called when the field for the streamer ID gets the focus. */
  enterStreamerId(): void
}

export function orderForm(form: PurchaseForm, actions: PurchaseActions): TemplateResult {
  // Handles both the main button and the Enter key. Without `preventDefault` the browser would
  // submit the form itself and leave the page.
  const submit = (event: Event) => {
    event.preventDefault()
    void form.confirmPurchase()
  }
  // `inert` locks the fields while a step runs, and `novalidate` leaves the error messages to
  // `PurchaseForm`. Letter texts survive a change of platform that hides their fields, since they
  // stay in the draft.
  return html`
    ${orderedProduct(form, actions)}
    <form class="order-form" id="order-form" novalidate .inert=${form.busy !== ''} @submit=${submit}>
      ${platformSection(form)} ${form.needsLetter ? letterSection(form, actions) : nothing} ${emailSection(form)}
      <section>
        <h3>${i18n.t('shop.paymentMethod')}</h3>
        ${choices<PaymentMethod>({
          name: 'payment_method',
          label: i18n.t('shop.paymentMethod'),
          options: [
            ['alipay', i18n.t('shop.alipay')],
            ['wechatpay', i18n.t('shop.wechatPay')],
          ],
          chosen: form.draft.paymentMethod,
          choose: method => form.edit('paymentMethod', method),
        })}
      </section>
    </form>
  `
}

/** Shows the ordered product. Its name is for screen readers only, since it is also the window's title. */
function orderedProduct({ product }: PurchaseForm, actions: PurchaseActions): TemplateResult {
  const address = coverOf(product)
  return html`
    <div class="order-product">
      ${address ? html`<img src=${address} alt="" @error=${coverErrorHandler(address, actions.redraw)}>` : nothing}
      <strong class="visually-hidden">${product.product_name}</strong>
      <span>${getPriceDisplay(product)}</span>
      ${product.product_desc ? html`<p class="product-text">${product.product_desc}</p>` : nothing}
    </div>
  `
}

function platformSection(form: PurchaseForm): TemplateResult {
  const { includesAuthorization } = pricingOf(form.product)
  // The hint is visible only if the chosen platform needs a letter.
  const hint = i18n.t(includesAuthorization ? 'shop.samePriceEverywhere' : 'shop.letterPlatforms')
  return html`
    <section>
      <h3>${i18n.t('shop.platform')}</h3>
      ${choices<Platform>({
        name: 'platform',
        label: i18n.t('shop.platform'),
        options: [
          ['other', i18n.t('shop.otherPlatform')],
          ['抖音', '抖音'],
          ['TT语音', 'TT语音'],
        ],
        chosen: form.draft.platform,
        choose: platform => form.edit('platform', platform),
        priceOf: platform => yuan(priceOn(form.product, platform)),
      })}
      ${form.needsLetter ? html`<p class="field-hint is-full">${hint}</p>` : nothing}
    </section>
  `
}

interface Choices<Value> {
  readonly name: string
  readonly label: string
  readonly options: readonly (readonly [value: Value, text: string])[]
  readonly chosen: Value
  readonly choose: (value: Value) => void
  /** Returns the price shown beside an option. */
  readonly priceOf?: (value: Value) => string
}

/**
 * The browser changes `checked` on a click without lit-html noticing, so `live` compares with the
 * real state of the radio button instead of the last drawn value. With 'alipay' chosen, the two
 * payment options get true and false. Without `priceOf`, no price is drawn.
 */
function choices<Value extends string>(group: Choices<Value>): TemplateResult {
  const { name, label, options, chosen, choose, priceOf } = group
  return html`
    <div class="choices" role="radiogroup" aria-label=${label}>
      ${options.map(
        ([value, text]) => html`
          <label><input type="radio" name=${name} value=${value} .checked=${live(chosen === value)}
            @change=${() => choose(value)}>${text}${priceOf && html`<span class="choice-price">${priceOf(value)}</span>`}</label>
        `,
      )}
    </div>
  `
}

/**
 * The streamer name must be filled in before the order goes on, while the party name may stay
 * empty and so has no id in `PurchaseField`.
 */
function letterSection(form: PurchaseForm, actions: PurchaseActions): TemplateResult {
  return html`
    <section>
      <h3>${i18n.t('shop.letterDetails')}</h3>
      <div class="field">
        <label for="input-streamer-name">${i18n.t('shop.streamerName')}</label>
        <input class="input" id="input-streamer-name" placeholder=${i18n.t('shop.streamerNamePlaceholder')}
          .value=${live(form.draft.streamerName)} @input=${inputHandler(form, 'streamerName')}>
        <p class="field-hint">${i18n.t('shop.streamerNameHint')}</p>
      </div>
      ${streamerIdField(form, actions)}
      <div class="field is-full">
        <label for="input-party-name">${i18n.t('shop.partyName')}</label>
        <input class="input" id="input-party-name" placeholder=${i18n.t('shop.partyNamePlaceholder')}
          .value=${live(form.draft.partyName)} @input=${inputHandler(form, 'partyName')}>
      </div>
    </section>
  `
}

/**
 * Leaving the field schedules an ID check and entering it runs `enterStreamerId`, whatever the
 * platform. The hint, the guide link and the check result appear only for '抖音', the one platform
 * where `PurchaseForm` insists on an ID.
 */
function streamerIdField(form: PurchaseForm, actions: PurchaseActions): TemplateResult {
  const { streamerIdVerifier, draft } = form
  const isDouyin = draft.platform === '抖音'
  const placeholder = i18n.t(isDouyin ? 'shop.douyinIdPlaceholder' : 'shop.streamerIdPlaceholder')
  return html`
    <div class="field">
      <label for="input-streamer-id">${i18n.t(isDouyin ? 'shop.douyinId' : 'shop.streamerId')}</label>
      <input class="input" id="input-streamer-id" placeholder=${placeholder} .value=${live(draft.streamerId)}
        @input=${inputHandler(form, 'streamerId')} @focus=${actions.enterStreamerId}
        @blur=${() => streamerIdVerifier.scheduleCheck()}>
      ${
        isDouyin
          ? html`
              <p class="field-hint">${i18n.t('shop.douyinIdHint')} ${guideLink(actions)}</p>
              ${streamerIdHint(streamerIdVerifier.hint)}
            `
          : nothing
      }
    </div>
  `
}

/** Renders the link to the guide, without line breaks around it: the surrounding hint would show them. */
function guideLink({ showGuide }: PurchaseActions): TemplateResult {
  // `type="button"` keeps a click from submitting the order form around it.
  return html`<button class="link" type="button" title=${i18n.t('shop.douyinIdGuide')}
    @click=${showGuide}>${i18n.t('shop.howToFind')}</button>`
}

/** Shows the result of the ID check. An emoji at the beginning of the text is replaced by an icon. */
function streamerIdHint({ text, kind }: StreamerIdHint): TemplateResult {
  const [, emoji = '', words] = /^(\p{Extended_Pictographic}\uFE0F?)?(.*)$/u.exec(text) ?? []
  // The paragraph stays in place even without text, since screen readers announce changes within
  // an existing status element.
  return html`
    <p class="check-hint" data-kind=${kind} role="status">${text ? html`<span class="icon">${emoji}</span>${words}` : nothing}</p>
  `
}

function emailSection(form: PurchaseForm): TemplateResult {
  const { draft, isSendingCode, isVerifyingCode, isCodeSent, purchaseEmailVerified } = form
  // A proved address leads straight on to the order: `confirmPurchase` finds the address verified
  // and sends no second request for the code. After a refused code nothing more happens here, as
  // `PurchaseForm` has already shown the reason.
  const verify = async () => {
    if (await form.verifyPurchaseEmailCode()) await form.confirmPurchase()
  }
  // Sending is tested first because an earlier code still counts as sent while a new one is
  // requested. A resend thus shows 'shop.sending', then 'shop.resend' again.
  const send = isSendingCode ? 'shop.sending' : isCodeSent ? 'shop.resend' : 'shop.sendCode'
  // A verified address is locked, and an address of the user's account needs no button for a code.
  // Editing the address drops the sent code, which also hides the code field.
  return html`
    <section class="field-group">
      <h3>${i18n.t('shop.email')}</h3>
      <div class="input-line">
        <input class="input" id="input-email" type="email" placeholder=${i18n.t('shop.emailPlaceholder')}
          aria-label=${i18n.t('shop.email')} ?disabled=${purchaseEmailVerified} .value=${live(draft.email)}
          @input=${inputHandler(form, 'email')}>
        ${
          form.isOfAccount
            ? nothing
            : html`
                <button class="btn" type="button" ?disabled=${isSendingCode || purchaseEmailVerified}
                  @click=${() => form.sendPurchaseEmailCode()}>${i18n.t(send)}</button>
              `
        }
      </div>
      ${
        isCodeSent
          ? html`
              <div class="input-line">
                <input class="input" id="input-email-code" autocomplete="one-time-code"
                  placeholder=${i18n.t('shop.emailCode')} aria-label=${i18n.t('shop.emailCode')}
                  .value=${live(draft.emailCode)} @input=${inputHandler(form, 'emailCode')}>
                <button class="btn" type="button" ?disabled=${isVerifyingCode} @click=${verify}>
                  ${i18n.t(isVerifyingCode ? 'shop.verifying' : 'shop.verifyEmail')}
                </button>
              </div>
            `
          : nothing
      }
      ${emailStatus(form.emailStatus)}
    </section>
  `
}

/**
 * The neutral kind '' gets no icon, as for the initial request to verify the address.
 */
function emailStatus({ text, kind }: EmailStatus): TemplateResult {
  return html`
    <p class="check-hint is-full" data-kind=${kind} role="status">${kind ? html`<span class="icon"></span>` : nothing}${text}</p>
  `
}

/**
 * Stores the text exactly as typed; `PurchaseForm` trims it only when using it. If the draft were
 * trimmed here, a redraw would remove a space that the buyer has just typed between two words.
 * Platform and payment method are excluded because their radio buttons pass typed values.
 */
function inputHandler(form: PurchaseForm, member: Exclude<keyof PurchaseDraft, 'platform' | 'paymentMethod'>) {
  return (event: Event) => form.edit(member, (event.target as HTMLInputElement).value)
}

export function orderFooter(form: PurchaseForm, actions: PurchaseActions): TemplateResult {
  // Uses the same `priceOn` as the platform options, so the total agrees with the price beside the
  // chosen one. An empty sum hides both price lines.
  const sum = yuan(priceOn(form.product, form.draft.platform))
  // The label is 'shop.confirmPayment' before a code is sent, 'shop.verifyAndPay' while a sent
  // code is unproved, and 'shop.confirmPayment' again afterwards. During a step, `form.busy`
  // replaces it.
  const next = form.isCodeSent && !form.purchaseEmailVerified ? 'shop.verifyAndPay' : 'shop.confirmPayment'
  // The footer lies outside the form element, so the main button refers to it by the id
  // "order-form" and needs its own `disabled`, as `inert` doesn't reach it. Cancel remains usable
  // during a step.
  return html`
    <div class="order-total">
      ${
        sum &&
        html`
          <span>${i18n.t('shop.price')} ${sum}${form.needsLetter ? i18n.t('shop.letterIncluded') : ''}</span>
          <span>${i18n.t('shop.sumDue')} <strong>${sum}</strong></span>
        `
      }
    </div>
    <button class="btn btn-ghost" type="button" @click=${actions.close}>${i18n.t('dialog.cancel')}</button>
    <button class="btn btn-primary btn-confirm" type="submit" form="order-form" ?disabled=${form.busy !== ''}
      aria-busy=${form.busy !== ''}>${form.busy || i18n.t(next)}</button>
  `
}
