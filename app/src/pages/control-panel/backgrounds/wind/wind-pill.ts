/*
 * Draws a pill that switches the wind on and off, with a button inside it for the settings.
 * Neither has a click listener: they name their action in `data-cp-action`, and the key handler
 * turns a key press into a click, so mouse and keyboard take the same path. `isOn` picks the title
 * and the pressed state while `isLive` alone sets the highlight, so the two can differ.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { PhysicsWind } from './physics-wind.ts'
import { CP_PHYSICS_WIND_ID } from './wind-settings.ts'

/** Returns the switch for the wind, with a button for its settings. Can be dragged into a workflow. */
export function windPill({
  settings,
  isOn,
  isLive,
}: Pick<PhysicsWind, 'settings' | 'isOn' | 'isLive'>): TemplateResult {
  const { baseWind: wind, strength, durationSeconds: duration } = settings
  const title = i18n.t(isOn ? 'cp.backgrounds.windStopTitle' : 'cp.backgrounds.windStartTitle')
  const settingsTitle = i18n.t('cp.backgrounds.windSettings')
  return html`
    <span class="cp-physics-wind" title=${i18n.t('cp.backgrounds.windHint', { wind, strength, duration })}>
      <span class="cp-toolbar-btn cp-physics-wind-pill ${isLive ? 'active' : ''}" role="button" tabindex="0" draggable="true"
        aria-pressed=${isOn} title=${title} data-cp-action="toggle-physics-wind" data-physics-wind-id=${CP_PHYSICS_WIND_ID}
        data-wf-resource-id=${CP_PHYSICS_WIND_ID} data-wf-resource-type="physicsWind" @keydown=${clickByKey}
      >${icon('wind', '💨')}${i18n.t('cp.backgrounds.windButton')}<button class="cp-action-btn" type="button"
        title=${settingsTitle} aria-label=${settingsTitle} data-cp-action="edit-physics-wind" data-cp-interactive="1"
      >${icon('settings', '⚙')}</button></span>
    </span>
  `
}

/** Handles the keys of the switch. It isn't a `button`, since it contains one. */
function clickByKey(event: KeyboardEvent): void {
  // Keys pressed on the settings button bubble up to here as well. Without the check of the
  // target, Enter on that button would also switch the wind. A key that is held down counts once,
  // or the wind would flip with each repeat.
  if (event.target !== event.currentTarget || event.repeat || !['Enter', ' '].includes(event.key)) return
  // Keeps the space key from scrolling the page.
  event.preventDefault()
  ;(event.currentTarget as HTMLElement).click()
}
