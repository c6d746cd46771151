/*
 * Renders the page of model styles as lit-html templates, from props alone and without keeping any
 * state. `stylesView` shows a catalog with its cards, and `noStylesView` takes its place when
 * there is nothing to list. The reported status first passes through `shownState`, which compares
 * it with the cards, and then `statusLine` picks the text. Buttons carry only a `data-action`
 * name, so whoever handles clicks depends on these names.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ArtMeshGroupCatalog } from '../../../../bridge/control-panel.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { type StyleCard, styleCard } from './style-cards.ts'
import { groupKeyOf } from './style-record.ts'
import { standardGroupOf } from './style-tables.ts'

/**
 * `catalog` decides which buttons are enabled and what the guide lists, while `cards` decides
 * between the grid and the empty state.
 */
export interface StylesProps {
  readonly catalog: ArtMeshGroupCatalog
  readonly cards: readonly StyleCard[]
  readonly status: StatusProps
}

export interface StatusProps {
  /** The state that the live bridge reports, or `loading`. */
  readonly state: string
  /**
   * An empty text leaves out the paragraph below the status.
   */
  readonly error: string
}

export function stylesView({ catalog, cards, status }: StylesProps): TemplateResult {
  const { model, groups, standardGroups } = catalog
  // Enabling needs at least one available group, but disabling needs just any group, so that a
  // colour can be turned off while its group is unavailable. The key of a card includes the model
  // id, because two models can share a standard group: after a switch, the card is built anew
  // instead of taking over the other model's elements. Keys must be unique within the list.
  return html`
    <header class="cp-style-header">
      <div>
        <div class="cp-style-model">${model.name}</div>
        <h1>${i18n.t('cp.modelStyles.title')}</h1>
        <p>${i18n.t('cp.modelStyles.subtitle')}</p>
      </div>
      ${actions({ canEnable: groups.some(({ available }) => available), canDisable: groups.length > 0 })}
    </header>
    ${statusLine({ ...status, state: shownState(status.state, cards) })}
    <p class="cp-style-note">${i18n.t('cp.modelStyles.tintHint')}</p>
    ${standardGroups.length > 0 ? guide(standardGroups) : nothing}
    ${
      cards.length > 0
        ? html`<div class="cp-style-grid">${repeat(cards, ({ group }) => `${model.id} ${groupKeyOf(group)}`, styleCard)}</div>`
        : emptyState({ icon: 'palette', message: i18n.t('cp.modelStyles.modelHasNoGroups') })
    }
  `
}

/**
 * Only refreshing stays possible here. The hint appears if there is no error text to show.
 */
export function noStylesView(error: string): TemplateResult {
  return emptyState({
    icon: 'palette',
    title: i18n.t('cp.modelStyles.noGroups'),
    message: inUserLanguage(error) || i18n.t('cp.modelStyles.noGroupsHint'),
    action: actions({ canEnable: false, canDisable: false }),
  })
}

function actions({ canEnable, canDisable }: { readonly canEnable: boolean; readonly canDisable: boolean }) {
  // The closing bracket of each start tag stands on the next line, directly before the icon, so
  // that no white space gets into the button.
  return html`
    <div class="cp-style-actions">
      <button class="btn btn-ghost" type="button" data-action="refresh-model-style-catalog"
      >${icon('refresh-cw', '🔄')}${i18n.t('cp.refresh')}</button>
      <button class="btn btn-ghost" type="button" data-action="enable-all-model-style-groups" ?disabled=${!canEnable}
      >${icon('palette', '🎨')}${i18n.t('cp.modelStyles.enableAll')}</button>
      <button class="btn btn-live" type="button" data-action="disable-all-model-style-groups" ?disabled=${!canDisable}
      >${icon('eye-off', '🚫')}${i18n.t('cp.modelStyles.disableAll')}</button>
    </div>
  `
}

/** Corrects the reported state, since the live bridge doesn't know what viewers see of the loaded model. */
export function shownState(reported: string, cards: readonly StyleCard[]): string {
  // Cards that are turned off don't count, whether covered or not.
  const enabled = cards.filter(({ setting }) => setting.enabled)
  // The live bridge waits for a model with colours, but the loaded model has none
  if (reported === 'waiting_model' && enabled.length === 0) return 'idle'
  // A colour overlay spares only groups that are excluded from scene lighting
  const isAllCovered =
    enabled.some(({ isCovered }) => isCovered) && !enabled.some(({ setting }) => setting.excludeSceneLighting)
  // Only `active` is replaced, so that a state such as `degraded` stays visible. With two enabled
  // cards, one of them covered, the result is `covered`; once either is excluded from scene
  // lighting, it stays `active`.
  return reported === 'active' && isAllCovered ? 'covered' : reported
}

function statusLine({ state, error }: StatusProps): TemplateResult {
  // An unknown state gets the text of `idle`, but `data-state` still holds the reported value.
  // `hasOwn` keeps inherited names such as `constructor` from counting as states.
  const text = Object.hasOwn(statusTexts, state) ? statusTexts[state] : statusTexts.idle
  return html`
    <div class="cp-style-status" id="cp-model-style-status" data-state=${state} role="status">
      <i></i>${i18n.t(text ?? '')}${error ? html`<p>${inUserLanguage(error)}</p>` : nothing}
    </div>
  `
}

/**
 * A new state needs an entry here, or it reads as idle. `covered` comes from `shownState`, and
 * `waiting_model_ready` shares the text of `pending`.
 */
const statusTexts: Readonly<Record<string, string>> = {
  active: 'cp.modelStyles.status.active',
  covered: 'cp.modelStyles.status.covered',
  pending: 'cp.modelStyles.status.pending',
  waiting_model_ready: 'cp.modelStyles.status.pending',
  disconnected: 'cp.modelStyles.status.disconnected',
  degraded: 'cp.modelStyles.status.degraded',
  waiting_model: 'cp.modelStyles.status.waitingModel',
  unsupported: 'cp.modelStyles.status.unsupported',
  idle: 'cp.modelStyles.status.idle',
  loading: 'cp.modelStyles.status.loading',
}

/** Names of the standard groups, for authors of models. */
function guide(names: ArtMeshGroupCatalog['standardGroups']): TemplateResult {
  // A key that the table doesn't know is labelled with the name from the catalog.
  const labelOf = (key: string, name: string) => {
    const standard = standardGroupOf(key)
    return standard ? i18n.t(standard.label) : name
  }
  // The name in `code` is never translated, since authors have to use it exactly as it stands.
  return html`
    <details class="cp-style-guide">
      <summary>${i18n.t('cp.modelStyles.standardGuide')}</summary>
      <dl>${names.map(({ key, name }) => html`<div><dt>${labelOf(key, name)}</dt><dd><code>${name}</code></dd></div>`)}</dl>
    </details>
  `
}
