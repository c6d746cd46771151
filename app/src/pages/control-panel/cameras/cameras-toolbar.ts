/*
 * Builds the row of buttons above the camera cards. The buttons carry only action names, and the
 * tab that draws them handles the clicks. What changes between redraws comes in as arguments: the
 * global body type marks its button and names itself in the tooltip, and the motion's state
 * decides how the stop button looks.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { createFolderButton, toolbarButton } from '../cards/buttons.ts'
import { shareButtons } from '../cards/share.ts'
import type { CPTabBase } from '../tab-base.ts'
import type { BodyTypeAdjustments } from './body-types.ts'
import type { CameraMotion } from './motion/camera-motion.ts'

export function camerasToolbar(
  tab: CPTabBase,
  bodyType: BodyTypeAdjustments | null,
  state: CameraMotion['state'],
): TemplateResult {
  // Null means that no global body type is set. Other values add `has-global-body` and put the
  // current name in the tooltip.
  return html`
    ${toolbarButton({
      action: 'create-camera',
      label: tab.t('cp.cameras.saveCamera'),
      title: tab.t('cp.cameras.saveCurrentTitle'),
      icon: ['plus', '➕'],
    })}
    ${createFolderButton()}
    ${shareButtons(tab.t('cp.cameras.selectExportTitle'), tab.t('cp.cameras.importTitle'))}
    ${toolbarButton({
      action: 'get-position',
      label: tab.t('cp.cameras.getPosition'),
      title: tab.t('cp.cameras.getPositionTitle'),
      icon: ['locate-fixed', '🎯'],
      className: 'cp-btn-get-position',
    })}
    ${toolbarButton({
      action: 'reset-camera-view',
      label: tab.t('cp.cameras.resetView'),
      title: tab.t('cp.cameras.resetViewTitle'),
      icon: ['rotate-ccw', '↺'],
      className: 'cp-btn-reset-camera-view',
    })}
    ${toolbarButton({
      action: 'global-body-type',
      label: tab.t('cp.cameras.bodyComp'),
      title: bodyType ? titleOf(tab, bodyType) : tab.t('cp.cameras.bodyCompTitle'),
      icon: ['person-standing', '👤'],
      className: `cp-btn-global-body-type ${bodyType ? 'has-global-body' : ''}`,
    })}
    ${toolbarButton({
      action: 'refresh-cameras',
      label: tab.t('cp.refresh'),
      title: tab.t('cp.refresh'),
      icon: ['refresh-cw', '🔄'],
      className: 'cp-btn-refresh',
    })}
    ${stopButton(tab, state)}
  `
}

/**
 * An empty or missing label falls back to the preset: `{ preset: 'teen' }` is shown under the
 * user's word for `teen`, if there is one.
 */
function titleOf(tab: CPTabBase, { label, preset = '' }: BodyTypeAdjustments): string {
  return tab.t('cp.cameras.currentBodyCompTitle', '', { name: inUserLanguage(label || preset) })
}

/**
 * Needs a key for each state of the motion, since `stopButton` looks the title up by state.
 */
const stopTitles = {
  idle: 'cp.cameras.stopTitle',
  running: 'cp.cameras.stopExecutionTitle',
  stopping: 'cp.cameras.stoppingTitle',
} as const

/** Pink, like all buttons that end what viewers see. */
function stopButton(tab: CPTabBase, state: CameraMotion['state']): TemplateResult {
  // While the motion is stopping, the button stays visible but disabled, so a second click can't
  // ask again.
  const isStopping = state === 'stopping'
  const title = tab.t(stopTitles[state])
  const label = tab.t(isStopping ? 'cp.cameras.stopping' : 'cp.cameras.stopExecution')
  // The button is always rendered and only hidden when idle. `aria-busy` is a plain attribute that
  // gets the text `true` or `false`, while those with `?` are added or removed as a whole.
  return html`
    <button class="btn btn-live cp-btn-stop-camera" type="button" data-cp-action="stop-camera" data-cp-interactive="1"
      title=${title} aria-busy=${isStopping} ?disabled=${isStopping} ?hidden=${state === 'idle'}
    >${icon('stop', '■')}${label}</button>
  `
}
