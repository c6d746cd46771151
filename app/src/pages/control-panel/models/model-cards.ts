/*
 * Draws the card for one model by filling the generic `itemCard` with a picture or fallback icon,
 * the model's state, its folder badge and its buttons. The caller works out the state and passes
 * it in, so nothing here remembers which model is loaded. The buttons only carry action names and
 * data; the tab that owns the card carries them out.
 */
import { html, nothing } from 'lit-html'
import type { VtsModelEntry } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardSection, cornerButton, folderBadge, itemCard } from '../cards/card.ts'
import type { CardView } from '../cards/card-rows.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'

/** `current`: viewers see this model. `loading`: VTube Studio is loading it. */
export type ModelState = 'current' | 'loading' | null

export function modelCard(model: VtsModelEntry, place: CardSection, state: ModelState): CardView {
  const { modelID: id, modelName } = model
  const card = { ...cardKinds.models, id }
  // An alias that is missing or empty falls through to VTube Studio's own name, because `||` skips
  // both.
  const name = cpUserData.getAlias('models', id) || modelName
  return itemCard(card, {
    classes: { 'cp-model-card': true, active: state === 'current', 'is-loading': state === 'loading' },
    title: name,
    name,
    // This is a function, so `itemCard` decides when the picture and buttons are built. `state` is
    // fixed for the card: a new state needs a new `modelCard` call.
    details: () => ({
      image: html`
        <div class="cp-card-thumb">
          ${model.iconBase64 ? html`<img src=${model.iconBase64} alt="" loading="lazy" />` : icon('drama', '🎭')}
          ${state === 'current' ? html`<span class="badge badge-live">${i18n.t('cp.currentModel')}</span>` : nothing}
          ${state === 'loading' ? html`<span class="spinner"></span>` : nothing}
        </div>
      `,
      lines: folderBadge(place),
      actions: html`
        ${favoriteButton(card)}
        ${cardButton(card, {
          action: 'edit-model-alias',
          title: i18n.t('cp.editAlias'),
          icon: ['pencil', '✏'],
          data: { modelName },
        })}
        ${shortcutButton({ tabId: 'models', type: 'model', id, name })}
      `,
      corner: cornerButton(card, place, {
        action: 'hide-model',
        title: i18n.t('cp.models.hideFromLauncher'),
        deletes: false,
      }),
    }),
  })
}
