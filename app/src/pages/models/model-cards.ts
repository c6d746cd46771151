/*
 * Builds the lit-html templates for the model cards, from catalogue entries and feature switches
 * alone; it keeps no state. A damaged entry gets a card that explains the damage, any other gets
 * one with a launch button. The buttons have no click handlers: they carry `data-path` or
 * `data-model`, and whoever renders the cards has to listen for clicks and read these attributes.
 * Another template fills the place of a card until there are entries to show.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { formatSize } from '../../utils/format.ts'

export function modelCard(entry: ModelCatalogEntry, isLive: boolean): TemplateResult {
  // The check for damage comes first, so a damaged model never gets a launch button, and `isLive`
  // has no effect on its card.
  return entry.corrupted ? damagedCard(entry) : usableCard(entry, isLive)
}

function usableCard(entry: ModelCatalogEntry, isLive: boolean): TemplateResult {
  // Every other `source_type` is treated as encrypted, and so brings the size, the reset button
  // and, if switched on, the price.
  const isPlain = entry.source_type === 'plain'
  // The switch picks one field, and an empty one falls back to `name`, not to the other field.
  // With the switch on, an empty `product_name`, `model_name` "b" and `name` "c", the title is
  // "c".
  const name = (features.isEnabled('showProductName') ? entry.product_name : entry.model_name) || entry.name
  // Kept apart from the title, because the reset button needs the model name in `data-model` even
  // while the card shows a product name.
  const modelName = entry.model_name || entry.name
  const launch = i18n.t('model.launch')
  return html`
    <article
      class="model-card ${isPlain ? 'model-plain' : 'model-encrypted'} ${isLive ? 'is-live' : ''}"
      data-path=${entry.path}
    >
      <div class="model-card-head">
        ${portrait(entry, isPlain ? 'VTS' : 'DAT')}
        <div class="model-card-main">
          <div class="model-title-row">
            <span class="model-name" title=${name}>${name}</span>
            ${
              isPlain
                ? html`<span class="model-type-badge plain">${i18n.t('model.vtsModel')}</span>`
                : html`<span class="model-type-badge encrypted">${i18n.t('models.encryptedModel')}</span>`
            }
          </div>
          ${!isPlain && features.isEnabled('showPaidLabel') ? priceRow(entry) : nothing}
          <div class="model-info">
            <span>${i18n.t('model.modelName')}: ${modelName}</span>
            ${features.isEnabled('showAuthor') ? html`<span>${i18n.t('model.author')}: ${entry.author || i18n.t('model.unknown')}</span>` : nothing}
            ${isPlain ? nothing : html`<span>${i18n.t('model.size')}: ${formatSize(entry.size)}</span>`}
          </div>
        </div>
        ${isLive ? html`<span class="badge badge-live">${i18n.t('cp.modelLoaded')}</span>` : nothing}
      </div>
      <div class="model-actions">
        <button class="btn btn-primary btn-launch" type="button" data-path=${entry.path} aria-label="${launch} ${name}">
          <span class="icon">▶</span> ${launch}
        </button>
        ${isPlain ? nothing : resetButton(modelName)}
      </div>
    </article>
  `
}

function priceRow({ is_free, metadata }: ModelCatalogEntry): TemplateResult {
  // Either flag is enough. Without `metadata` the optional chaining gives undefined, so the badge
  // says paid unless `is_free` itself is set.
  const isFree = is_free || metadata?.is_free
  return html`
    <div class="model-status-row">
      ${
        isFree
          ? html`<span class="badge badge-free">${i18n.t('model.free')}</span>`
          : html`<span class="badge badge-paid">${i18n.t('model.paid')}</span>`
      }
    </div>
  `
}

function resetButton(modelName: string): TemplateResult {
  // Just the tooltip differs between the editions; the label on the button is the same in both.
  const hint = features.isCN() ? i18n.t('model.resetCacheHint') : i18n.t('model.resetCache')
  return html`
    <button class="btn btn-outline-secondary btn-sm btn-reset" type="button" data-model=${modelName} title=${hint}>
      <span class="icon">↻</span> ${i18n.t('model.resetCache')}
    </button>
  `
}

/** These texts follow the edition, as the reason does that the backend gives. */
function damagedCard(entry: ModelCatalogEntry): TemplateResult {
  // An empty reason gives way to the fixed text, not to the reason in the other language: without
  // `corrupt_error_en` the card says "File corrupted" even if `corrupt_error` is filled.
  const [reason, advice] = features.isCN()
    ? [entry.corrupt_error || '文件损坏', '请从购买模型的地方重新下载并安装']
    : [entry.corrupt_error_en || 'File corrupted', 'Please re-download and install from where you purchased the model']
  return html`
    <article class="model-card model-corrupted" data-path=${entry.path}>
      <div class="model-card-head">
        ${portrait(entry, 'ERR')}
        <div class="model-card-main">
          <div class="model-title-row">
            <span class="model-name">${entry.name}.dat</span>
            <span class="model-type-badge danger">${i18n.t('model.corrupted')}</span>
          </div>
          <div class="model-info danger-text"><strong>${reason}</strong><br />${advice}</div>
        </div>
      </div>
    </article>
  `
}

function portrait({ iconBase64 }: ModelCatalogEntry, placeholder: string): TemplateResult {
  // The value becomes `src` unchanged, so it has to be a complete URL that an image can load, not
  // bare base64 data. A missing or empty one shows the placeholder letters.
  return iconBase64
    ? html`<div class="model-icon-wrap">
        <img class="model-icon-img" src=${iconBase64} alt="" loading="lazy" decoding="async" />
      </div>`
    : html`<div class="model-icon-wrap model-icon-placeholder"><span>${placeholder}</span></div>`
}

/** Has the size of a card, so that nothing jumps when the scan is done. */
export function cardToCome(): TemplateResult {
  // Hidden from screen readers, since the grey boxes have nothing to tell. It also has no
  // `data-path`, so it can't be taken for a real model.
  return html`
    <div class="model-card" aria-hidden="true">
      <div class="model-icon-wrap skeleton"></div>
      <div class="model-card-main">
        <div class="skeleton model-line-to-come"></div>
        <div class="skeleton model-line-to-come"></div>
      </div>
      <div class="model-actions"><div class="skeleton model-button-to-come"></div></div>
    </div>
  `
}
