/*
 * Builds the card of a camera: picture, number of expressions, placement line and buttons. The
 * caller supplies the placement and the state, so nothing here computes where the model goes or
 * whether it is moving. The buttons only name actions and carry the camera's id; the commands
 * themselves run elsewhere. Favourites are the one thing read from shared user data, at the time
 * the buttons are drawn.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { type CardButton, cardButton, star } from '../cards/buttons.ts'
import { type CardSection, cornerButton, itemCard } from '../cards/card.ts'
import type { CardRef } from '../cards/card-kind.ts'
import type { CardView } from '../cards/card-rows.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { hasAdjustments } from './body-types.ts'
import { cameraName } from './camera-name.ts'
import { CAMERA_DEFAULT_TIME, type CameraRecord } from './camera-record.ts'
import type { ModelPlacement } from './placement.ts'

/** `on air`: viewers see the model at this camera. `moving`: the model is on its way there. */
export type CameraState = 'on air' | 'moving' | null

/** A camera and what its card shows of it. */
interface ShownCamera {
  readonly camera: CameraRecord
  /** Where the camera puts the current model. */
  readonly placement: ModelPlacement
  /**
   * Null leaves the card plain, `on air` marks it active, and `moving` marks it both active and
   * restoring. Either of the two also swaps the camera picture for a target.
   */
  readonly state: CameraState
}

/**
 * `card` joins the kind of card with the camera's id. The same reference goes to the frame, the
 * corner button and the action buttons, so that all of them point to one camera.
 */
export function cameraCard({ camera, placement, state }: ShownCamera, place: CardSection): CardView {
  const card = { ...cardKinds.cameras, id: camera.id }
  const name = cameraName(camera)
  return itemCard(card, {
    classes: {
      'cp-cam-card': true,
      'has-body-adjustments': hasAdjustments(camera.bodyTypeAdjustments),
      active: state !== null,
      restoring: state === 'moving',
    },
    title: name,
    name,
    // A function, so the contents are built when `itemCard` asks for them and not along with the
    // name and classes.
    details: () => ({
      image: html`
        <div class="cp-card-head">
          <span class="icon cp-card-glyph" aria-hidden="true" style="--icon: var(${state ? '--i-target' : '--i-camera'})"
          >${state ? '🎯' : '📷'}</span>${expressionCount(camera)}
        </div>
      `,
      lines: placementLine(placement, camera.timeInSeconds),
      actions: cameraActions(camera, card, name),
      corner: cornerButton(card, place, {
        action: 'delete-camera',
        title: i18n.t('cp.cameras.deleteCamera'),
        deletes: true,
      }),
    }),
  })
}

/**
 * One expression has a text of its own, since the other text contains a number and a plural.
 * Without expressions the badge is left out.
 */
function expressionCount({ expressionIds }: CameraRecord): TemplateResult | typeof nothing {
  const count = expressionIds.length
  if (count === 0) return nothing
  const text = count === 1 ? i18n.t('cp.cameras.oneExpression') : i18n.t('cp.cameras.expressionCount', { count })
  return html`<span class="cp-cam-expressions">${icon('smile', '🎭')}${text}</span>`
}

function placementLine(
  { positionX, positionY, rotation, size }: ModelPlacement,
  timeInSeconds: number,
): TemplateResult {
  // One decimal is for reading only. A position of 0.2 and -1 shows as `X:0.2 Y:-1.0`, and smaller
  // differences between two cameras may not be visible.
  const place = [
    `X:${positionX.toFixed(1)}`,
    `Y:${positionY.toFixed(1)}`,
    `${i18n.t('cp.cameras.rotationShort')}:${rotation.toFixed(1)}°`,
    `${i18n.t('cp.cameras.sizeShort')}:${size.toFixed(1)}`,
  ]
  const time = `${i18n.t('cp.cameras.transitionShort')}:${timeInSeconds}s`
  // The transition time is listed only if it differs from the default, which keeps the line short.
  // The title repeats the text for cards too narrow to show it whole.
  const text = [...place, ...(timeInSeconds === CAMERA_DEFAULT_TIME ? [] : [time])].join(' ')
  return html`<div class="cp-card-file" title=${text}>${text}</div>`
}

function cameraActions(camera: CameraRecord, card: CardRef, name: string): TemplateResult {
  const { id } = camera
  const isFavorite = cpUserData.isFavorite('cameras', id)
  // Looks at the camera's own adjustments, not the global ones. Offsets that are all 0 still count
  // as its own, an empty object doesn't.
  const hasOwnBody = hasAdjustments(camera.bodyTypeAdjustments)
  // `title` is a translation key here, unlike in `cardButton`, which gets the translated text.
  const button = (action: string, title: string, picture: CardButton['icon'], className: string) =>
    cardButton(card, { action, title: i18n.t(title), icon: picture, className })
  return html`
    ${star('toggle-camera-favorite', isFavorite, i18n.t('cp.favorite'), { cameraId: id })}
    ${button('update-camera', 'cp.cameras.replaceWithCurrent', ['switch-camera', '🔄'], 'cp-cam-update')}
    ${button('camera-body-type', 'cp.cameras.bodyComp', ['person-standing', '👤'], `cp-cam-body-type ${hasOwnBody ? 'has-value' : ''}`)}
    ${button('edit-camera', 'cp.cameras.edit', ['pencil', '✏️'], 'cp-cam-edit')}
    ${shortcutButton({ tabId: 'cameras', type: 'camera', id, name })}
  `
}
