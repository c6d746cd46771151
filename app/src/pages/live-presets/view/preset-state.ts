import { html, nothing, type TemplateResult } from 'lit-html'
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

/**
 * Returns the main button of a card: end, download again, or start. It is the same element in each state and never
 * `disabled` while the preset is being prepared, since the browser would drop the keyboard focus.
 */
export function primaryButton({ isBusy, isOnAir, isVtsMissing, isDamaged }: PresetState): TemplateResult {
  if (isOnAir) {
    // Ending the preset also resets what the user had in the scene before
    const title = i18n.t('cp.playbackCleanup.resetTitle', { items: CPPlaybackCleanup.summary() })
    return mainButton({
      style: 'btn-live',
      action: 'deactivate',
      icon: icon('stop', '■'),
      text: 'livePresets.unuse',
      title,
    })
  }
  if (isBusy) return mainButton({ icon: icon('hourglass', '⏳'), text: 'livePresets.preparing' })
  const style = 'btn-primary'
  if (isDamaged) {
    return mainButton({ style, action: 'fetch-again', icon: icon('download', '⬇'), text: 'livePresets.fetchAgain' })
  }
  const play = icon('play-filled', '▶')
  return mainButton({ style, action: 'enable', icon: play, text: 'livePresets.use', isDisabled: isVtsMissing })
}

interface MainButton {
  readonly style?: string
  /** Missing while a click does nothing. */
  readonly action?: string
  readonly icon: TemplateResult
  readonly text: string
  readonly title?: string
  readonly isDisabled?: boolean
}

function mainButton({ style = '', action, icon, text, title, isDisabled = false }: MainButton): TemplateResult {
  return html`
    <button class="btn ${style}" type="button" data-action=${action ?? nothing} title=${title ?? nothing}
      aria-disabled=${action ? nothing : 'true'} ?disabled=${isDisabled}>${icon}${i18n.t(text)}</button>
  `
}
