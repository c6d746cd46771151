/*
 * Turns the current stage of a delivery into the content and footer of the shop's delivery window.
 * deliveryView picks the function for the stage's kind and puts its image and text into a common
 * frame. Nothing here keeps state: a stage is a plain object, and buttons and image errors report
 * back through DeliveryActions, whose owner decides what is shown next. Handlers that replace a
 * stage pass the one they were rendered for, so a late event can't overwrite a newer stage.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { PaymentInfo, ShopProduct } from '../../../../shared/shop.ts'
import { icon } from '../../components/icon.ts'
import { i18n } from '../../services/i18n.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import type { ExternalDownloadInfo } from './cloud-disk.ts'
import type { DownloadEnd, DownloadProgress } from './model-downloads.ts'
import { coverErrorHandler, coverOf, coverPlaceholder } from './product-cover.ts'
import type { ShownProduct } from './purchase-records.ts'
import { isFree, yuan } from './shop-pricing.ts'

/**
 * The ends of a download are used as stages directly, except "delivered", which is replaced by a
 * stage that also says whether a letter is needed.
 */
export type DeliveryStage =
  PaymentStage | DownloadStage | DeliveredStage | Exclude<DownloadEnd, { readonly kind: 'delivered' }>

export interface PaymentStage {
  readonly kind: 'payment'
  readonly payment: PaymentInfo
  /** Address of the QR code image. Empty when it can't be shown. */
  readonly code: string
  /**
   * Adds a note about the letter to the platform's name, so it has no effect when the payment
   * names no platform.
   */
  readonly withLetter: boolean
  readonly status: 'pending' | 'success' | 'expired'
}

export interface DownloadStage {
  readonly kind: 'download'
  /**
   * Supplies both the percentage for the bar and the cover and the text below them.
   */
  readonly progress: DownloadProgress
}

interface DeliveredStage {
  readonly kind: 'delivered'
  /** True when the user must file a letter on the platform that the model was ordered for. */
  readonly needsLetter: boolean
}

export interface DeliveredOrder {
  readonly product: ShownProduct
  /** True when an earlier purchase is downloaded again, false for a payment. */
  readonly isRepeated: boolean
}

type FailedStage = Extract<DownloadEnd, { readonly kind: 'failed' }>

/**
 * Where the user goes from the delivered stage: to the models, or to the page for getting the
 * letter.
 */
export type NextPage = 'models' | 'douyin'

interface DeliveryActions {
  /** Shows `next` if the window still shows `shown`: an image may fail to load after its stage has ended. */
  replace(shown: DeliveryStage, next: DeliveryStage): void
  close(): void
  leaveFor(page: NextPage): void
}

interface DeliveryParts {
  readonly image: TemplateResult
  readonly text: TemplateResult
  readonly footer: TemplateResult
}

/** Renders a stage of the delivery. The image stays at the same position in all stages. */
export function deliveryView(actions: DeliveryActions, order: DeliveredOrder, stage: DeliveryStage) {
  const { image, text, footer } = partsOf(actions, order, stage)
  const content = html`<div class="payment-picture">${image}</div><div class="payment-text">${text}</div>`
  return { content, footer }
}

/**
 * Has no default case, so that in strict mode TypeScript reports a new kind of stage that isn't
 * handled here.
 */
function partsOf(actions: DeliveryActions, order: DeliveredOrder, stage: DeliveryStage): DeliveryParts {
  switch (stage.kind) {
    case 'payment':
      return payment(actions, order.product, stage)
    case 'download':
      return download(actions, order, stage)
    case 'delivered':
      return delivered(actions, order, stage)
    case 'cloud-disk':
      return cloudDisk(actions, order, stage.info)
    case 'failed':
      return failed(actions, order.product, stage)
  }
}

/**
 * Shows the same layout for pending, paid and expired orders, and leaves out the ways to pay once
 * they no longer apply. A free order never shows them, even while it is pending.
 */
function payment(actions: DeliveryActions, product: ShopProduct, stage: PaymentStage): DeliveryParts {
  const { payment_method, amount, order_id, out_trade_no, pay_url = '', platform, shownPrice } = stage.payment
  const isAlipay = payment_method === 'alipay'
  const method = i18n.t(isAlipay ? 'shop.alipay' : 'shop.wechat')
  const pay = () => openExternalUrl(pay_url)
  const [sum, shownSum] = [yuan(amount), yuan(shownPrice)]
  // Compares the formatted prices, as the user sees them. If either is empty there is nothing to
  // compare, and no warning appears.
  const isOtherPrice = sum !== '' && shownSum !== '' && sum !== shownSum
  const isFreeOrder = isFree(amount)
  // A free order has its own wording: with the status "success" it reads shop.freeConfirmed
  // instead of shop.paymentSuccess.
  const statusText = (isFreeOrder ? freeStatusTexts : statusTexts)[stage.status]
  // Runs when the QR code fails to load. The copy with an empty code makes the next render show
  // the text without a code, or the cover for a free order.
  const hideCode = () => actions.replace(stage, { ...stage, code: '' })
  // Hide the ways to pay when the order is free or paid, or has expired
  const whileOpen = (view: TemplateResult) => (stage.status === 'pending' && !isFreeOrder ? view : nothing)
  // The message stays after the payment has ended, but the button to pay in the browser disappears
  // with the pending status.
  const noCode = html`
    ${i18n.t('shop.noPaymentCode')}
    ${whileOpen(html`<button class="btn" type="button" @click=${pay}>${i18n.t('shop.openPayment')}</button>`)}
  `
  return {
    image: stage.code
      ? html`<img class="payment-code" src=${stage.code} alt=${i18n.t('shop.paymentCode', { method })} @error=${hideCode}>`
      : isFreeOrder
        ? cover(actions, stage, product, '')
        : noCode,
    text: html`
      ${sum ? html`<p class="dialog-message">${i18n.t('shop.amountDue')}</p>` : nothing}
      <p class="payment-sum">
        <strong class="payment-amount">${sum}</strong>
        ${platform ? html`<span class="field-hint">${orderedFor(platform, stage.withLetter)}</span>` : nothing}
      </p>
      ${isOtherPrice ? whileOpen(otherPrice(shownSum)) : nothing}
      <p class="field-hint">${product.product_name}</p>
      <p class="field-hint">${i18n.t('shop.orderNumber', { number: order_id || out_trade_no || '' })}</p>
      ${whileOpen(html`
        <p class="dialog-message">${i18n.t('shop.scanWith')}<strong>${method}</strong>${i18n.t('shop.toScan')}</p>
        ${
          isAlipay
            ? html`<p class="dialog-message">${i18n.t('shop.orHere')} <button class="link" type="button" @click=${pay}>${i18n.t('shop.clickHere')}</button> ${i18n.t('shop.toPayInBrowser')}</p>`
            : nothing
        }
      `)}
      <p class="payment-status" id="payment-status" data-status=${stage.status} role="status">
        <span class="icon" aria-hidden="true">${statusIcons[stage.status]}</span>${i18n.t(statusText)}
      </p>
      ${
        stage.status === 'expired' && !isFreeOrder
          ? html`<p class="field-hint">${i18n.t('shop.perhapsPaid')}</p>`
          : nothing
      }
    `,
    footer: html`
      <button class="btn" id="btn-cancel-payment" type="button" @click=${() => actions.close()}>
        ${i18n.t('shop.cancelPayment')}
      </button>
    `,
  }
}

/** Warns that the shop has changed the price since the order form showed it. */
function otherPrice(price: string): TemplateResult {
  // Shows the price from the order form, while the amount above it is the one that is due now.
  return html`<p class="field-error">${icon('triangle-alert')}${i18n.t('shop.otherPrice', { price })}</p>`
}

function orderedFor(platform: string, withLetter: boolean): string {
  // Only "other" is translated. Any other platform appears under the name that the payment
  // carries.
  const name = platform === 'other' ? i18n.t('shop.otherPlatform') : platform
  return withLetter ? name + i18n.t('shop.letterIncluded') : name
}

/**
 * The keys of this table and the two below must match the values of PaymentStage.status, which is
 * used to look them up.
 */
const statusIcons = { pending: '⏳', success: '✅', expired: '⏰' } as const
const statusTexts = {
  pending: 'shop.paymentPending',
  success: 'shop.paymentSuccess',
  expired: 'shop.paymentExpired',
} as const
const freeStatusTexts = {
  pending: 'shop.freePending',
  success: 'shop.freeConfirmed',
  expired: 'shop.freeExpired',
} as const

/**
 * Shows the progress in three places from one number: at 40 the bar is 40% wide, aria-valuenow is
 * 40 and the upper cover gets "--at: 40%". A download after a payment has no footer button.
 */
function download(actions: DeliveryActions, order: DeliveredOrder, stage: DownloadStage): DeliveryParts {
  const { product, isRepeated } = order
  const { percent, text } = stage.progress
  const title = i18n.t('shop.downloading')
  return {
    image: html`${cover(actions, stage, product, '📥')}${cover(actions, stage, product, '', percent)}`,
    text: html`
      <h3>${title}</h3>
      <div class="progress" role="progressbar" aria-label=${title} aria-valuenow=${percent}>
        <div class="progress-fill" id="download-progress-fill" style="width: ${percent}%"></div>
      </div>
      <p class="dialog-message" id="download-progress-text" role="status">${text}</p>
    `,
    // This button only shows why the window can't be closed now
    footer: isRepeated
      ? html`
          <button class="btn btn-ghost" id="btn-cancel-download" type="button" aria-disabled="true"
            @click=${() => actions.close()}>${i18n.t('dialog.cancel')}</button>
        `
      : html``,
  }
}

/**
 * Both variants share the cover with confetti. They differ in whether the user is finished or
 * still has to get a letter.
 */
function delivered(actions: DeliveryActions, order: DeliveredOrder, stage: DeliveredStage): DeliveryParts {
  const { product, isRepeated } = order
  const image = html`
    ${cover(actions, stage, product, '')}<img class="payment-party" src="assets/confetti.svg" alt="🎉">
  `
  // Without a letter there is one way on, to the models. The heading tells a repeated download
  // from a purchase.
  if (!stage.needsLetter) {
    return {
      image,
      text: html`
        <h3>${i18n.t(isRepeated ? 'shop.downloaded' : 'shop.bought')}</h3>
        <p class="dialog-message">${i18n.t('shop.modelIsThere')}</p>
      `,
      footer: html`
        <button class="btn btn-primary btn-timed" type="button" @click=${() => actions.leaveFor('models')}>
          ${i18n.t('shop.showModel')}
        </button>
      `,
    }
  }
  // The letter can be put off: the first button leads to the models, the highlighted one to the
  // page for the letter.
  return {
    image,
    text: html`
      <h3>${i18n.t('shop.boughtWithLetter')}</h3>
      <strong>${icon('list', '📋')} ${i18n.t('shop.nextSteps')}</strong>
      <ol class="payment-steps">${letterSteps.map(step => html`<li>${i18n.t(step)}</li>`)}</ol>
    `,
    footer: html`
      <button class="btn btn-ghost" type="button" @click=${() => actions.leaveFor('models')}>
        ${i18n.t('shop.later')}
      </button>
      <button class="btn btn-primary" type="button" @click=${() => actions.leaveFor('douyin')}>
        ${i18n.t('shop.getLetter')}
      </button>
    `,
  }
}

/**
 * Shown as a numbered list, so the order here is the order of the steps for the user.
 */
const letterSteps = ['shop.letterStep1', 'shop.letterStep2', 'shop.letterStep3', 'shop.letterStep4']

/**
 * Ends a delivery that the launcher can't download itself: the user gets the link and the code to
 * fetch the file. Without a link, an error and a plain close button take the place of the copy and
 * open buttons.
 */
function cloudDisk(actions: DeliveryActions, order: DeliveredOrder, info: ExternalDownloadInfo): DeliveryParts {
  const { product, isRepeated } = order
  const { url, fileName, extractCode } = info
  // One provider arrives as an identifier and gets a translated name. Others are shown as they
  // come.
  const provider = info.provider === 'baidu_pan' ? i18n.t('shop.baiduDisk') : info.provider
  // Uses || so that empty names are skipped as well: an empty product_name falls back to the
  // character's name, then to a general text.
  const name = product.product_name || product.character_name || i18n.t('shop.boughtModel')
  return {
    image: html`<img src="assets/spot-link.svg" alt="">`,
    text: html`
      <h3>${i18n.t(isRepeated ? 'shop.fetchFromDiskAgain' : 'shop.fetchFromDisk')}</h3>
      <p class="dialog-message"><strong>${name}</strong> · ${provider}</p>
      <p class="dialog-message">${i18n.t('shop.fetchFromDiskHelp')}</p>
      <dl class="detail-list">
        ${detail('shop.file', fileName)} ${detail('shop.link', url, 'is-copied')}
        ${detail('shop.extractCode', extractCode, 'is-copied')}
      </dl>
      ${url ? nothing : html`<p class="field-error">${icon('circle-x')}${i18n.t('shop.noDiskLink')}</p>`}
    `,
    footer: url
      ? html`
          <button class="btn btn-ghost" type="button" @click=${() => actions.close()}>${i18n.t('dialog.close')}</button>
          <button class="btn" type="button" @click=${() => copyLink(url)}>${i18n.t('shop.copyLink')}</button>
          <button class="btn btn-primary" type="button" @click=${() => openExternalUrl(url)}>
            ${i18n.t('shop.openInBrowser')}
          </button>
        `
      : closeButton(actions),
  }
}

/**
 * Leaves out the label together with an empty value, so an unknown file name or code leaves no
 * blank row.
 */
function detail(name: string, value: string, className = ''): TemplateResult {
  return value ? html`<dt>${i18n.t(name)}</dt><dd class=${className}>${value}</dd>` : html``
}

/**
 * Both outcomes are handled in the same call, so a refused clipboard ends in a warning instead of
 * an unhandled rejection.
 */
async function copyLink(url: string): Promise<void> {
  await navigator.clipboard.writeText(url).then(
    () => showSuccess(i18n.t('shop.linkCopied')),
    () => showWarning(i18n.t('shop.linkNotCopied')),
  )
}

/**
 * Chooses the advice by the reason of the failure. A model that wasn't found and is delisted too
 * gets none, since it can't be bought again. A delisted one that failed otherwise still gets the
 * advice to try again.
 */
function failed(actions: DeliveryActions, product: ShownProduct, { reason, isNotFound }: FailedStage): DeliveryParts {
  const advice = isNotFound ? 'shop.buyAgainAfterRefund' : 'shop.tryAgainInShop'
  return {
    image: html`<img src="assets/spot-cloud.svg" alt="❌">`,
    text: html`
      <h3>${i18n.t('shop.downloadFailed')}</h3>
      <p class="dialog-message"><strong>${reason}</strong></p>
      ${isNotFound && product.isDelisted ? nothing : html`<p class="dialog-message">${i18n.t(advice)}</p>`}
    `,
    footer: closeButton(actions),
  }
}

/**
 * The only button when nothing but closing is left: after a failure, or for a cloud disk without a
 * link.
 */
function closeButton(actions: DeliveryActions): TemplateResult {
  return html`<button class="btn" type="button" @click=${() => actions.close()}>${i18n.t('dialog.close')}</button>`
}

/** Renders the model's cover. With `percent`, only this part of the image is visible. */
function cover(actions: DeliveryActions, stage: DeliveryStage, product: ShopProduct, alt: string, percent?: number) {
  const address = coverOf(product)
  // The download stage draws two covers on top of each other. Without an address, only the one
  // without percent becomes a placeholder, so that it doesn't appear twice.
  if (!address) return percent === undefined ? coverPlaceholder('payment-model') : html``
  // Replaces the stage with itself to force a new render, in which coverOf is asked for an address
  // again.
  const onError = coverErrorHandler(address, () => actions.replace(stage, stage))
  // Tests for undefined because 0 is a valid percentage: a download that has just begun needs
  // "--at: 0%", not a fully visible cover.
  const style = percent === undefined ? nothing : `--at: ${percent}%`
  return html`<img class="payment-model" src=${address} alt=${alt} style=${style} @error=${onError}>`
}
