import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { ItemLoadPayload } from '../../../../bridge/control-panel.ts'
import { cpUserData } from '../user-data.ts'

/** How the user wants an item to come on stage. */
export interface ItemLoadSettings {
  /** Takes the place of those of the same file. */
  readonly uniqueInstance: boolean
  /** Comes to the place below, not to VTube Studio's usual one. */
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
  /** Is kept off the model, to which VTube Studio pins whatever lands on it. */
  readonly unpinFromModel: boolean
  readonly flipped: boolean
}

export function getLoadSettings(fileName: string): ItemLoadSettings {
  return readLoadSettings(stored('load', fileName))
}

export function setLoadSettings(fileName: string, patch: Partial<ItemLoadSettings>): void {
  store('load', fileName, { ...patch })
}

/** The layer on which the item was last put. */
export function getLayer(fileName: string): number | null {
  return numberIn(stored('order', fileName).order)
}

export function setLayer(fileName: string, order: number): void {
  store('order', fileName, { order })
  if (getLoadSettings(fileName).useTransform) setLoadSettings(fileName, { order })
}

/** Whether VTube Studio's pinning is undone whenever it happens. */
export function isKeptOffModel(fileName: string): boolean {
  return stored('runtime', fileName).unpinFromModel === true || stored('load', fileName).unpinFromModel === true
}

/** For this time, until the user takes it back. */
export function keepOffModel(fileName: string): void {
  store('runtime', fileName, { unpinFromModel: true })
}

/** For this time and all later ones. */
export function setKeptOffModel(fileName: string, unpinFromModel: boolean): void {
  store('runtime', fileName, { unpinFromModel })
  setLoadSettings(fileName, { unpinFromModel })
}

/** What VTube Studio is asked for. Some callers, such as workflows, have settings of their own for this one time. */
export function itemLoad(fileName: string, override?: unknown): ItemLoadPayload {
  const settings = withOverride(getLoadSettings(fileName), override)
  const { uniqueInstance, fadeTime, locked, unpinFromModel, flipped } = settings
  const { useTransform, positionX, positionY, size, rotation } = settings
  // A live preset brings the layer on which its author has put the item
  const layer = (isRecord(override) ? numberIn(override.layer) : null) ?? getLayer(fileName)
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

/** Whoever names a place wants the item to be there. */
function withOverride(settings: ItemLoadSettings, override: unknown): ItemLoadSettings {
  if (!isRecord(override)) return settings
  const places = [override.positionX, override.positionY, override.size, override.rotation, override.order]
  const namesPlace = override.useTransform !== false && places.some(isFilled)
  return readLoadSettings({ ...settings, ...override, ...(namesPlace ? { useTransform: true } : {}) })
}

/** Nobody has chosen what equals the defaults. */
export function isUsualLoad(record: UnknownRecord): boolean {
  return JSON.stringify(readLoadSettings(record)) === JSON.stringify(readLoadSettings({}))
}

function readLoadSettings(record: UnknownRecord): ItemLoadSettings {
  const { uniqueInstance, useTransform, positionX, positionY, size, rotation, order, fadeTime } = record
  return {
    uniqueInstance: uniqueInstance !== false,
    useTransform: Boolean(useTransform),
    positionX: numberIn(positionX) ?? 0,
    positionY: numberIn(positionY) ?? 0,
    size: numberIn(size) ?? 0.32,
    rotation: numberIn(rotation) ?? 0,
    order: numberIn(order),
    fadeTime: numberIn(fadeTime) ?? 0.5,
    locked: Boolean(record.locked),
    unpinFromModel: Boolean(record.unpinFromModel),
    flipped: Boolean(record.flipped),
  }
}

/** Records of other times and places have numbers as texts, too. */
function numberIn(value: unknown): number | null {
  const number = Number(value)
  return isFilled(value) && Number.isFinite(number) ? number : null
}

function isFilled(value: unknown): boolean {
  return value !== undefined && value !== null && value !== ''
}

/** Beside the entry of the card itself, which has its name and star. */
type SettingsPart = 'load' | 'order' | 'runtime'

function stored(part: SettingsPart, fileName: string): UnknownRecord {
  return cpUserData.getMeta('items', `${part}:${fileName}`)
}

function store(part: SettingsPart, fileName: string, patch: UnknownRecord): void {
  cpUserData.setMeta('items', `${part}:${fileName}`, patch)
}
