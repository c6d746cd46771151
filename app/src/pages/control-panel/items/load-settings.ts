import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { ItemLoadPayload } from '../../../../bridge/control-panel.ts'
import { cpUserData } from '../user-data.ts'

export interface ItemLoadSettings {
  /** Replaces loaded instances of the same file. */
  readonly uniqueInstance: boolean
  /** Uses the position, size and rotation below instead of VTube Studio's defaults. */
  readonly useTransform: boolean
  readonly positionX: number
  readonly positionY: number
  readonly size: number
  /** In degrees. */
  readonly rotation: number
  /** Layer in front of the model or, below zero, behind it. */
  readonly order: number | null
  /** In seconds. */
  readonly fadeTime: number
  readonly locked: boolean
  /** Unpins the item from the model. VTube Studio pins items that are dropped on the model. */
  readonly unpinFromModel: boolean
  readonly flipped: boolean
}

export function getLoadSettings(fileName: string): ItemLoadSettings {
  return readLoadSettings(stored('load', fileName))
}

export function setLoadSettings(fileName: string, patch: Partial<ItemLoadSettings>): void {
  store('load', fileName, { ...patch })
}

/** Returns the layer that the user last chose for the item. */
export function getLayer(fileName: string): number | null {
  return parseNumber(stored('order', fileName).order)
}

export function setLayer(fileName: string, order: number): void {
  store('order', fileName, { order })
  if (getLoadSettings(fileName).useTransform) setLoadSettings(fileName, { order })
}

/** Whether the item is unpinned whenever VTube Studio pins it to the model. */
export function isKeptOffModel(fileName: string): boolean {
  return stored('runtime', fileName).unpinFromModel === true || stored('load', fileName).unpinFromModel === true
}

/** Keeps the item off the model until the user changes this. Doesn't change its load settings. */
export function keepOffModel(fileName: string): void {
  store('runtime', fileName, { unpinFromModel: true })
}

/** Sets whether the item is kept off the model, now and whenever it is loaded. */
export function setKeptOffModel(fileName: string, unpinFromModel: boolean): void {
  store('runtime', fileName, { unpinFromModel })
  setLoadSettings(fileName, { unpinFromModel })
}

/**
 * Returns the request that loads an item. `override` replaces settings for this load only, for example from a workflow.
 */
export function itemLoad(fileName: string, override?: unknown): ItemLoadPayload {
  const settings = withOverride(getLoadSettings(fileName), override)
  const { uniqueInstance, fadeTime, locked, unpinFromModel, flipped } = settings
  const { useTransform, positionX, positionY, size, rotation } = settings
  // Live presets contain the layer that their author chose
  const layer = (isRecord(override) ? parseNumber(override.layer) : null) ?? getLayer(fileName)
  const order = useTransform ? (settings.order ?? layer ?? 1) : layer
  return {
    fileName,
    uniqueInstance,
    fadeTime,
    locked,
    unpinFromModel,
    flipped,
    ...(useTransform ? { positionX, positionY, size, rotation } : {}),
    ...(order === null ? {} : { order }),
  }
}

/** Applies the overriding settings. If they contain a position, it is used even without `useTransform`. */
function withOverride(settings: ItemLoadSettings, override: unknown): ItemLoadSettings {
  if (!isRecord(override)) return settings
  const positions = [override.positionX, override.positionY, override.size, override.rotation, override.order]
  const hasPosition = override.useTransform !== false && positions.some(isFilled)
  return readLoadSettings({ ...settings, ...override, ...(hasPosition ? { useTransform: true } : {}) })
}

/** Whether the settings equal the defaults. */
export function isDefaultLoad(record: UnknownRecord): boolean {
  return JSON.stringify(readLoadSettings(record)) === JSON.stringify(readLoadSettings({}))
}

function readLoadSettings(record: UnknownRecord): ItemLoadSettings {
  const { uniqueInstance, useTransform, positionX, positionY, size, rotation, order, fadeTime } = record
  return {
    uniqueInstance: uniqueInstance !== false,
    useTransform: Boolean(useTransform),
    positionX: parseNumber(positionX) ?? 0,
    positionY: parseNumber(positionY) ?? 0,
    size: parseNumber(size) ?? 0.32,
    rotation: parseNumber(rotation) ?? 0,
    order: parseNumber(order),
    fadeTime: parseNumber(fadeTime) ?? 0.5,
    locked: Boolean(record.locked),
    unpinFromModel: Boolean(record.unpinFromModel),
    flipped: Boolean(record.flipped),
  }
}

/** Reads a number, also from a text: older records and those from other users have both. */
function parseNumber(value: unknown): number | null {
  const number = Number(value)
  return isFilled(value) && Number.isFinite(number) ? number : null
}

function isFilled(value: unknown): boolean {
  return value !== undefined && value !== null && value !== ''
}

/** Settings are stored apart from the card's own entry, which has its alias and star. */
type SettingsPart = 'load' | 'order' | 'runtime'

function stored(part: SettingsPart, fileName: string): UnknownRecord {
  return cpUserData.getMeta('items', `${part}:${fileName}`)
}

function store(part: SettingsPart, fileName: string, patch: UnknownRecord): void {
  cpUserData.setMeta('items', `${part}:${fileName}`, patch)
}
