/*
 * Builds the card for one background and controls the video preview on it. backgroundCard turns
 * the entry and its current state into classes, a thumbnail, warning lines and buttons, and leaves
 * the common frame to itemCard. What a switch would cost drives both the warning icon on the
 * thumbnail and the text below it. playUnderPointer works separately on the rendered elements and
 * finds cards by their class names, so those names have to stay in step with the markup.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { cardButton, favoriteButton } from '../cards/buttons.ts'
import { type CardSection, cornerButton, folderBadge, itemCard } from '../cards/card.ts'
import type { CardView } from '../cards/card-rows.ts'
import { videoPreview } from '../items/video-preview.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import type { SwitchCost } from './find-background.ts'

/**
 * What the entry itself doesn't tell: the caller has to work these out for each card.
 */
interface BackgroundState {
  readonly cost: SwitchCost
  readonly isOnStage: boolean
  /** Whether the user has clicked the background and it isn't on stage yet. */
  readonly isLoading: boolean
}

/**
 * The file name without its extension serves as the card's id and as the key of the alias. With no
 * alias or an empty one, that id is also the displayed name, while the title keeps the full file
 * name.
 */
export function backgroundCard(
  background: BackgroundEntry,
  section: CardSection,
  { cost, isOnStage, isLoading }: BackgroundState,
): CardView {
  const { nameNoExt: id, fileName } = background
  const card = { ...cardKinds.backgrounds, id }
  const name = cpUserData.getAlias('backgrounds', id) || id
  return itemCard(card, {
    classes: { 'cp-bg-card': true, active: isOnStage, unbound: cost !== 'nothing', 'is-loading': isLoading },
    title: fileName,
    name,
    // Passed as a function, so the templates and buttons inside are built when itemCard asks for
    // them.
    details: () => ({
      image: html`
      <div class="cp-card-thumb">
        ${imageOf(background)}${cost === 'nothing' ? nothing : setupIcon()}
        ${isLoading ? html`<span class="spinner"></span>` : nothing}
      </div>
    `,
      lines: html`
      ${costTexts[cost] ? html`<div class="cp-card-file">${i18n.t(costTexts[cost])}</div>` : nothing}
      ${folderBadge(section)}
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
      corner: cornerButton(card, section, {
        action: 'delete-background-asset',
        title: i18n.t('cp.backgrounds.deleteTitle'),
        deletes: true,
      }),
    }),
  })
}

/**
 * Text keys that warn before the click: the model disappears while it reloads, and everything disappears during a
 * restart.
 */
const costTexts: Readonly<Record<SwitchCost, string>> = {
  nothing: '',
  reload: 'cp.costsReload',
  restart: 'cp.backgrounds.costsRestart',
}

/**
 * A video needs a file path for its preview; without one it is treated like an image. The embedded
 * thumbnail wins over the thumbnail's file address, and the icon is shown when both are empty.
 */
function imageOf({ isVideo, filePath, thumbnailBase64, thumbnailFileUrl }: BackgroundEntry): TemplateResult {
  if (isVideo && filePath) return videoPreview(filePath)
  const address = thumbnailBase64 || thumbnailFileUrl
  return address ? html`<img src=${address} alt="" loading="lazy" decoding="async" />` : icon('image', '🖼️')
}

function setupIcon(): TemplateResult {
  const title = i18n.t('cp.bgUnbound')
  return html`<span class="cp-bg-unbound" role="img" title=${title} aria-label=${title}>${icon('triangle-alert', '⚠')}</span>`
}

/** Plays a video from the start while the pointer is on its card. */
export function playUnderPointer({ type, target, relatedTarget }: MouseEvent): void {
  // Moving between two elements inside one card gives the same card for both ends, so the video
  // goes on undisturbed. Moving from card A to card B pauses A on the event that leaves it and
  // starts B on the event that enters it.
  const card = cardAt(target)
  const video = card === cardAt(relatedTarget) ? null : card?.querySelector('video')
  if (!video) return
  // Rewinds on leaving as well as on entering, so a card that isn't under the pointer goes back to
  // its first frame.
  video.currentTime = 0
  // If the browser refuses to play, the first frame stays visible
  if (type === 'mouseover') video.play().catch(() => {})
  else video.pause()
}

/**
 * Null when the target lies outside a card or has no `closest` method, as with the document. Live
 * preset cards match too, so their videos behave the same way.
 */
function cardAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element | null)?.closest?.<HTMLElement>('.cp-bg-card, .live-preset-card') ?? null
}
