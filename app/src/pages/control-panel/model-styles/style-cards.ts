/*
 * Draws the card of one art mesh group as a lit-html template, from values that the tab works out
 * anew for each drawing. Nothing is stored here and no listener is attached. Buttons carry
 * `data-action` and inputs carry `data-style-control`; the tab handles their events further up and
 * finds the group through the `data-style-group` of the enclosing card. It then changes its record
 * and draws the cards again, which is how a choice becomes visible.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { live } from 'lit-html/directives/live.js'
import type { StyleCatalogGroup } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { nameOfGroup } from './style-names.ts'
import { groupKeyOf, type StyleLook, standardKeyOf } from './style-record.ts'
import { CP_MODEL_STYLE_FREE_PALETTE } from './style-tables.ts'

export interface StyleCard {
  readonly group: StyleCatalogGroup
  readonly setting: StyleLook
  /** True while viewers see the light of a colour overlay in place of the group's colour. */
  readonly isCovered: boolean
  /** Null while no workflow can use the group. */
  readonly resourceID: string | null
}

/** The card of a group, with a small portrait in the group's colour. */
export function styleCard(card: StyleCard): TemplateResult {
  const { group, setting, isCovered, resourceID } = card
  // Empty for a group with a duplicate name too, so such a card is labelled as a custom group and
  // gets no `data-part`.
  const standardKey = standardKeyOf(group)
  const isReady = resourceID !== null
  const classes = {
    enabled: setting.enabled,
    covered: isCovered,
    unavailable: !group.available,
    'workflow-ready': isReady,
  }
  // The tab encodes the keys of its catalog the same way to find the group again, so both sides
  // must match: `custom:a b` becomes `custom%3Aa%20b`. `nothing` leaves an attribute out, so a
  // card without a resource has no workflow data. `live` compares with the checkbox itself,
  // because a click changes it without lit-html knowing.
  return html`
    <article class="cp-style-card ${classMap(classes)}" data-style-group=${encodeURIComponent(groupKeyOf(group))}
      style="--style-accent: ${setting.color}" draggable=${isReady ? 'true' : nothing}
      title=${isReady ? i18n.t('cp.modelStyles.workflowGroupHint') : nothing}
      data-wf-resource-type=${isReady ? 'modelStyle' : nothing} data-wf-resource-id=${resourceID ?? nothing}>
      <span class="cp-style-figure" data-part=${standardKey || nothing}></span>
      <h3 class="cp-style-name">${nameOfGroup(group)}</h3>
      <div class="cp-style-meta">
        ${i18n.t(standardKey ? 'cp.modelStyles.standardGroup' : 'cp.modelStyles.customGroup')}<span>${group.count} ArtMesh</span>
      </div>
      <label class="cp-style-enable" data-cp-interactive="1">${i18n.t('cp.modelStyles.enable')}<input class="switch"
        type="checkbox" role="switch" data-style-control="enabled" .checked=${live(setting.enabled)} ?disabled=${!group.available} /></label>
      ${issueOf(card)}${controls(card)}${artMeshes(group)}
    </article>
  `
}

/**
 * Shows one issue at most. A duplicate name comes first, then missing meshes; a covered colour is
 * mentioned only if the group is available.
 */
function issueOf({ group, isCovered }: StyleCard): TemplateResult | typeof nothing {
  const text = group.duplicateName
    ? 'cp.modelStyles.duplicateName'
    : group.available
      ? isCovered && 'cp.modelStyles.covered'
      : 'cp.modelStyles.missingMeshes'
  return text ? html`<p class="cp-style-issue">${icon('triangle-alert', '⚠️')}${i18n.t(text)}</p>` : nothing
}

/**
 * An unavailable group keeps its controls in view, but disabled. `live` sets the colour input
 * again if the user has moved it away from the stored colour.
 */
function controls({ group, setting }: StyleCard): TemplateResult {
  const { color, excludeSceneLighting } = setting
  const isOff = !group.available
  const reset = i18n.t('cp.modelStyles.resetGroup')
  return html`
    <div class="cp-style-controls" data-cp-interactive="1">
      <div class="cp-style-caption">${i18n.t('cp.modelStyles.currentColor')}</div>
      <div class="cp-style-palette" role="group" aria-label=${i18n.t('cp.modelStyles.presetColors')}>
        ${CP_MODEL_STYLE_FREE_PALETTE.map(swatch => swatchButton(swatch, setting, isOff))}
      </div>
      <label class="cp-style-custom"><span>${i18n.t('cp.modelStyles.customColor')}</span><input type="color"
        data-style-control="color" .value=${live(color)} ?disabled=${isOff} /><output>${color.toUpperCase()}</output></label>
      <label class="checkbox cp-style-exclude"><input type="checkbox" data-style-control="exclude-lighting"
        .checked=${live(excludeSceneLighting)} ?disabled=${isOff} />${i18n.t('cp.modelStyles.excludeLighting')}</label>
      <button class="btn btn-outline-secondary btn-reset" type="button" data-action="reset-model-style-group"
        title=${reset} ?disabled=${isOff}><span class="icon" aria-hidden="true"></span>${reset}</button>
    </div>
  `
}

type Swatch = (typeof CP_MODEL_STYLE_FREE_PALETTE)[number]

/**
 * The white swatch goes by the policy, the others by an exact match of the colour. Picking
 * `#ffffff` as a custom colour also sets `inherit`, so it selects the white swatch.
 */
function swatchButton({ color, label, workflowInherit }: Swatch, setting: StyleLook, isOff: boolean): TemplateResult {
  const isWhite = workflowInherit === true
  const isSelected = isWhite ? setting.workflowColorPolicy === 'inherit' : setting.color === color
  const name = i18n.t(label)
  return html`
    <button class="cp-style-swatch ${classMap({ selected: isSelected, 'is-white': isWhite })}" type="button"
      data-action=${isWhite ? 'set-model-style-workflow-inherit-color' : 'set-model-style-palette'}
      data-color=${color} style="--swatch: ${color}" aria-label=${name} aria-pressed=${isSelected}
      title=${isWhite ? i18n.t('cp.modelStyles.inheritColorHint') : name} ?disabled=${isOff}></button>
  `
}

/**
 * Names are trimmed before the set removes duplicates, so `Hair`, ` Hair` and an empty name give
 * one entry and a count of 1. This count can therefore differ from `group.count`.
 */
function artMeshes({ artMeshNames }: StyleCatalogGroup): TemplateResult | typeof nothing {
  const names = [...new Set(artMeshNames.map(name => name.trim()).filter(Boolean))]
  if (names.length === 0) return nothing
  return html`
    <details class="cp-style-meshes" data-cp-interactive="1">
      <summary>${i18n.t('cp.modelStyles.showMeshes', { count: names.length })}</summary><code>${names.join(', ')}</code>
    </details>
  `
}
