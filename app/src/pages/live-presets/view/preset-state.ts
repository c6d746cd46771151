import { html, type TemplateResult } from 'lit-html'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { modelsPage } from '../../models/models-page.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import type { PresetName } from '../show/preset-key.ts'

export interface PresetState {
  /** It is being prepared, or nothing can start at the moment. */
  readonly isBusy: boolean
  /** It plays, or what it has set up is still there. */
  readonly isOnAir: boolean
  /** There is no VTube Studio to show it. */
  readonly isVtsMissing: boolean
  /** Its package has lost files. */
  readonly isDamaged: boolean
}

export function presetStateOf(
  page: LivePresetsPage,
  preset: PresetName & Pick<LivePresetSummary, 'isDamaged'>,
): PresetState {
  return {
    isDamaged: preset.isDamaged,
    isBusy: page.isLivePresetActionBusy(preset),
    isOnAir: page.isLivePresetRunning(preset) || page.isLivePresetActive(preset),
    isVtsMissing: modelsPage.isVtsMissing,
  }
}

/** What is on air can be ended at any time. */
export function primaryButton({ isBusy, isOnAir, isVtsMissing, isDamaged }: PresetState): TemplateResult {
  if (isOnAir) {
    // Also what the user had on stage before
    const cost = i18n.t('cp.playbackCleanup.resetTitle', { items: CPPlaybackCleanup.summary() })
    return html`
      <button class="btn btn-live" type="button" data-action="deactivate" title=${cost}>${icon('stop', '■')}${i18n.t('livePresets.unuse')}</button>
    `
  }
  if (isBusy) {
    return html`<button class="btn" type="button" disabled>${icon('hourglass', '⏳')}${i18n.t('livePresets.preparing')}</button>`
  }
  if (isDamaged) {
    return html`
      <button class="btn btn-primary" type="button" data-action="fetch-again">${icon('download', '⬇')}${i18n.t('livePresets.fetchAgain')}</button>
    `
  }
  return html`
    <button class="btn btn-primary" type="button" data-action="enable" ?disabled=${isVtsMissing}>${icon('play-filled', '▶')}${i18n.t('livePresets.use')}</button>
  `
}
