import type { ColorOverlayPreset, OverlayStatus } from '../../../../../bridge/control-panel.ts'

export type ColorOverlayState = OverlayStatus['overlay']

/**
 * Whether the state is complete. Older versions of VTube Studio leave out members, so their state can't be compared.
 */
export function isComplete(overlay: Partial<ColorOverlayState> | undefined): overlay is ColorOverlayState {
  if (!overlay) return false
  const { active, itemsIncluded, isWindowCapture, baseBrightness, colorBoost, smoothing } = overlay
  return (
    [active, itemsIncluded, isWindowCapture].every(flag => typeof flag === 'boolean') &&
    [baseBrightness, colorBoost, smoothing].every(Number.isFinite)
  )
}

/** Whether VTube Studio shows the preset. */
export function shows(overlay: ColorOverlayState, preset: ColorOverlayPreset): boolean {
  const isNear =
    near(overlay.baseBrightness, preset.base_value) &&
    near(overlay.colorBoost, preset.overlay_value) &&
    near(overlay.smoothing, preset.smoothing)
  // After it was turned off, the overlay can still be reported as active, with neutral values
  if (!preset.on) return !overlay.active || (!overlay.itemsIncluded && isNear)
  return (
    overlay.active &&
    isNear &&
    overlay.itemsIncluded === preset.include_items &&
    overlay.isWindowCapture === capturesWindow(preset) &&
    (!preset.is_static_color || showsColor(overlay, preset.static_color))
  )
}

function capturesWindow({ is_static_color, display_id, window_name }: ColorOverlayPreset): boolean {
  const capturesDisplay = display_id.trim() !== '' || /(^|[\\/])DISPLAY\d+$/i.test(window_name.trim())
  return !is_static_color && !capturesDisplay
}

/** Compares the average colour of the source, not the light on the model, which can be brighter. */
function showsColor(overlay: ColorOverlayState, { r, g, b }: ColorOverlayPreset['static_color']): boolean {
  return near(overlay.colorAvgR, r * 255) && near(overlay.colorAvgG, g * 255) && near(overlay.colorAvgB, b * 255)
}

function near(one: number, other: number): boolean {
  return Math.abs(one - other) <= 2
}
