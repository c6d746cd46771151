/*
 * Builds the card of one item and passes it to itemCard. Whether the item is a video splits the
 * content: videos get a hint and a button for generating a page, other items get badges, live
 * actions and a shortcut button. What the card shows comes from the ItemRecord, combined with the
 * load settings read while rendering. Clicks aren't handled here: the live buttons only carry an
 * action name, a card id and an instance id as data attributes.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { type CardButton, cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardSection, cornerButton, folderBadge, itemCard } from '../cards/card.ts'
import type { CardRef } from '../cards/card-kind.ts'
import type { CardView } from '../cards/card-rows.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { itemBadges } from './item-badges.ts'
import { cardName, isOfPreset, isVideo } from './item-names.ts'
import { getLoadSettings, isKeptOffModel } from './load-settings.ts'
import { perLanguage } from './per-language.ts'
import { videoPreview } from './video-preview.ts'

/** `isLoading`: the item is being loaded or removed. */
export function itemCardAt(item: ItemRecord, section: CardSection, isLoading: boolean): CardView {
  const { fileName, type, loadedCount } = item
  // The file name is the card's id, and this one reference goes to the favorite, action, corner
  // and live buttons, so they all mean the same item.
  const card = { ...cardKinds.items, id: fileName }
  const name = cardName(fileName)
  const isVideoItem = isVideo(item)
  return itemCard(card, {
    classes: {
      'cp-item-card': true,
      'cp-item-video-source': isVideoItem,
      active: loadedCount > 0,
      'is-loading': isLoading,
    },
    title: name,
    data: { itemType: type, fileName, ...(isVideoItem ? { videoWebSource: 'true' } : {}) },
    isResource: !isVideoItem,
    name,
    // A function, so the templates are built only when it is called. Load settings are read at
    // that moment, whereas isLoading and the name are fixed when the card is made.
    details: () => ({
      image: html`
      <div class="cp-card-thumb">
        ${imageOf(item)}
        <span class="cp-card-type">${kindOf(type).badge}</span>
        ${isVideoItem ? nothing : itemBadges(fileName, item.instances[0]?.locked === true)}
        ${isVideoItem ? nothing : liveActions(card, item)}
        ${isLoading ? html`<span class="spinner"></span>` : nothing}
      </div>
    `,
      lines: html`
      ${isVideoItem ? html`<div class="cp-card-hint">${i18n.t('cp.items.videoSourceHint')}</div>` : nothing}
      ${isOfPreset(fileName) ? html`<div class="cp-card-hint">${i18n.t('cp.items.ofPreset')}</div>` : nothing}
      ${folderBadge(section)}
    `,
      actions: html`${favoriteButton(card)}${(isVideoItem ? videoButtons() : itemButtons()).map(button => cardButton(card, button))}${
        isVideoItem ? nothing : shortcutButton({ tabId: 'items', type: 'item', id: fileName, name })
      }`,
      corner: cornerButton(card, section, {
        action: 'delete-item-asset',
        title: i18n.t('cp.items.deleteTitle'),
        deletes: true,
      }),
    }),
  })
}

interface ItemKindIcon {
  /**
   * Short text for the type label on the thumbnail.
   */
  readonly badge: string
  /** Icon for items without an image. */
  readonly icon: readonly [name: string, emoji: string]
}

/**
 * Keys must match the item's type exactly, including case: 'PNG' is found, 'png' gets the fallback
 * of kindOf.
 */
const kinds: Readonly<Record<string, ItemKindIcon>> = {
  PNG: { badge: 'PNG', icon: ['image', '🖼'] },
  JPG: { badge: 'JPG', icon: ['image', '🖼'] },
  GIF: { badge: 'GIF', icon: ['film', '🎞'] },
  AnimationFolder: { badge: 'ANIM', icon: ['clapperboard', '🎬'] },
  Live2D: { badge: 'L2D', icon: ['drama', '🎭'] },
  MP4: { badge: 'MP4', icon: ['video', '🎥'] },
  WEBM: { badge: 'WEBM', icon: ['video', '🎥'] },
}

function kindOf(type: string): ItemKindIcon {
  // The hasOwn check keeps a type such as 'constructor' from finding a member that every object
  // inherits. Unknown types get '?' and a package icon.
  return (Object.hasOwn(kinds, type) && kinds[type]) || { badge: '?', icon: ['package', '📦'] }
}

/**
 * Tries the sources in order: video preview, thumbnail, placeholder. A video without a file path
 * can therefore still show a thumbnail.
 */
function imageOf(item: ItemRecord): TemplateResult {
  if (isVideo(item) && item.filePath) return videoPreview(item.filePath)
  if (item.thumbnailFileUrl) {
    return html`<img src=${item.thumbnailFileUrl} alt="" loading="lazy" decoding="async" @error=${hideImage} />`
  }
  // The name selects the CSS variable, so 'film' becomes var(--i-film); the emoji is the element's
  // text.
  const [name, emoji] = kindOf(item.type).icon
  return html`<span class="icon cp-card-placeholder" aria-hidden="true" style="--icon: var(--i-${name})">${emoji}</span>`
}

/** Hides an image that can't be loaded, so that the browser shows no broken-image icon. */
function hideImage({ target }: Event): void {
  ;(target as HTMLElement).hidden = true
}

/**
 * A function rather than a constant, so that each caller looks up the texts again when it builds
 * its own list.
 */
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

/**
 * Has no layer or load settings buttons, unlike the list for other items.
 */
const videoButtons = perLanguage<readonly CardButton[]>(() => [
  ...commonButtons(),
  {
    action: 'generate-video-html',
    title: i18n.t('cp.items.videoGenerateTitle'),
    label: i18n.t('cp.items.videoGenerateShort'),
    icon: ['file-code', ''],
  },
])

/** Returns the buttons that change the item in VTube Studio, or how it loads next time. */
function liveActions(card: CardRef, { fileName, instances: [instance] }: ItemRecord): TemplateResult | typeof nothing {
  // The buttons act on the first instance only, even if several are loaded. Without one there is
  // no instance id to send, so nothing is drawn.
  if (!instance) return nothing
  const { locked } = getLoadSettings(fileName)
  // Kept per file, not per instance: the unpin button shows the same state whichever instance is
  // loaded.
  const isGuarded = isKeptOffModel(fileName)
  // Omitting isOn leaves out aria-pressed altogether, as for flipping, which has no on state.
  // False is kept by the ?? operator and marks a toggle that is off.
  const button = (action: string, key: string, titleKey: string, image: string, isOn?: boolean) => html`
    <button class="cp-action-btn" type="button" title=${i18n.t(titleKey)} aria-label=${i18n.t(titleKey)}
      aria-pressed=${isOn ?? nothing} data-cp-action=${action} data-cp-interactive="1" data-card-id=${card.id}
      data-instance-id=${instance.instanceID}>${icon(image)}${i18n.t(key)}</button>
  `
  // The lock button's label follows the load setting alone, but it also appears pressed if just
  // the loaded instance is locked. With the setting off and the instance locked, it reads
  // 'lockNext' and is pressed.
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
