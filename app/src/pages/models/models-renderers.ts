import { html, nothing, type TemplateResult } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { LazyBlock } from '../../components/lazy-list.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { formatSize } from '../../utils/format.ts'
import type { CardState } from './card-state.ts'
import type { Entries } from './catalog-cache.ts'

/** What cards show of a model in this edition. */
export interface DisplayFlags {
  readonly showProductName: boolean
  readonly showAuthor: boolean
  readonly showPaidLabel: boolean
  readonly isCN: boolean
}

export function getModelsFeatureFlags(): DisplayFlags {
  return {
    showProductName: features.isEnabled('showProductName'),
    showAuthor: features.isEnabled('showAuthor'),
    showPaidLabel: features.isEnabled('showPaidLabel'),
    isCN: features.isCN(),
  }
}

export type CardOf = (entry: ModelCatalogEntry, flags: DisplayFlags) => unknown

/** For a card that is rendered completely at once, outside a lazy list. */
const fullBlock: LazyBlock = { detail: 'full', observe() {} }

/** Renders the first `count` cards, in sections for encrypted and plain models. */
export function modelSections(models: Entries, count: number, cardOf: CardOf): TemplateResult {
  const flags = getModelsFeatureFlags()
  const encrypted = models.filter(entry => !isPlainModel(entry))
  const plain = models.filter(isPlainModel)
  const section = (title: string, kind: string, entries: Entries) =>
    entries.length === 0
      ? nothing
      : html`
          <h2 class="model-section-title ${kind}"><span>${title}</span></h2>
          ${repeat(
            entries,
            entry => entry.path || entry,
            entry => cardOf(entry, flags),
          )}
        `
  return html`
    ${section(i18n.t('models.encryptedSection'), 'primary', encrypted.slice(0, count))}
    ${section(i18n.t('models.vtsSection'), 'secondary', plain.slice(0, Math.max(0, count - encrypted.length)))}
  `
}

function isPlainModel(entry: ModelCatalogEntry): boolean {
  return entry.source_type === 'plain'
}

export function modelCard(
  entry: ModelCatalogEntry,
  flags: DisplayFlags,
  state: CardState,
  block = fullBlock,
): TemplateResult {
  if (entry.corrupted) return corruptedCard(entry)
  if (isPlainModel(entry)) return plainCard(entry, flags, state, block)
  return flags.isCN ? detailedCard(entry, flags, state, block) : basicCard(entry, flags, state, block)
}

export function corruptedCard(entry: ModelCatalogEntry): TemplateResult {
  const reasons = { 'zh-CN': entry.corrupt_error, 'en-US': entry.corrupt_error_en, 'ja-JP': entry.corrupt_error_ja }
  const reason = reasons[i18n.getLanguage()] || i18n.t('models.fileCorrupted')
  return cardFrame(entry, 'model-corrupted', {
    state: 'idle',
    placeholder: '!',
    name: `${entry.name ?? ''}.dat`,
    badge: html`<span class="model-type-badge danger">${i18n.t('model.corrupted')}</span>`,
    details: html`<div class="model-info danger-text"><strong>${reason}</strong><br />${i18n.t('models.downloadAgain')}</div>`,
  })
}

export function plainCard(
  entry: ModelCatalogEntry,
  flags: DisplayFlags,
  state: CardState,
  block = fullBlock,
): TemplateResult {
  return cardFrame(entry, 'model-plain', {
    state,
    block,
    placeholder: 'VTS',
    name: getModelDisplayName(entry, flags),
    badge: html`<span class="model-type-badge plain">${i18n.t('model.vtsModel')}</span>`,
    details: html`<div class="model-info">${modelLine(entry, flags)} ${flags.showAuthor ? authorLine(entry) : nothing}</div>`,
  })
}

/** Card of an encrypted model in the global edition. */
export function basicCard(
  entry: ModelCatalogEntry,
  flags: DisplayFlags,
  state: CardState,
  block = fullBlock,
): TemplateResult {
  return cardFrame(entry, 'model-encrypted', {
    state,
    block,
    placeholder: 'DAT',
    name: getModelDisplayName(entry, flags),
    badge: encryptedBadge(),
    details: html`
      <div class="model-info">${modelLine(entry, flags)} ${sizeLine(entry)}</div>
      <div class="model-card-tags">${modelsPaidBadge(entry, flags)}</div>
    `,
    resetHint: i18n.t('model.resetCache'),
  })
}

/** Card of an encrypted model in the Chinese edition. */
export function detailedCard(
  entry: ModelCatalogEntry,
  flags: DisplayFlags,
  state: CardState,
  block = fullBlock,
): TemplateResult {
  return cardFrame(entry, 'model-encrypted', {
    state,
    block,
    placeholder: 'DAT',
    name: getModelDisplayName(entry, flags),
    badge: encryptedBadge(),
    details: html`
      <div class="model-status-row">${modelsPaidBadge(entry, flags)}</div>
      <div class="model-info">
        ${modelLine(entry, flags)} ${flags.showAuthor ? authorLine(entry) : nothing} ${sizeLine(entry)}
      </div>
    `,
    resetHint: i18n.t('model.resetCacheHint'),
  })
}

interface CardContent {
  readonly state: CardState
  readonly block?: LazyBlock
  /** Shown when the model has no icon. */
  readonly placeholder: string
  readonly name: string
  readonly badge: TemplateResult
  readonly details: TemplateResult
  /** Tooltip of the reset button. Only encrypted models can be reset. */
  readonly resetHint?: string
}

function cardFrame(entry: ModelCatalogEntry, kind: string, content: CardContent): TemplateResult {
  const { state, block = fullBlock } = content
  const isFull = block.detail === 'full'
  return html`
    <article class="model-card ${kind}${stateClasses[state]}${isFull ? '' : ' is-far'}" data-path=${entry.path}
      ${ref(block.observe)}>${isFull ? cardBody(entry, content) : content.name}</article>
  `
}

function cardBody(entry: ModelCatalogEntry, content: CardContent): TemplateResult {
  const { state, placeholder, name, badge, details, resetHint } = content
  return html`
      <div class="model-card-head">
        ${modelsIcon(entry, placeholder)}
        <div class="model-card-main">
          <div class="model-title-row"><span class="model-name" title=${name}>${name}</span>${badge}</div>
          ${details}
        </div>
        ${stateBadge(state)}
      </div>
      ${
        entry.corrupted
          ? nothing
          : html`<div class="model-actions">
              ${isBeingLaunched(state) ? progressButton(entry, name) : launchButton(entry, name)}
              ${resetHint ? resetButton(entry, name, resetHint) : nothing}
            </div>`
      }
  `
}

const stateClasses: Readonly<Record<CardState, string>> = {
  idle: '',
  launching: ' is-launching',
  asking: ' is-launching',
  live: ' is-live',
}

function isBeingLaunched(state: CardState): boolean {
  return state === 'launching' || state === 'asking'
}

function stateBadge(state: CardState): TemplateResult | typeof nothing {
  switch (state) {
    case 'idle':
      return nothing
    case 'launching':
      return html`<span class="badge badge-launching"><span class="spinner"></span>${i18n.t('launch.launching')}</span>`
    case 'asking':
      return html`<span class="badge badge-launching badge-warning">${i18n.t('launch.clickAllow')}</span>`
    case 'live':
      return html`<span class="badge badge-live">${i18n.t('cp.modelLoaded')}</span>`
  }
}

function modelsIcon({ iconBase64 }: ModelCatalogEntry, placeholder: string): TemplateResult {
  return iconBase64
    ? html`<div class="model-icon-wrap">
        <img class="model-icon-img" src=${iconBase64} alt="" loading="lazy" decoding="async" />
      </div>`
    : html`<div class="model-icon-wrap model-icon-placeholder"><span>${placeholder}</span></div>`
}

export function getModelDisplayName(entry: ModelCatalogEntry, { showProductName }: DisplayFlags): string {
  return (showProductName ? entry.product_name : entry.model_name) || entry.name
}

function modelNameOf(entry: ModelCatalogEntry): string {
  return entry.model_name || entry.name
}

function encryptedBadge(): TemplateResult {
  return html`<span class="model-type-badge encrypted">${i18n.t('models.encryptedModel')}</span>`
}

function modelsPaidBadge({ is_free, metadata }: ModelCatalogEntry, { showPaidLabel }: DisplayFlags) {
  if (!showPaidLabel) return nothing
  return is_free || metadata?.is_free
    ? html`<span class="badge badge-free">${i18n.t('model.free')}</span>`
    : html`<span class="badge badge-paid">${i18n.t('model.paid')}</span>`
}

/** Shows the model's name in VTube Studio, unless the title already is that name. */
function modelLine(entry: ModelCatalogEntry, flags: DisplayFlags): TemplateResult {
  const name = modelNameOf(entry)
  const repeatsTitle = name === getModelDisplayName(entry, flags)
  return html`<span title=${name} ?hidden=${repeatsTitle}>${i18n.t('model.modelName')}: ${name}</span>`
}

function authorLine({ author }: ModelCatalogEntry): TemplateResult {
  const name = author || i18n.t('model.unknown')
  return html`<span title=${name}>${i18n.t('model.author')}: ${name}</span>`
}

function sizeLine({ size }: ModelCatalogEntry): TemplateResult {
  return html`<span>${i18n.t('model.size')}: ${formatSize(size)}</span>`
}

function launchButton({ path }: ModelCatalogEntry, name: string): TemplateResult {
  const launch = i18n.t('model.launch')
  return html`
    <button class="btn btn-primary btn-launch" type="button" data-path=${path} aria-label="${launch} ${name}">
      <span class="icon" aria-hidden="true">▶</span> ${launch}
    </button>
  `
}

function progressButton({ path }: ModelCatalogEntry, name: string): TemplateResult {
  const label = i18n.t('launch.showProgress')
  return html`
    <button class="btn btn-primary btn-launch" type="button" data-path=${path} aria-label="${label}: ${name}">${label}</button>
  `
}

function resetButton(entry: ModelCatalogEntry, name: string, hint: string): TemplateResult {
  const reset = i18n.t('model.resetCache')
  return html`
    <button
      class="btn btn-outline-secondary btn-sm btn-reset"
      type="button"
      data-model=${modelNameOf(entry)}
      title=${hint}
      aria-label="${reset} ${name}"
    >
      <span class="icon" aria-hidden="true">↻</span> ${reset}
    </button>
  `
}
