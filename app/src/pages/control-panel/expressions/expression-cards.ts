/*
 * Turns one hotkey record into the view of its card. The title is the alias stored under the
 * hotkey's ID, or else a name derived from its type and fields. Every button is made from the same
 * `card` object, which ties the actions to this hotkey.
 */
import { html, nothing } from 'lit-html'
import { isLauncherHotkeyID } from '../../../../../shared/launcher-hotkeys.ts'
import type { KeyTriggers } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardSection, cornerButton, itemCard } from '../cards/card.ts'
import type { CardView } from '../cards/card-rows.ts'
import { renderShortcutTags } from '../cards/shortcut-tags.ts'
import type { HotkeyRecord } from '../panel.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'

type NamedHotkey = Pick<HotkeyRecord, 'type' | 'name' | 'file' | 'hotkeyID'>

/**
 * The type wins over the hotkey's own name. After that the first text that isn't empty counts:
 * with an empty name and the file `a.exp3.json`, the result is `a.exp3.json`.
 */
export function nameOfHotkey({ type, name, file, hotkeyID }: NamedHotkey): string {
  if (type.trim() === 'RemoveAllExpressions') return i18n.t('globalOnboarding.clearAllExpressions')
  if (type.trim() === 'ToggleItemScene' && isLauncherHotkeyID(hotkeyID)) return i18n.t('cp.items.itemScenes')
  return name || file || hotkeyID || i18n.t('globalOnboarding.unnamedHotkey')
}

export function expressionCard(hotkey: HotkeyRecord, section: CardSection, keys: KeyTriggers): CardView {
  const { hotkeyID: id, file, active } = hotkey
  const card = { ...cardKinds.expressions, id }
  const name = nameOfHotkey(hotkey)
  const alias = cpUserData.getAlias('expressions', id)
  const button = (action: string, title: string, icon: readonly [string, string]) =>
    cardButton(card, { action, title, icon })
  return itemCard(card, {
    classes: { 'cp-expression-card': true, active },
    title: alias || name,
    name: alias || name,
    // A function, so tags and buttons are built when it is called and not with the card. Under an
    // alias, the note keeps the hotkey's real name visible; without one it would only repeat the
    // title.
    details: () => ({
      lines: html`
        ${alias ? html`<div class="cp-card-note">${name}</div>` : nothing}
        <div class="cp-card-file">${file}</div>
        <div class="cp-card-keys">${renderShortcutTags(keys)}</div>
      `,
      actions: html`
        ${favoriteButton(card)}
        ${button('edit-alias', i18n.t('cp.editAlias'), ['pencil', '✏'])}
        ${button('edit-keys', i18n.t('cp.editKeys'), ['keyboard', '⌨'])}
      `,
      corner: cornerButton(card, section, null),
    }),
  })
}
