import { html, nothing, type TemplateResult } from 'lit-html'
import type { PaymentInfo, ShopProduct } from '../../../../shared/shop.ts'
import { icon } from '../../components/icon.ts'
import { i18n } from '../../services/i18n.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import type { ExternalDownloadInfo } from './cloud-disk.ts'
import type { DownloadEnd, DownloadProgress } from './model-downloads.ts'
import { coverOf, coverPlaceholder, loseCover } from './product-cover.ts'
import { yuan } from './shop-pricing.ts'

export type DeliveryStage =
  PaymentStage | DownloadStage | DeliveredStage | Exclude<DownloadEnd, { readonly kind: 'delivered' }>

export interface PaymentStage {
  readonly kind: 'payment'
  readonly payment: PaymentInfo
  /** Address of the picture to scan; empty when it cannot be shown. */
  readonly code: string
  readonly status: 'pending' | 'success' | 'expired'
}

export interface DownloadStage {
  readonly kind: 'download'
  /** Not right after the payment, but later. */
  readonly isRepeated: boolean
  readonly progress: DownloadProgress
}

interface DeliveredStage {
  readonly kind: 'delivered'
  readonly withLetter: boolean
}

export type NextPage = 'models' | 'douyin'

interface DeliveryActs {
  /** Shows `next` if `shown` still is what the window shows: a picture may fail long after it was wanted. */
  replace(shown: DeliveryStage, next: DeliveryStage): void
  close(): void
  leaveFor(page: NextPage): void
}

interface DeliveryParts {
  readonly picture: TemplateResult
  readonly text: TemplateResult
  readonly footer: TemplateResult
}

/** The picture keeps its place through all stages. */
export function deliveryView(acts: DeliveryActs, product: ShopProduct, stage: DeliveryStage) {
  const { picture, text, footer } = partsOf(acts, product, stage)
  const content = html`<div class="payment-picture">${picture}</div><div class="payment-text">${text}</div>`
  return { content, footer }
}

function partsOf(acts: DeliveryActs, product: ShopProduct, stage: DeliveryStage): DeliveryParts {
  switch (stage.kind) {
    case 'payment':
      return payment(acts, product, stage)
    case 'download':
      return download(acts, product, stage)
    case 'delivered':
      return delivered(acts, product, stage)
    case 'cloud-disk':
      return cloudDisk(acts, product, stage.info)
    case 'failed':
      return failed(acts, stage.reason)
  }
}

function payment(acts: DeliveryActs, product: ShopProduct, stage: PaymentStage): DeliveryParts {
  const { payment_method, amount, order_id, out_trade_no, pay_url = '' } = stage.payment
  const isAlipay = payment_method === 'alipay'
  const method = i18n.t(isAlipay ? 'shop.alipay' : 'shop.wechat')
  const pay = () => openExternalUrl(pay_url)
  const loseCode = () => acts.replace(stage, { ...stage, code: '' })
  // Nobody should pay any more for what is paid or out of date
  const whileOpen = (view: TemplateResult) => (stage.status === 'pending' ? view : nothing)
  return {
    picture: stage.code
      ? html`<img class="payment-code" src=${stage.code} alt=${i18n.t('shop.paymentCode', { method })} @error=${loseCode}>`
      : html`
          ${i18n.t('shop.noPaymentCode')}
          ${whileOpen(html`<button class="btn" type="button" @click=${pay}>${i18n.t('shop.openPayment')}</button>`)}
        `,
    text: html`
      <p class="dialog-message">${i18n.t('shop.amountDue')}</p>
      <strong class="payment-amount">${yuan(amount)}</strong>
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
        <span class="icon" aria-hidden="true">${statusIcons[stage.status]}</span>${i18n.t(statusTexts[stage.status])}
      </p>
      ${stage.status === 'expired' ? html`<p class="field-hint">${i18n.t('shop.perhapsPaid')}</p>` : nothing}
    `,
    footer: html`
      <button class="btn" id="btn-cancel-payment" type="button" @click=${() => acts.close()}>
        ${i18n.t('shop.cancelPayment')}
      </button>
    `,
  }
}

const statusIcons = { pending: '⏳', success: '✅', expired: '⏰' } as const
const statusTexts = {
  pending: 'shop.paymentPending',
  success: 'shop.paymentSuccess',
  expired: 'shop.paymentExpired',
} as const

function download(acts: DeliveryActs, product: ShopProduct, stage: DownloadStage): DeliveryParts {
  const { percent, text } = stage.progress
  const title = i18n.t('shop.downloading')
  return {
    picture: html`${cover(acts, stage, product, '📥')}${cover(acts, stage, product, '', percent)}`,
    text: html`
      <h3>${title}</h3>
      <div class="progress" role="progressbar" aria-label=${title} aria-valuenow=${percent}>
        <div class="progress-fill" id="download-progress-fill" style="width: ${percent}%"></div>
      </div>
      <p class="dialog-message" id="download-progress-text" role="status">${text}</p>
    `,
    // It only says why it cannot be left
    footer: stage.isRepeated
      ? html`
          <button class="btn btn-ghost" id="btn-cancel-download" type="button" aria-disabled="true"
            @click=${() => acts.close()}>${i18n.t('dialog.cancel')}</button>
        `
      : html``,
  }
}

function delivered(acts: DeliveryActs, product: ShopProduct, stage: DeliveredStage): DeliveryParts {
  const picture = html`
    ${cover(acts, stage, product, '')}<img class="payment-party" src="assets/confetti.svg" alt="🎉">
  `
  if (!stage.withLetter) {
    return {
      picture,
      text: html`
        <h3>${i18n.t('shop.bought')}</h3>
        <p class="dialog-message">${i18n.t('shop.modelIsThere')}</p>
      `,
      footer: html`
        <button class="btn btn-primary btn-timed" type="button" @click=${() => acts.leaveFor('models')}>
          ${i18n.t('shop.showModel')}
        </button>
      `,
    }
  }
  return {
    picture,
    text: html`
      <h3>${i18n.t('shop.boughtWithLetter')}</h3>
      <strong>${icon('list', '📋')} ${i18n.t('shop.nextSteps')}</strong>
      <ol class="payment-steps">${letterSteps.map(step => html`<li>${i18n.t(step)}</li>`)}</ol>
    `,
    footer: html`
      <button class="btn btn-ghost" type="button" @click=${() => acts.leaveFor('models')}>
        ${i18n.t('shop.later')}
      </button>
      <button class="btn btn-primary" type="button" @click=${() => acts.leaveFor('douyin')}>
        ${i18n.t('shop.getLetter')}
      </button>
    `,
  }
}

const letterSteps = ['shop.letterStep1', 'shop.letterStep2', 'shop.letterStep3', 'shop.letterStep4']

function cloudDisk(acts: DeliveryActs, product: ShopProduct, info: ExternalDownloadInfo): DeliveryParts {
  const { url, fileName, extractCode } = info
  const provider = info.provider === 'baidu_pan' ? i18n.t('shop.baiduDisk') : info.provider
  const name = product.product_name || product.character_name || i18n.t('shop.boughtModel')
  return {
    picture: html`<img src="assets/spot-link.svg" alt="">`,
    text: html`
      <h3>${i18n.t('shop.fetchFromDisk')}</h3>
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
          <button class="btn btn-ghost" type="button" @click=${() => acts.close()}>${i18n.t('dialog.close')}</button>
          <button class="btn" type="button" @click=${() => copyLink(url)}>${i18n.t('shop.copyLink')}</button>
          <button class="btn btn-primary" type="button" @click=${() => openExternalUrl(url)}>
            ${i18n.t('shop.openInBrowser')}
          </button>
        `
      : closeButton(acts),
  }
}

function detail(name: string, value: string, className = ''): TemplateResult {
  return value ? html`<dt>${i18n.t(name)}</dt><dd class=${className}>${value}</dd>` : html``
}

async function copyLink(url: string): Promise<void> {
  await navigator.clipboard.writeText(url).then(
    () => showSuccess(i18n.t('shop.linkCopied')),
    () => showWarning(i18n.t('shop.linkNotCopied')),
  )
}

function failed(acts: DeliveryActs, reason: string): DeliveryParts {
  return {
    picture: html`<img src="assets/spot-cloud.svg" alt="❌">`,
    text: html`
      <h3>${i18n.t('shop.downloadFailed')}</h3>
      <p class="dialog-message"><strong>${reason}</strong></p>
      <p class="dialog-message">${i18n.t('shop.tryAgainInShop')}</p>
    `,
    footer: closeButton(acts),
  }
}

function closeButton(acts: DeliveryActs): TemplateResult {
  return html`<button class="btn" type="button" @click=${() => acts.close()}>${i18n.t('dialog.close')}</button>`
}

/** With a percentage only as much of it as has arrived. */
function cover(acts: DeliveryActs, stage: DeliveryStage, product: ShopProduct, alt: string, percent?: number) {
  const address = coverOf(product)
  if (!address) return percent === undefined ? coverPlaceholder('payment-model') : html``
  const lose = loseCover(address, () => acts.replace(stage, stage))
  const style = percent === undefined ? nothing : `--at: ${percent}%`
  return html`<img class="payment-model" src=${address} alt=${alt} style=${style} @error=${lose}>`
}
