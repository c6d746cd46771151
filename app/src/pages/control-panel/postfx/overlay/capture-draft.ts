import type { Option } from '../../../../components/select.ts'
import type { NewOverlayPreset, PresetValues } from './preset-values.ts'

export type CaptureMode = 'screen' | 'window'

/** What the light can be taken from. */
export type CaptureSources = Readonly<Record<CaptureMode, readonly Option[]>>

export interface CaptureDraft {
  readonly mode: CaptureMode
  /** What is chosen in each mode; empty for nothing. */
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

/** Null while nothing is chosen. */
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
