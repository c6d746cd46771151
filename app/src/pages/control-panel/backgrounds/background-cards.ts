import { html, nothing, type TemplateResult } from 'lit-html'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardPlace, cornerButton, folderBadge, itemCard } from '../cards/card.ts'
import type { CardView } from '../cards/card-rows.ts'
import { videoPicture } from '../items/video-picture.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import type { SwitchCost } from './find-background.ts'

export function backgroundCard(
  background: BackgroundEntry,
  place: CardPlace,
  { cost, isAwaited }: { readonly cost: SwitchCost; readonly isAwaited: boolean },
): CardView {
  const { nameNoExt: id, fileName } = background
  const card = { ...cardKinds.backgrounds, id }
  const name = cpUserData.getAlias('backgrounds', id) || id
  return itemCard(card, {
    classes: { 'cp-bg-card': true, unbound: cost !== 'nothing', 'is-loading': isAwaited },
    title: fileName,
    name,
    face: () => ({
      picture: html`
      <div class="cp-card-thumb">
        ${pictureOf(background)}${cost === 'nothing' ? nothing : unboundSign()}
        ${isAwaited ? html`<span class="spinner"></span>` : nothing}
      </div>
    `,
      lines: html`
      ${costTexts[cost] ? html`<div class="cp-card-file">${i18n.t(costTexts[cost])}</div>` : nothing}
      ${folderBadge(place)}
    `,
      actions: html`
      ${favoriteButton(card)}
      ${cardButton(card, {
        action: 'edit-background-alias',
        title: i18n.t('cp.editAlias'),
        icon: ['pencil', '✏️'],
        data: { bgFile: fileName },
      })}
      ${shortcutButton({ tabId: 'backgrounds', type: 'background', id, name })}
    `,
      corner: cornerButton(card, place, {
        action: 'delete-background-asset',
        title: i18n.t('cp.backgrounds.deleteTitle'),
      }),
    }),
  })
}

/** Viewers see the model vanish for a moment, or everything: that must be known before the click. */
const costTexts: Readonly<Record<SwitchCost, string>> = {
  nothing: '',
  reload: 'cp.costsReload',
  restart: 'cp.backgrounds.costsRestart',
}

function pictureOf({ isVideo, filePath, thumbnailBase64, thumbnailFileUrl }: BackgroundEntry): TemplateResult {
  if (isVideo && filePath) return videoPicture(filePath)
  const address = thumbnailBase64 || thumbnailFileUrl
  return address ? html`<img src=${address} alt="" loading="lazy" decoding="async" />` : icon('image', '🖼️')
}

function unboundSign(): TemplateResult {
  const title = i18n.t('cp.bgUnbound')
  return html`<span class="cp-bg-unbound" role="img" title=${title} aria-label=${title}>${icon('triangle-alert', '⚠')}</span>`
}

/** A film plays from its beginning while the pointer is on its card. */
export function playUnderPointer({ type, target, relatedTarget }: MouseEvent): void {
  const card = cardAt(target)
  const video = card === cardAt(relatedTarget) ? null : card?.querySelector('video')
  if (!video) return
  video.currentTime = 0
  // The browser may refuse, and the first picture then stays
  if (type === 'mouseover') video.play().catch(() => {})
  else video.pause()
}

function cardAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element | null)?.closest?.<HTMLElement>('.cp-bg-card, .live-preset-card') ?? null
}
