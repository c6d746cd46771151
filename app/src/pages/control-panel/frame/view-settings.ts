/*
 * Holds the view settings of the panel: card size, card actions, and the state of the sidebar.
 * Stored values pass through the read functions, which replace what is missing or unusable and
 * keep sizes within bounds. The setters clean a change the same way, apply it to the root element
 * and then store it. The two sidebar values are stored under keys of their own and don't touch the
 * root element here.
 */
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { CardSize, CardSizePresets, PanelSettings } from '../panel.ts'

const cardSizePresets: CardSizePresets = {
  small: { width: 130, height: 110 },
  medium: { width: 160, height: 135 },
  large: { width: 190, height: 160 },
}

/**
 * In pixels, like the other bounds. They hold for presets with changed sizes too, not just for
 * `custom`.
 */
export const cardWidth = { min: 110, max: 260 }
export const cardHeight = { min: 80, max: 240 }
export const sidebarWidth = { min: 150, max: 420, defaultWidth: 180 }

/** View settings of the panel. Read once when the page loads, and stored with every change. */
export class ViewSettings {
  /**
   * The older key counts only if the newer one has no value.
   */
  readonly settings = readSettings(cpStateStore.getUi('settings') ?? cpStateStore.getUi('cp_settings'))
  sidebarCollapsed = readCollapsed()
  sidebarWidth = readSidebarWidth(cpStateStore.getUi('cpSidebarWidth'))
  readonly #root: HTMLElement

  constructor(root: HTMLElement) {
    this.#root = root
    this.apply()
  }

  /** Applies the settings as data attributes and CSS properties, which the style sheets of all tabs use. */
  apply(): void {
    const { cardSize, cardActionsMode } = this.settings
    this.#root.dataset.cpCardSize = cardSize.preset
    this.#root.dataset.cpCardActions = cardActionsMode
    for (const [name, pixels] of Object.entries(cardMeasures(cardSize))) {
      this.#root.style.setProperty(name, `${pixels}px`)
    }
  }

  /**
   * Cleans the size and the mode again, since the settings object can be changed from outside.
   * Applying comes after that, so the page gets the same values as the store.
   */
  saveSettings(): void {
    this.settings.cardSize = readCardSize(this.settings.cardSize)
    this.settings.cardActionsMode = readActionsMode(this.settings.cardActionsMode)
    this.apply()
    cpStateStore.setUi('settings', this.settings)
  }

  setCardSizeSettings(change: Partial<CardSize>): CardSize {
    // The current size already has a width and a height, so a change of the preset alone keeps
    // both.
    this.settings.cardSize = readCardSize({ ...this.settings.cardSize, ...change })
    this.saveSettings()
    return this.settings.cardSize
  }

  setCardActionsMode(mode: PanelSettings['cardActionsMode']): PanelSettings['cardActionsMode'] {
    this.settings.cardActionsMode = mode
    this.saveSettings()
    return this.settings.cardActionsMode
  }

  toggleSidebar(): void {
    this.sidebarCollapsed = !this.sidebarCollapsed
    cpStateStore.setUi('sidebarCollapsed', this.sidebarCollapsed)
  }

  saveSidebarWidth(): void {
    cpStateStore.setUi('cpSidebarWidth', this.sidebarWidth)
  }
}

export function getCardSizePresets(): CardSizePresets {
  // A copy, so that callers can't change the defaults used here.
  return structuredClone(cardSizePresets)
}

/** Earlier versions wrote the names with underscores. */
export function readSettings(stored: unknown): PanelSettings {
  const given = isRecord(stored) ? stored : {}
  // A false under either name turns skipping off. Missing or other values leave it on.
  const skips = [given.skipBuiltinAssetsOnExport, given.skip_builtin_assets_on_export]
  return {
    pollInterval: Number(given.pollInterval) || 1,
    cardSize: readCardSize(given.cardSize ?? given.card_size),
    cardActionsMode: readActionsMode(given.cardActionsMode ?? given.card_actions_mode),
    skipBuiltinAssetsOnExport: !skips.includes(false),
  }
}

export function readCardSize(stored: unknown): CardSize {
  const given: UnknownRecord = isRecord(stored) ? stored : {}
  const preset = isPreset(given.preset) ? given.preset : 'large'
  // `custom` has no sizes of its own in the table, so it borrows those of `large`.
  const defaultSize = cardSizePresets[preset === 'custom' ? 'large' : preset]
  return {
    preset,
    width: pixelsWithin(given.width, cardWidth, defaultSize.width),
    height: pixelsWithin(given.height, cardHeight, defaultSize.height),
  }
}

function isPreset(value: unknown): value is CardSize['preset'] {
  // Checks own keys only, since a name such as `toString` would otherwise pass as a preset.
  return value === 'custom' || (typeof value === 'string' && Object.hasOwn(cardSizePresets, value))
}

function readActionsMode(stored: unknown): PanelSettings['cardActionsMode'] {
  return stored === 'hover' ? 'hover' : 'always'
}

/** Returns the sizes of cards as CSS properties. Low cards also get smaller gaps. */
export function cardMeasures({ width, height }: CardSize) {
  // Cards of 160 px or more get full gaps. The lower limit of 0.72 keeps the padding at 10 px and
  // the gap at 9 px, however low the card.
  const density = Math.min(1, Math.max(0.72, height / cardSizePresets.large.height))
  return {
    '--cp-card-width': width,
    '--cp-card-min-height': height,
    '--cp-card-padding': Math.round(14 * density),
    '--cp-card-gap': Math.round(12 * density),
  }
}

function readCollapsed(): boolean {
  // The older key holds the text `true`, not a boolean.
  return cpStateStore.getUi('sidebarCollapsed', cpStateStore.getUi('cp_sidebar_collapsed') === 'true') === true
}

export function readSidebarWidth(stored: unknown): number {
  // Null converts to 0, which would be raised to the minimum of 150. The `||` turns it into the
  // usual 180 instead.
  return pixelsWithin(Number(stored) || sidebarWidth.defaultWidth, sidebarWidth, sidebarWidth.defaultWidth)
}

function pixelsWithin(value: unknown, { min, max }: { readonly min: number; readonly max: number }, fallback: number) {
  const pixels = Number(value)
  return Number.isFinite(pixels) ? Math.min(max, Math.max(min, Math.round(pixels))) : fallback
}
