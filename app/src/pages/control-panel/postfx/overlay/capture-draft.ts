import type { Option } from '../../../../components/select.ts'
import type { NewOverlayPreset, PresetValues } from './preset-values.ts'

export type CaptureMode = 'screen' | 'window'

/** Screens and windows whose colours an overlay can use. */
export type CaptureSources = Readonly<Record<CaptureMode, readonly Option[]>>

export interface CaptureDraft {
  readonly mode: CaptureMode
  /** Selected screen and window. Empty for none. */
  readonly chosen: Readonly<Record<CaptureMode, string>>
  readonly values: PresetValues
}

export function captureDraft({ screen, window }: CaptureSources): CaptureDraft {
  const canChoose = screen.length > 0 && window.length > 0
  return {
    mode: screen.length === 0 && window.length > 0 ? 'window' : 'screen',
    chosen: { screen: canChoose ? (screen[0]?.value ?? '') : '', window: '' },
    values: { base_value: 12, overlay_value: 30, smoothing: 15, include_items: true },
  }
}

/** Returns the preset described by the form. Null if no screen or window is selected. */
export function capturePreset(
  { mode, chosen, values }: CaptureDraft,
  sources: CaptureSources,
): NewOverlayPreset | null {
  const source = sources[mode].find(({ value }) => value === chosen[mode])
  if (!source) return null
  return {
    name: source.label,
    on: true,
    is_static_color: false,
    static_color: { r: 0, g: 0, b: 0, a: 1 },
    ...values,
    window_name: mode === 'window' ? source.value : '',
    display_id: mode === 'screen' ? source.value : '',
    display: -1,
  }
}
