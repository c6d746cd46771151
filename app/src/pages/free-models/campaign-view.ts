/*
 * Renders a free model as a card and as a detail dialog. What both show depends on offerOf, which
 * is asked again at each rendering, so badge, button text and price follow a purchase or the end
 * of the campaign at the next redraw. The templates start nothing themselves: clicks go to the
 * CampaignActions of the caller, and the dialog does so only after it has closed.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { FreeCampaign } from '../../../../shared/free-models.ts'
import { icon } from '../../components/icon.ts'
import { showModal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { campaignId, campaignTitle, getCountdown, getCoverUrl, lastFreeDay, offerOf, priceText } from './campaign.ts'
import { formatFileSize } from './download-stats.ts'

export interface CampaignActions {
  /** Downloads a model that is bought or free. Opens the shop for other models. */
  getModel(campaign: FreeCampaign): void
  showDetail(campaign: FreeCampaign): void
}

/** Renders the card of a free model. Its image opens the details. */
export function renderCampaignCard(campaign: FreeCampaign, actions: CampaignActions): TemplateResult {
  const offer = offerOf(campaign)
  // False unless the model is on offer. It is an empty text when the last day can't be read, so
  // such a model counts as active but gets no countdown badge.
  const countdown = offer === 'active' && getCountdown(campaign)
  // Includes bought models, which therefore keep the normal look and the download icon even after
  // the campaign has ended.
  const isFree = offer !== 'expired'
  const title = campaignTitle(campaign)
  return html`
    <article class="model-card campaign-card ${isFree ? '' : 'is-expired'}" data-campaign-id=${campaignId(campaign)}>
      <button class="cover-button campaign-cover" type="button" title=${title} @click=${() => actions.showDetail(campaign)}>
        <span class="model-icon-wrap">
          <img class="model-icon-img" src=${getCoverUrl(campaign)} alt="" loading="lazy" @error=${showPlaceholder} />
        </span>
        ${statusBadge(campaign)}
        ${countdown ? html`<span class="badge campaign-countdown">${icon('timer', '⏳')}${countdown}</span>` : nothing}
      </button>
      <div class="model-card-main">
        <div class="model-title-row"><span class="model-name" title=${campaign.product_name || title}>${title}</span></div>
        <div class="model-info"><span>${i18n.t('freeModels.until', { day: lastFreeDay(campaign) })}</span></div>
      </div>
      <div class="model-actions">
        <button class="btn btn-primary btn-launch" type="button" @click=${() => actions.getModel(campaign)}>
          ${isFree ? icon('download', '⬇') : icon('shopping-bag', '🛒')}${actionText(campaign)}
        </button>
      </div>
    </article>
  `
}

export async function showCampaignDetail(campaign: FreeCampaign, actions: CampaignActions): Promise<void> {
  // Resolves once the dialog is gone. Only the main button answers true, so closing by the × never
  // starts a download or opens the shop.
  const wantsIt = await showModal<boolean>({
    content: dialog => html`
      <div class="dialog dialog-campaign" tabindex="-1">
        <img src=${getCoverUrl(campaign)} alt="" @error=${hide} />
        <h2 class="dialog-title">${campaignTitle(campaign)}</h2>
        ${detailList(campaign)}
        <div class="dialog-buttons">
          <button class="btn btn-ghost dialog-close" type="button" title=${i18n.t('freeModels.close')}
            @click=${() => dialog.close(false)}>×</button>
          <button class="btn btn-primary" type="button" @click=${() => dialog.close(true)}>${actionText(campaign)}</button>
        </div>
      </div>
    `,
  })
  if (wantsIt) actions.getModel(campaign)
}

/**
 * Builds the rows of the dialog. The price appears only for an expired campaign, because a bought
 * or active model costs nothing more.
 */
function detailList(campaign: FreeCampaign): TemplateResult {
  const isFree = offerOf(campaign) !== 'expired'
  // Takes the key of a label, not its text. The value must be translated already, or be a template
  // such as the badge.
  const row = (label: string, value: string | TemplateResult) => html`<dt>${i18n.t(label)}</dt><dd>${value}</dd>`
  return html`
    <dl class="detail-list">
      ${row('freeModels.status', statusBadge(campaign))}
      ${row('freeModels.lastDay', lastFreeDay(campaign))}
      ${row('freeModels.fileSize', formatFileSize(campaign.file_size))}
      ${campaign.lock_expressions ? row('freeModels.expressions', i18n.t('freeModels.expressionsLocked')) : nothing}
      ${isFree ? nothing : row('freeModels.price', priceText(campaign))}
    </dl>
  `
}

function statusBadge(campaign: FreeCampaign): TemplateResult {
  const [look, text] = badges[offerOf(campaign)]
  return html`<span class="badge ${look}">${i18n.t(text)}</span>`
}

/**
 * CSS class and text key for each result of offerOf. A new kind of offer needs an entry here and
 * in actionText, otherwise the lookup yields undefined.
 */
const badges = {
  bought: ['badge-free', 'shop.isBought'],
  active: ['badge-free', 'freeModels.free'],
  expired: ['badge-paid', 'freeModels.over'],
} as const

function actionText(campaign: FreeCampaign): string {
  // The price is passed for each kind of offer, so any of these texts may contain it.
  const texts = { bought: 'shop.downloadAgain', active: 'freeModels.download', expired: 'freeModels.buy' }
  return i18n.t(texts[offerOf(campaign)], { price: priceText(campaign) })
}

/** Shows the placeholder for a missing image. Does it once, since the placeholder may be missing too. */
function showPlaceholder({ currentTarget }: Event): void {
  const image = currentTarget as HTMLImageElement
  // The browser returns src as an absolute address, so only its end can be compared with the
  // relative path.
  if (!image.src.endsWith(placeholder)) image.src = placeholder
}
const placeholder = 'assets/placeholder.png'

/**
 * The dialog does without a picture that fails to load, whereas the card needs a placeholder to
 * keep its cover filled.
 */
function hide({ currentTarget }: Event): void {
  ;(currentTarget as HTMLImageElement).hidden = true
}
