import { html, nothing, type TemplateResult } from 'lit-html'
import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { type CardButton, cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardPlace, cornerButton, folderBadge, itemCard } from '../cards/card.ts'
import type { CardRef } from '../cards/card-kind.ts'
import type { CardView } from '../cards/card-rows.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { isOfPreset, isVideo, readableName } from './item-names.ts'
import { itemSigns } from './item-signs.ts'
import { getLoadSettings, isKeptOffModel } from './load-settings.ts'
import { perLanguage } from './per-language.ts'
import { videoPicture } from './video-picture.ts'

/** `isAtWork`: it is on its way to the stage or from it. */
export function itemCardAt(item: ItemRecord, place: CardPlace, isAtWork: boolean): CardView {
  const { fileName, type, loadedCount } = item
  const card = { ...cardKinds.items, id: fileName }
  const name = cpUserData.getAlias('items', fileName) || readableName(fileName)
  const isFilm = isVideo(item)
  return itemCard(card, {
    classes: {
      'cp-item-card': true,
      'cp-item-video-source': isFilm,
      active: loadedCount > 0,
      'is-loading': isAtWork,
    },
    title: name,
    data: { itemType: type, fileName, ...(isFilm ? { videoWebSource: 'true' } : {}) },
    isResource: !isFilm,
    name,
    face: () => ({
      picture: html`
      <div class="cp-card-thumb">
        ${pictureOf(item)}
        <span class="cp-card-type">${kindOf(type).badge}</span>
        ${isFilm ? nothing : itemSigns(fileName, item.instances[0]?.locked === true)}
        ${isFilm ? nothing : liveActions(card, item)}
        ${isAtWork ? html`<span class="spinner"></span>` : nothing}
      </div>
    `,
      lines: html`
      ${isFilm ? html`<div class="cp-card-hint">${i18n.t('cp.items.videoSourceHint')}</div>` : nothing}
      ${isOfPreset(fileName) ? html`<div class="cp-card-hint">${i18n.t('cp.items.ofPreset')}</div>` : nothing}
      ${folderBadge(place)}
    `,
      actions: html`${favoriteButton(card)}${(isFilm ? filmButtons() : itemButtons()).map(button => cardButton(card, button))}${
        isFilm ? nothing : shortcutButton({ tabId: 'items', type: 'item', id: fileName, name })
      }`,
      corner: cornerButton(card, place, { action: 'delete-item-asset', title: i18n.t('cp.items.deleteTitle') }),
    }),
  })
}

interface ItemKindSigns {
  readonly badge: string
  /** Stands in for a picture that is not there. */
  readonly icon: readonly [name: string, emoji: string]
}

const kinds: Readonly<Record<string, ItemKindSigns>> = {
  PNG: { badge: 'PNG', icon: ['image', '🖼'] },
  JPG: { badge: 'JPG', icon: ['image', '🖼'] },
  GIF: { badge: 'GIF', icon: ['film', '🎞'] },
  AnimationFolder: { badge: 'ANIM', icon: ['clapperboard', '🎬'] },
  Live2D: { badge: 'L2D', icon: ['drama', '🎭'] },
  MP4: { badge: 'MP4', icon: ['video', '🎥'] },
  WEBM: { badge: 'WEBM', icon: ['video', '🎥'] },
}

function kindOf(type: string): ItemKindSigns {
  return (Object.hasOwn(kinds, type) && kinds[type]) || { badge: '?', icon: ['package', '📦'] }
}

function pictureOf(item: ItemRecord): TemplateResult {
  if (isVideo(item) && item.filePath) return videoPicture(item.filePath)
  if (item.thumbnailFileUrl) return html`<img src=${item.thumbnailFileUrl} alt="" loading="lazy" decoding="async" />`
  const [name, emoji] = kindOf(item.type).icon
  return html`<span class="icon cp-card-placeholder" aria-hidden="true" style="--icon: var(--i-${name})">${emoji}</span>`
}

const commonButtons = (): readonly CardButton[] => [
  { action: 'duplicate-item', title: i18n.t('cp.items.duplicate'), icon: ['copy', '⧉'] },
  { action: 'edit-item-alias', title: i18n.t('cp.editAlias'), icon: ['pencil', '✏'] },
]

const itemButtons = perLanguage<readonly CardButton[]>(() => [
  ...commonButtons(),
  {
    action: 'open-layer-dialog',
    title: i18n.t('cp.items.layerTitle'),
    label: i18n.t('cp.items.layerButton'),
    icon: ['layers', ''],
  },
  {
    action: 'open-load-settings',
    title: i18n.t('cp.items.loadSettingsTitle'),
    label: i18n.t('cp.items.settingsButton'),
    icon: ['sliders-horizontal', ''],
  },
])

const filmButtons = perLanguage<readonly CardButton[]>(() => [
  ...commonButtons(),
  {
    action: 'generate-video-html',
    title: i18n.t('cp.items.videoGenerateTitle'),
    label: i18n.t('cp.items.videoGenerateShort'),
    icon: ['file-code', ''],
  },
])

/** Changes what viewers see now, or how the item comes back. */
function liveActions(card: CardRef, { fileName, instances: [instance] }: ItemRecord): TemplateResult | typeof nothing {
  if (!instance) return nothing
  const { locked } = getLoadSettings(fileName)
  const isGuarded = isKeptOffModel(fileName)
  const button = (action: string, key: string, titleKey: string, picture: string, isOn?: boolean) => html`
    <button class="cp-action-btn" type="button" title=${i18n.t(titleKey)} aria-label=${i18n.t(titleKey)}
      aria-pressed=${isOn ?? nothing} data-cp-action=${action} data-cp-interactive="1" data-card-id=${card.id}
      data-instance-id=${instance.instanceID}>${icon(picture)}${i18n.t(key)}</button>
  `
  return html`
    <span class="cp-card-live-actions">
      ${button(
        'toggle-item-lock',
        locked ? 'cp.items.unlockNext' : 'cp.items.lockNext',
        locked ? 'cp.items.unlockNextTitle' : 'cp.items.lockNextTitle',
        'lock',
        locked || instance.locked,
      )}
      ${button(
        'toggle-item-unpin',
        isGuarded ? 'cp.items.unpinGuardOn' : 'cp.items.unpinGuardOff',
        isGuarded ? 'cp.items.unpinGuardOffTitle' : 'cp.items.unpinGuardOnTitle',
        'pin-off',
        isGuarded,
      )}
      ${button('flip-item', 'cp.items.flipShort', 'cp.flipItem', 'flip-horizontal-2')}
    </span>
  `
}
