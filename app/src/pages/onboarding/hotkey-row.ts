import { html, type TemplateResult } from 'lit-html'
import type { Hotkey } from '../../../bridge/control-panel.ts'
import { icon } from '../../components/icon.ts'
import { i18n } from '../../services/i18n.ts'
import { renderShortcutTags } from '../control-panel/cards/shortcut-tags.ts'
import { nameOfHotkey } from '../control-panel/expressions/expression-cards.ts'

/** A shortcut in the guide. `firing`: whether the user has just triggered it. */
export interface GuideRow {
  hotkey: Hotkey
  firing: 'idle' | 'sent' | 'done'
}

interface RowActions {
  trigger(row: GuideRow): unknown
  edit(row: GuideRow): unknown
}

/** Puts the shortcuts that remove all expressions first. */
export function sortExpressionHotkeys(hotkeys: readonly Hotkey[]): Hotkey[] {
  return [...hotkeys.filter(isClearExpressionsHotkey), ...hotkeys.filter(hotkey => !isClearExpressionsHotkey(hotkey))]
}

function isClearExpressionsHotkey({ type }: Hotkey): boolean {
  return type.trim() === 'RemoveAllExpressions'
}

export function hotkeyRow(row: GuideRow, { trigger, edit }: RowActions): TemplateResult {
  const { hotkey, firing } = row
  const name = nameOfHotkey(hotkey)
  const [triggerLabel, editLabel] = [
    i18n.t('globalOnboarding.triggerExpression'),
    i18n.t('globalOnboarding.editShortcut'),
  ]
  return html`
    <div class="hotkey ${isClearExpressionsHotkey(hotkey) ? 'is-clear-all' : ''}">
      <span class="hotkey-name" title=${name}>${name}</span>
      <span class="hotkey-keys">${renderShortcutBadges(hotkey)}</span>
      <button class="btn btn-sm btn-trigger" type="button" aria-label="${triggerLabel}: ${name}"
        ?disabled=${!hotkey.hotkeyID} aria-busy=${firing === 'sent'} @click=${() => trigger(row)}>
        ${firing === 'done' ? html`${icon('check', '✓')}${i18n.t('globalOnboarding.triggeredExpression')}` : triggerLabel}
      </button>
      <button class="btn btn-sm btn-primary" type="button" aria-label="${editLabel}: ${name}"
        ?disabled=${!hotkey.hotkeyID} @click=${() => edit(row)}>${editLabel}</button>
    </div>
  `
}

function renderShortcutBadges({ triggers }: Hotkey): TemplateResult {
  const hasKeys = triggers.Trigger1 || triggers.Trigger2 || triggers.Trigger3
  return hasKeys
    ? renderShortcutTags(triggers)
    : html`<span class="cp-no-shortcut">${i18n.t('globalOnboarding.unassigned')}</span>`
}
