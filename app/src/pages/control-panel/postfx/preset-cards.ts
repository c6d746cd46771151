/*
 * Builds the card of one effect preset and finds the name to show for it. The state decides how
 * the card looks, while its buttons carry action names that the tab's actions table maps to
 * methods. The alias is for display only; actions and stored data go by the id.
 */
import { html, nothing } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import { cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardSection, cornerButton, folderBadge, itemCard } from '../cards/card.ts'
import type { CardView } from '../cards/card-rows.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'

/** Whether viewers see the preset, or it is being activated. */
export type PresetState = 'shown' | 'awaited' | null

export function presetCard(id: string, section: CardSection, state: PresetState): CardView {
  const card = { ...cardKinds.postfx, id }
  // If this differs from the id, the card gets an extra line with the id, so that the user can
  // still tell which preset an alias stands for.
  const name = presetName(id)
  return itemCard(card, {
    classes: { 'cp-pp-preset-card': true, active: state === 'shown', 'is-loading': state === 'awaited' },
    title: id,
    name,
    // A function, so these templates and their texts are built only when it is called.
    details: () => ({
      image: html`
      <span class="icon cp-card-glyph cp-pp-icon" aria-hidden="true" style="--icon: var(--i-sparkles)">${state === 'shown' ? '🟢' : '✨'}</span>
    `,
      lines: html`
      ${name === id ? nothing : html`<div class="cp-card-file">${id}</div>`}
      ${folderBadge(section)}
    `,
      actions: html`
      ${favoriteButton(card)}
      ${cardButton(card, {
        action: 'edit-postfx-preset',
        title: i18n.t('cp.ppEditPreset'),
        icon: ['sliders-horizontal', '🎚'],
        className: 'cp-pp-edit-btn',
      })}
      ${cardButton(card, {
        action: 'copy-postfx-preset',
        title: i18n.t('cp.ppCopyPreset'),
        icon: ['copy', '⧉'],
        className: 'cp-pp-copy-btn',
      })}
      ${cardButton(card, {
        action: 'edit-postfx-alias',
        title: i18n.t('cp.ppEditAlias'),
        icon: ['pencil', '✏'],
        className: 'cp-pp-alias-btn',
      })}
      ${shortcutButton({ tabId: 'postfx', type: 'postfx', id, name })}
    `,
      corner: cornerButton(card, section, { action: 'delete', title: i18n.t('cp.ppDeletePreset'), deletes: true }),
    }),
  })
}

/** Returns the user's alias for the preset, or its name. */
export function presetName(preset: string): string {
  // An empty alias counts as none, which is why this uses || and not ??.
  return cpUserData.getAlias('postfx', preset) || preset
}
