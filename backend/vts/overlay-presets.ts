import { randomBytes } from 'node:crypto'
import { clamp } from '../../shared/numbers.ts'
import { isRecord, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { ActionFailure } from '../failures.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'

/** A named setting of VTube Studio's screen colour overlay. VTube Studio gets it as a hotkey in the model's file. */
export interface ColorOverlayPreset {
  readonly id: string
  readonly name: string
  readonly on: boolean
  readonly is_static_color: boolean
  /** Each part of the colour goes from 0 to 1. */
  readonly static_color: { readonly r: number; readonly g: number; readonly b: number; readonly a: number }
  readonly base_value: number
  readonly overlay_value: number
  readonly smoothing: number
  readonly include_items: boolean
  readonly window_name: string
  readonly display_id: string
  /** VTube Studio's number for the source of the colour: 1 for a fixed colour, -1 for a captured window or display. */
  readonly display: number
}

const storedIn = 'co_light_presets.json'

export const overlayOff: ColorOverlayPreset = {
  id: 'builtin_off',
  name: 'OFF',
  on: false,
  is_static_color: true,
  static_color: { r: 1, g: 1, b: 1, a: 1 },
  base_value: 0,
  overlay_value: 0,
  smoothing: 0,
  include_items: false,
  window_name: '',
  display_id: '',
  display: 1,
}

/** Returns the presets in the order in which they were saved, after the built-in one that switches the overlay off. */
export async function readOverlayPresets(): Promise<ColorOverlayPreset[]> {
  return presetsIn(await readStateFile(storedIn))
}

function presetsIn(stored: unknown): ColorOverlayPreset[] {
  const presets = recordsIn(stored)
    .filter(preset => textOf(preset.id) !== '' && preset.id !== overlayOff.id)
    .map(preset => checkedPreset(textOf(preset.id), preset))
  return [overlayOff, ...presets]
}

/** Stores a preset under its id, or under a new id that begins with `newIdBegins`. Returns the id. */
export async function saveOverlayPreset(
  preset: UnknownRecord,
  id: string,
  options: { readonly newIdBegins: 'custom_' | 'win_'; readonly keepExisting: boolean },
): Promise<string> {
  if (isBuiltin(id))
    throw new ActionFailure({
      zh: '内置光效不能修改',
      en: 'Built-in overlay presets cannot be changed',
      ja: '内蔵のオーバーレイプリセットは変更できません',
    })
  const saved = checkedPreset(id || options.newIdBegins + randomBytes(6).toString('hex'), preset)
  await changeStateFile(storedIn, stored => {
    const presets = presetsIn(stored)
    const position = presets.findIndex(other => other.id === saved.id)
    if (position < 0) return [...presets, saved]
    return options.keepExisting ? stored : presets.with(position, saved)
  })
  return saved.id
}

export async function deleteOverlayPreset(id: string): Promise<void> {
  if (isBuiltin(id))
    throw new ActionFailure({
      zh: '内置光效不能删除',
      en: 'Built-in overlay presets cannot be deleted',
      ja: '内蔵のオーバーレイプリセットは削除できません',
    })
  await changeStateFile(storedIn, stored => {
    const presets = presetsIn(stored)
    const kept = presets.filter(preset => preset.id !== id)
    if (kept.length < presets.length) return kept
    throw new ActionFailure({
      zh: `未找到预设: ${id}`,
      en: `No overlay preset ${id}`,
      ja: `オーバーレイプリセット ${id} はありません`,
    })
  })
}

function isBuiltin(id: string): boolean {
  return id.startsWith('builtin_')
}

/** Checks every member, since presets also come from imported bundles. */
function checkedPreset(id: string, preset: UnknownRecord): ColorOverlayPreset {
  const colour = isRecord(preset.static_color) ? preset.static_color : {}
  const isStatic = preset.is_static_color !== false
  return {
    id,
    name: textOf(preset.name).trim().slice(0, 200) || id,
    on: preset.on !== false,
    is_static_color: isStatic,
    static_color: {
      r: within(colour.r, 0, 1, 0),
      g: within(colour.g, 0, 1, 0),
      b: within(colour.b, 0, 1, 0),
      a: within(colour.a, 0, 1, 1),
    },
    // VTube Studio stores whole numbers, so a fraction would never match what it reports
    base_value: Math.round(within(preset.base_value, 0, 100, 0)),
    overlay_value: Math.round(within(preset.overlay_value, 0, 100, 0)),
    // VTube Studio's slider ends at 60
    smoothing: Math.round(within(preset.smoothing, 0, 60, 0)),
    include_items: preset.include_items !== false,
    window_name: textOf(preset.window_name),
    display_id: textOf(preset.display_id),
    display: Math.round(within(preset.display, -1, 64, isStatic ? 1 : -1)),
  }
}

function within(value: unknown, low: number, high: number, otherwise: number): number {
  const number = value === '' || value === null ? Number.NaN : Number(value)
  return Number.isFinite(number) ? clamp(number, low, high) : otherwise
}
