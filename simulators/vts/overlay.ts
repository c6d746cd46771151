/*
 * Computes the state of the scene lighting that plugins can ask for from the settings a hotkey has
 * recorded. `set` hands over new settings, which take effect after a delay, and `state` derives
 * all reported values from them at each request. Before the first settings arrive, the lighting
 * counts as off and white.
 */
import { clamp } from '../../shared/numbers.ts'
import type { RecordedOverlay } from './model-file.ts'
import type { RequestTable } from './request.ts'
import type { Settings } from './settings.ts'

interface Color {
  readonly r: number
  readonly g: number
  readonly b: number
}

const white: Color = { r: 255, g: 255, b: 255 }

/**
 * The scene lighting. A hotkey restores the settings that it has recorded; the reported state follows a moment later.
 */
export class Overlay {
  readonly #settings: Settings
  /**
   * Called by `set` at once, not after the delay, and only with a time above zero.
   */
  readonly #silence: (milliseconds: number) => void
  #shown: RecordedOverlay | null = null

  constructor(settings: Settings, silence: (milliseconds: number) => void) {
    this.#settings = settings
    this.#silence = silence
  }

  set(recorded: RecordedOverlay): void {
    // Until the timer fires, `state` still reports the previous settings.
    setTimeout(() => {
      this.#shown = recorded
    }, this.#settings.overlayDelay)
    if (this.#settings.overlaySilence > 0) this.#silence(this.#settings.overlaySilence)
  }

  readonly requests: RequestTable = { SceneColorOverlayInfoRequest: () => this.state }

  get state() {
    const shown = this.#shown
    const isOn = shown?.On ?? false
    const baseBrightness = clamp(shown?.BaseValue ?? 0, 0, 100)
    const colorBoost = clamp(shown?.OverlayValue ?? 0, 0, 100)
    const average = isOn && shown ? this.#sourceColor(shown) : white
    // Boost scales the colour and brightness adds to it: a part of 200 with boost 50 and
    // brightness 20 gives 200 + 51 = 251. The sum is capped at 459, and a lighting that is off
    // reports 255.
    const overlay = (part: number) =>
      isOn ? Math.round(Math.min(459, (part * colorBoost) / 50 + (255 * baseBrightness) / 100)) : 255
    // The colour is not measured per part: all three report the same average and differ only in
    // `active`.
    const part = (active: boolean) => ({ active, colorR: average.r, colorG: average.g, colorB: average.b })
    return {
      active: isOn || (shown !== null && this.#settings.overlayStaysActive),
      itemsIncluded: shown?.IncludeItems ?? false,
      isWindowCapture: shown !== null && !shown.IsStaticColor && isWindow(shown.WindowName),
      baseBrightness,
      colorBoost,
      smoothing: clamp(shown?.Smoothing ?? 0, 0, 60),
      colorOverlayR: overlay(average.r),
      colorOverlayG: overlay(average.g),
      colorOverlayB: overlay(average.b),
      colorAvgR: average.r,
      colorAvgG: average.g,
      colorAvgB: average.b,
      leftCapturePart: part(shown?.IncludeLeft ?? false),
      middleCapturePart: part(shown?.IncludeMid ?? false),
      rightCapturePart: part(shown?.IncludeRight ?? false),
    }
  }

  #sourceColor({ IsStaticColor, StaticColor }: RecordedOverlay): Color {
    if (!IsStaticColor) return this.#settings.screenColor
    // Recorded colours run from 0 to 1, so 0.5 becomes 128.
    const scaled = (part: number) => Math.round(part * 255)
    return { r: scaled(StaticColor.r), g: scaled(StaticColor.g), b: scaled(StaticColor.b) }
  }
}

/** True for the title of a window. Displays have names such as `\\.\DISPLAY1`. */
function isWindow(name: string): boolean {
  // "DISPLAY" must stand at the start or after a slash, and its number at the end. "My DISPLAY1"
  // thus counts as a window, and an empty name does not.
  return name !== '' && !/(^|[\\/])DISPLAY\d+$/i.test(name)
}
