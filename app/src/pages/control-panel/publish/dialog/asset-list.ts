/*
 * Renders the asset part of the publish dialog from the rows that the form supplies. A change in a
 * select goes straight to the form's `AssetChoices`, and the next render reads the rule back from
 * new rows. The templates keep no state of their own.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { i18n } from '../../../../services/i18n.ts'
import type { AssetPublishRule, RuntimeProtection } from '../assets/protection.ts'
import type { AssetRow } from './asset-choices.ts'
import type { PublishForm } from './publish-form.ts'

/** Lists the package's assets, and lets the creator choose which are encrypted. */
export function assetList(form: PublishForm): TemplateResult {
  const rows = form.assetRows()
  return html`
    <div class="publish-assets">
      <span class="field-label">${i18n.t('publish.assets')}</span>
      ${rows.length === 0 ? html`<p class="field-hint">${i18n.t('publish.noAssets')}</p>` : nothing}
      ${repeat(
        rows,
        ({ assetId }) => assetId,
        row => assetRow(row, form),
      )}
    </div>
  `
}

function assetRow({ assetId, title, kind, ownId, rule }: AssetRow, form: PublishForm): TemplateResult {
  // The resource's own id is left out if it is empty, so that no blank fact appears between the
  // slashes.
  const facts = [
    i18n.t('publish.assetKind', { kind }),
    ...(ownId ? [i18n.t('publish.assetOwnId', { id: ownId })] : []),
    i18n.t('publish.assetId', { id: assetId }),
  ]
  return html`
    <div class="publish-asset">
      <strong>${title}</strong>
      <span class="field-hint">${facts.join(' / ')}</span>
      ${rule ? protectionChoice(assetId, rule, form) : nothing}
    </div>
  `
}

function protectionChoice(assetId: string, rule: AssetPublishRule, form: PublishForm): TemplateResult {
  const choose = (event: Event) => form.assets.choose(assetId, (event.currentTarget as HTMLSelectElement).value)
  // `live` compares with what the select really shows. The creator's pick changes the element
  // without lit knowing, so a comparison with the last rendered value could miss that the two
  // differ.
  const option = (value: RuntimeProtection, label: string) =>
    html`<option value=${value} .selected=${live(rule.runtimeProtection === value)}>${label}</option>`
  return html`
    <select class="input" aria-label=${i18n.t('publish.protection')} @change=${choose}>
        ${option('plain', i18n.t('publish.plain'))}
        ${option('encrypted-vfs', i18n.t('publish.encrypted'))}
    </select>
  `
}
