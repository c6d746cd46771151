import { html, type TemplateResult } from 'lit-html'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { modelsPage } from '../../models/models-page.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import type { PresetId } from '../show/preset-key.ts'

export interface PresetState {
  /** True while the preset is being prepared, or while no preset can start. */
  readonly isBusy: boolean
  /** True while the preset is playing or its scene is still in VTube Studio. */
  readonly isOnAir: boolean
  /** True if no VTube Studio folder is known. */
  readonly isVtsMissing: boolean
  /** True if files of the preset's package are missing. */
  readonly isDamaged: boolean
}

export function presetStateOf(
  page: LivePresetsPage,
  preset: PresetId & Pick<LivePresetSummary, 'isDamaged'>,
): PresetState {
  return {
    isDamaged: preset.isDamaged,
    isBusy: page.isLivePresetActionBusy(preset),
    isOnAir: page.isLivePresetRunning(preset) || page.isLivePresetActive(preset),
    isVtsMissing: modelsPage.isVtsMissing,
  }
}

/** Returns the main button of a card: end, download again, or start. */
export function primaryButton({ isBusy, isOnAir, isVtsMissing, isDamaged }: PresetState): TemplateResult {
  if (isOnAir) {
    // Ending the preset also resets what the user had in the scene before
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
