import { lstatIfThere, namesOnConnectedDisk } from '../../platform/file-lookup.ts'
import { insideFolder, replaceFile } from '../../platform/files.ts'
import { withFileLock } from '../../platform/shared-file.ts'
import { clamp } from '../../shared/numbers.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { readJsonIfThere } from '../json-file.ts'

/**
 * Reads and writes VTube Studio's presets of post-processing effects. Their format is not public. Only this is known:
 * each value has the `internalID` of the plugin API, either as its member name or as a text beside it. So all functions
 * search the whole file for known ids.
 */

export const presetExtension = '.effects.json'

/**
 * Values by `internalID`, written as in the plugin API: numbers with a point, `true`, colours as 8 hexadecimal digits.
 */
export type EffectValues = ReadonlyMap<string, string>

/** Lists the presets. Throws when the folder can't be read: the names of existing presets would pass for free. */
export async function presetNames(folder: string): Promise<string[]> {
  const files = await namesOnConnectedDisk(folder)
  return files.filter(file => file.endsWith(presetExtension)).map(file => file.slice(0, -presetExtension.length))
}

/** Returns the path of a preset; null when the name would lead out of the folder. */
export function presetFile(folder: string, name: string): string | null {
  return name === '' ? null : insideFolder(folder, name + presetExtension)
}

/** Returns the content of a stored preset. Null when it is missing or damaged; throws when it can't be read now. */
export async function readPreset(folder: string, name: string): Promise<unknown> {
  const file = presetFile(folder, name)
  return file ? readJsonIfThere(file) : null
}

/**
 * Stores values as a preset. Uses an existing preset as the pattern, since VTube Studio may refuse any other format.
 * Ids in `unseen` keep their stored values. Returns false and changes nothing when the file has an unknown format.
 */
export function writePreset(
  folder: string,
  name: string,
  values: EffectValues,
  unseen: ReadonlySet<string>,
): Promise<boolean> {
  return withFileLock(folder, async () => {
    const present = await readPreset(folder, name)
    const stored = valuesOf(present, values.keys())
    const file = presetFile(folder, name)
    if (stored.size === 0 && file && (await lstatIfThere(file))) return false
    const kept = [...stored].filter(([id]) => unseen.has(id))
    const wanted = new Map([...values, ...kept])
    const pattern = isPattern(present, values) ? present : await findPattern(folder, name, values)
    await savePreset(folder, name, pattern ? withValues(pattern, wanted) : Object.fromEntries(wanted))
    return true
  })
}

/** Stores the content of a preset. The caller must have locked the folder. */
export async function savePreset(folder: string, name: string, preset: unknown): Promise<void> {
  const file = presetFile(folder, name)
  if (!file) throw new Error(`Not a preset name: ${name}`)
  await replaceFile(file, JSON.stringify(preset, null, 4))
}

/** Replaces the preset's name where a top-level member repeats it. */
export function renamedPreset(preset: unknown, from: string, to: string): unknown {
  if (!isRecord(preset)) return preset
  return Object.fromEntries(Object.entries(preset).map(([member, value]) => [member, value === from ? to : value]))
}

/** Returns the stored values of the given ids. Ids that the preset lacks are left out. */
export function valuesOf(preset: unknown, ids: Iterable<string>): Map<string, string> {
  const found = new Map<string, string>()
  walk(preset, new Set(ids), (id, value) => {
    const text = textOfValue(value)
    if (text !== null && !found.has(id)) found.set(id, text)
    return value
  })
  return found
}

/** Returns a copy of the preset with new values. Everything else stays. */
export function withValues(preset: unknown, values: EffectValues): unknown {
  const known = new Set(valuesOf(preset, values.keys()).keys())
  const missing = [...values.keys()].filter(id => !known.has(id))
  const copy = structuredClone(preset)
  if (missing.length > 0) addMissingIds(copy, known, missing)
  return walk(copy, new Set(values.keys()), (id, value) => convertLike(value, values.get(id) ?? ''))
}

/**
 * Adds missing ids, such as those of newer effects, as copies of a known entry beside it. False when no known entry is
 * found.
 */
function addMissingIds(node: unknown, known: ReadonlySet<string>, missing: readonly string[]): boolean {
  if (!Array.isArray(node) && !isRecord(node)) return false
  const idOf = (member: unknown) => (isRecord(member) ? valueBesideId(member, known)?.id : undefined)
  const sample = Object.entries(node).find(([name, member]) => (known.has(name) && isValue(member)) || idOf(member))
  if (!sample) return Object.values(node).some(member => addMissingIds(member, known, missing))
  const [name, member] = sample
  const added = missing.map(id => [id, renamedPreset(member, idOf(member) ?? name, id)] as const)
  if (Array.isArray(node)) node.push(...added.map(([, entry]) => entry))
  else Object.assign(node, Object.fromEntries(added))
  return true
}

/** Returns another preset of VTube Studio under the new name, for a preset that doesn't exist yet. Null without any. */
async function findPattern(folder: string, name: string, values: EffectValues): Promise<unknown> {
  for (const candidate of await presetNames(folder)) {
    const preset = await readPreset(folder, candidate).catch(() => null)
    if (isPattern(preset, values)) return renamedPreset(preset, candidate, name)
  }
  return null
}

/** True for a preset that VTube Studio has saved. It can have more beside the values, which saving must keep. */
function isPattern(preset: unknown, values: EffectValues): boolean {
  return !isPlainList(preset) && valuesOf(preset, values.keys()).size > 0
}

/** True for the simple format that `writePreset` uses when there is no pattern. */
function isPlainList(preset: unknown): boolean {
  return isRecord(preset) && Object.values(preset).every(value => typeof value === 'string')
}

type Replace = (id: string, value: unknown) => unknown

function walk(node: unknown, ids: ReadonlySet<string>, replace: Replace): unknown {
  if (Array.isArray(node)) return node.map(element => walk(element, ids, replace))
  if (!isRecord(node)) return node
  const beside = valueBesideId(node, ids)
  const members = Object.entries(node).map(([name, value]): [string, unknown] => {
    if (beside && name === beside.member) return [name, replace(beside.id, value)]
    if (ids.has(name) && isValue(value)) return [name, replace(name, value)]
    return [name, walk(value, ids, replace)]
  })
  return Object.fromEntries(members)
}

/** Finds entries such as `{ "ID": "Bloom_Strength", "Value": 0.5 }`, whatever the two members are called. */
function valueBesideId(node: UnknownRecord, ids: ReadonlySet<string>): { id: string; member: string } | null {
  const named = Object.entries(node).find(([, value]) => typeof value === 'string' && ids.has(value))
  if (!named) return null
  const [idMember, id] = named
  const values = Object.keys(node).filter(member => member !== idMember && isValue(node[member]))
  const member = values.find(name => /value/i.test(name)) ?? values[0]
  return member === undefined ? null : { id: String(id), member }
}

function isValue(value: unknown): boolean {
  return ['string', 'number', 'boolean'].includes(typeof value) || isColour(value)
}

function isColour(value: unknown): value is Record<'r' | 'g' | 'b' | 'a', number> {
  return isRecord(value) && ['r', 'g', 'b', 'a'].every(channel => typeof value[channel] === 'number')
}

function textOfValue(value: unknown): string | null {
  if (isColour(value)) return [value.r, value.g, value.b, value.a].map(hexadecimal).join('')
  return isValue(value) ? String(value) : null
}

/** Converts a text to the type that the file had: a number stays a number, a colour a colour. */
function convertLike(before: unknown, text: string): unknown {
  if (typeof before === 'number' && text !== '' && Number.isFinite(Number(text))) return Number(text)
  if (typeof before === 'boolean' && /^(true|false)$/i.test(text)) return text.toLowerCase() === 'true'
  if (!isColour(before) || !/^[0-9a-f]{8}$/i.test(text)) return text
  const channel = (index: number) => Number.parseInt(text.slice(index * 2, index * 2 + 2), 16) / 255
  return { ...before, r: channel(0), g: channel(1), b: channel(2), a: channel(3) }
}

function hexadecimal(channel: number): string {
  return Math.round(clamp(channel, 0, 1) * 255)
    .toString(16)
    .toUpperCase()
    .padStart(2, '0')
}
