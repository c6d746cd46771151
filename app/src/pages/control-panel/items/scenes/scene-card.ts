import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import type { ItemSceneRecord } from '../../../../../bridge/control-panel.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { validationSummary } from './scene-outcome.ts'

interface SceneWork {
  readonly isLoading: boolean
  /** Its settings are being read. */
  readonly isOpening: boolean
}

/**
 * A scene as the user saved it in VTube Studio. One that cannot be shown says why, and its layers can be mended. For the
 * first one the model gets a hotkey, and leaves the stage for it, which is read before the click.
 */
export function sceneCard(scene: ItemSceneRecord, { isLoading, isOpening }: SceneWork): TemplateResult {
  const { sceneKey, name, publishable, validationError, runtimeCapabilityReady, runtimeCapabilityReason } = scene
  const needsHotkey = publishable && !runtimeCapabilityReady
  const status = publishable ? i18n.t('cp.items.sceneReady') : validationSummary(validationError)
  const hotkeyHint = runtimeCapabilityReady ? '' : i18n.t('cp.items.sceneRuntimeUnavailable')
  const classes = { 'is-loading': isLoading, 'is-warning': needsHotkey, 'is-invalid': !publishable }
  return html`
    <article class="cp-card cp-item-card cp-item-scene-card ${classMap(classes)}" tabindex="0" draggable=${publishable}
      data-item-scene-id=${sceneKey}
      data-wf-resource-id=${publishable ? sceneKey : nothing}
      data-wf-resource-type=${publishable ? 'itemScene' : nothing}
      data-wf-resource-module=${publishable ? 'items' : nothing}
      data-wf-disabled=${publishable ? nothing : 'true'}
      aria-disabled=${publishable ? nothing : 'true'}
      aria-busy=${isLoading ? 'true' : nothing}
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

function layersOf({ itemCount, webItemCount, pinnedItemCount }: ItemSceneRecord): string {
  return [i18n.t('cp.items.sceneItems', { count: itemCount }), `${webItemCount} Web`, `${pinnedItemCount} Pin`].join(
    ' · ',
  )
}
