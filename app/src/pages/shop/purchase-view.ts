import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { PaymentMethod } from '../../../../shared/shop.ts'
import { i18n } from '../../services/i18n.ts'
import { coverOf, loseCover } from './product-cover.ts'
import type { EmailStatus, Platform, PurchaseDraft, PurchaseForm } from './purchase-form.ts'
import { getPriceDisplay, isAuthorizationPlatform, pricingOf, yuan } from './shop-pricing.ts'
import type { StreamerIdHint } from './shop-streamer-id-verify.ts'

interface PurchaseActs {
  redraw(): void
  close(): void
  showGuide(): void
  /** The user comes into the field of the streamer's ID. */
  enterStreamerId(): void
}

export function orderForm(form: PurchaseForm, acts: PurchaseActs): TemplateResult {
  const submit = (event: Event) => {
    event.preventDefault()
    void form.confirmPurchase()
  }
  return html`
    ${orderedProduct(form, acts)}
    <form class="order-form" id="order-form" novalidate @submit=${submit}>
      ${platformSection(form)} ${form.needsLetter ? letterSection(form, acts) : nothing} ${emailSection(form)}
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

/** The window's title has the name already; here it is for those who listen. */
function orderedProduct({ product }: PurchaseForm, acts: PurchaseActs): TemplateResult {
  const address = coverOf(product)
  return html`
    <div class="order-product">
      ${address ? html`<img src=${address} alt="" @error=${loseCover(address, acts.redraw)}>` : nothing}
      <strong class="visually-hidden">${product.product_name}</strong>
      <span>${getPriceDisplay(product)}</span>
      ${product.product_desc ? html`<p class="product-text">${product.product_desc}</p>` : nothing}
    </div>
  `
}

function platformSection(form: PurchaseForm): TemplateResult {
  const { includesAuthorization } = pricingOf(form.product)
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
}

function choices<Value extends string>({ name, label, options, chosen, choose }: Choices<Value>): TemplateResult {
  return html`
    <div class="choices" role="radiogroup" aria-label=${label}>
      ${options.map(
        ([value, text]) => html`
          <label><input type="radio" name=${name} value=${value} .checked=${live(chosen === value)}
            @change=${() => choose(value)}>${text}</label>
        `,
      )}
    </div>
  `
}

function letterSection(form: PurchaseForm, acts: PurchaseActs): TemplateResult {
  return html`
    <section>
      <h3>${i18n.t('shop.letterDetails')}</h3>
      <div class="field">
        <label for="input-streamer-name">${i18n.t('shop.streamerName')}</label>
        <input class="input" id="input-streamer-name" placeholder=${i18n.t('shop.streamerNamePlaceholder')}
          .value=${live(form.draft.streamerName)} @input=${typing(form, 'streamerName')}>
        <p class="field-hint">${i18n.t('shop.streamerNameHint')}</p>
      </div>
      ${streamerIdField(form, acts)}
      <div class="field is-full">
        <label for="input-party-name">${i18n.t('shop.partyName')}</label>
        <input class="input" id="input-party-name" placeholder=${i18n.t('shop.partyNamePlaceholder')}
          .value=${live(form.draft.partyName)} @input=${typing(form, 'partyName')}>
      </div>
    </section>
  `
}

function streamerIdField(form: PurchaseForm, acts: PurchaseActs): TemplateResult {
  const { streamerIdVerifier, draft } = form
  const isDouyin = draft.platform === '抖音'
  const placeholder = i18n.t(isDouyin ? 'shop.douyinIdPlaceholder' : 'shop.streamerIdPlaceholder')
  return html`
    <div class="field">
      <label for="input-streamer-id">${i18n.t(isDouyin ? 'shop.douyinId' : 'shop.streamerId')}</label>
      <input class="input" id="input-streamer-id" placeholder=${placeholder} .value=${live(draft.streamerId)}
        @input=${typing(form, 'streamerId')} @focus=${acts.enterStreamerId}
        @blur=${() => streamerIdVerifier.scheduleCheck()}>
      ${
        isDouyin
          ? html`
              <p class="field-hint">${i18n.t('shop.douyinIdHint')} ${guideLink(acts)}</p>
              ${streamerIdHint(streamerIdVerifier.hint)}
            `
          : nothing
      }
    </div>
  `
}

/** In one piece: the hint around it shows every line break. */
function guideLink({ showGuide }: PurchaseActs): TemplateResult {
  return html`<button class="link" type="button" title=${i18n.t('shop.douyinIdGuide')}
    @click=${showGuide}>${i18n.t('shop.howToFind')}</button>`
}

/** An emoji at the beginning stands where its picture is. */
function streamerIdHint({ text, kind }: StreamerIdHint): TemplateResult {
  const [, emoji = '', words] = /^(\p{Extended_Pictographic}\uFE0F?)?(.*)$/u.exec(text) ?? []
  return html`
    <p class="check-hint" data-kind=${kind} role="status">${text ? html`<span class="icon">${emoji}</span>${words}` : nothing}</p>
  `
}

function emailSection(form: PurchaseForm): TemplateResult {
  const { draft, isSendingCode, isVerifyingCode, isCodeSent, purchaseEmailVerified } = form
  const verify = async () => {
    if (await form.verifyPurchaseEmailCode()) await form.confirmPurchase()
  }
  const send = isSendingCode ? 'shop.sending' : isCodeSent ? 'shop.resend' : 'shop.sendCode'
  return html`
    <section class="field-group">
      <h3>${i18n.t('shop.email')}</h3>
      <div class="input-line">
        <input class="input" id="input-email" type="email" placeholder=${i18n.t('shop.emailPlaceholder')}
          aria-label=${i18n.t('shop.email')} ?disabled=${purchaseEmailVerified} .value=${live(draft.email)}
          @input=${typing(form, 'email')}>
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
                  .value=${live(draft.emailCode)} @input=${typing(form, 'emailCode')}>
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

function emailStatus({ text, kind }: EmailStatus): TemplateResult {
  return html`
    <p class="check-hint is-full" data-kind=${kind} role="status">${kind ? html`<span class="icon"></span>` : nothing}${text}</p>
  `
}

function typing(form: PurchaseForm, member: Exclude<keyof PurchaseDraft, 'platform' | 'paymentMethod'>) {
  return (event: Event) => form.edit(member, (event.target as HTMLInputElement).value)
}

export function orderFooter(form: PurchaseForm, acts: PurchaseActs): TemplateResult {
  const { basePrice, authorizationPrice } = pricingOf(form.product)
  const hasOwnPrice = isAuthorizationPlatform(form.draft.platform)
  const sum = yuan(hasOwnPrice ? authorizationPrice : basePrice)
  const next = form.isCodeSent && !form.purchaseEmailVerified ? 'shop.verifyAndPay' : 'shop.confirmPayment'
  return html`
    <div class="order-total">
      <span>${i18n.t('shop.price')} ${sum}${form.needsLetter ? i18n.t('shop.letterIncluded') : ''}</span>
      <span>${i18n.t('shop.sumDue')} <strong>${sum}</strong></span>
    </div>
    <button class="btn btn-ghost" type="button" @click=${acts.close}>${i18n.t('dialog.cancel')}</button>
    <button class="btn btn-primary btn-confirm" type="submit" form="order-form" ?disabled=${form.busy !== ''}
      aria-busy=${form.busy !== ''}>${form.busy || i18n.t(next)}</button>
  `
}
