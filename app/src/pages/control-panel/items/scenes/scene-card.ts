/*
 * Builds the card of one scene from its record and from the momentary state that the caller passes
 * in; nothing is kept between drawings. Being on stage outranks both validity and readiness, so a
 * scene that is shown is never marked as invalid or as needing a hotkey. The markup is also an
 * interface: `SceneCards` finds the clicked scene by `data-item-scene-id`, and reads `is-invalid`
 * and the card's label to choose what a click does.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import type { ItemSceneRecord } from '../../../../../bridge/control-panel.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { validationSummary } from './scene-outcome.ts'

/**
 * Worked out anew by the caller at each drawing. The three flags are independent, so a card can be
 * on stage and loading at once.
 */
interface SceneState {
  readonly isOnStage: boolean
  readonly isLoading: boolean
  /** Whether the scene's file is being read for the editor. */
  readonly isOpening: boolean
}

/**
 * Shows a scene that the user has saved in VTube Studio. A scene that can't be loaded says why, and its layers can be
 * repaired. The first scene of a model needs a hotkey, for which the model is reloaded; the card says so before the click.
 */
export function sceneCard(scene: ItemSceneRecord, { isOnStage, isLoading, isOpening }: SceneState): TemplateResult {
  const { sceneKey, name, publishable, validationError, runtimeCapabilityReady, runtimeCapabilityReason } = scene
  // An invalid scene without a hotkey is left out, so the two warning styles never meet on one
  // card.
  const needsHotkey = publishable && !runtimeCapabilityReady && !isOnStage
  const status = statusOf(scene, isOnStage)
  // Wider than `needsHotkey`: an invalid scene gets this hint in its tooltip too, after the reason
  // why it is invalid.
  const hotkeyHint = runtimeCapabilityReady || isOnStage ? '' : i18n.t('cp.items.sceneRuntimeUnavailable')
  // `is-invalid` makes a click show a warning instead of running the scene. An invalid scene that
  // is on stage lacks the class, so clicking it still reaches the runner.
  const classes = {
    active: isOnStage,
    'is-loading': isLoading,
    'is-warning': needsHotkey,
    'is-invalid': !publishable && !isOnStage,
  }
  // `nothing` removes an attribute, while `draggable` needs the written-out "true" or "false" that
  // the boolean becomes. `aria-label` has to stay the short status, because it is the text of the
  // warning after a click on an invalid card; the full validation error goes into the tooltip.
  return html`
    <article class="cp-card cp-item-card cp-item-scene-card ${classMap(classes)}" tabindex="0" draggable=${publishable}
      data-item-scene-id=${sceneKey}
      data-wf-resource-id=${publishable ? sceneKey : nothing}
      data-wf-resource-type=${publishable ? 'itemScene' : nothing}
      data-wf-resource-module=${publishable ? 'items' : nothing}
      data-wf-disabled=${publishable ? nothing : 'true'}
      aria-disabled=${publishable ? nothing : 'true'}
      aria-busy=${isLoading ? 'true' : nothing}
      aria-current=${isOnStage ? 'true' : nothing}
      aria-label=${status}
      title=${[validationError || status, hotkeyHint].filter(Boolean).join(' · ')}
      data-validation-error=${validationError}
      data-item-scene-runtime-ready=${runtimeCapabilityReady}
      data-item-scene-runtime-reason=${runtimeCapabilityReason}>
      <button class="btn btn-ghost btn-sm cp-item-scene-settings" type="button" data-cp-action="edit-item-scene"
        data-cp-interactive="1" data-item-scene-id=${sceneKey} title=${i18n.t('cp.items.sceneEditorButtonTitle')}
        aria-busy=${isOpening ? 'true' : nothing}>
        ${icon('settings', '⚙')}${i18n.t('cp.items.sceneEditorButton')}
      </button>
      <span class="icon cp-card-glyph" aria-hidden="true"
        style="--icon: var(${publishable ? '--i-shapes' : '--i-triangle-alert'})">✦</span>
      <div class="cp-card-name">${name}</div>
      <div class="cp-card-file">${layersOf(scene)}</div>
      <div class="cp-item-scene-status">${needsHotkey ? i18n.t('cp.costsReload') : status}</div>
    </article>
  `
}

function statusOf({ publishable, validationError }: ItemSceneRecord, isOnStage: boolean): string {
  if (isOnStage) return i18n.t('cp.items.sceneOnStage')
  return publishable ? i18n.t('cp.items.sceneReady') : validationSummary(validationError)
}

/**
 * The total is shown even if it is 0, the other two counts only above 0. With 5 items, 0 web items
 * and 2 pinned ones, the line has two parts: the text for 5 items and the text for 2 pinned items.
 */
function layersOf({ itemCount, webItemCount, pinnedItemCount }: ItemSceneRecord): string {
  return [
    i18n.t('cp.items.sceneItems', { count: itemCount }),
    webItemCount > 0 ? i18n.t('cp.items.sceneWebItems', { count: webItemCount }) : '',
    pinnedItemCount > 0 ? i18n.t('cp.items.scenePinnedItems', { count: pinnedItemCount }) : '',
  ]
    .filter(Boolean)
    .join(' · ')
}
