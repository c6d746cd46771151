import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { insideFolder, replaceFile } from '../../platform/files.ts'
import { whileClaimed } from '../../platform/shared-file.ts'
import { clamp } from '../../shared/numbers.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { readJsonFile } from '../json-file.ts'

/**
 * Stored presets of VTube Studio's post-processing effects. The inner shape of the files is not public, only that they
 * name values by the `internalID` that the plugin API uses. So one walk finds each known id, either as a member name
 * or as a text beside its value, whatever lies around it.
 */

export const presetEnding = '.effects.json'

/** Values by `internalID`, as the plugin API writes them: numbers with a point, `true`, colours as 8 hexadecimal digits. */
export type EffectValues = ReadonlyMap<string, string>

export async function presetNames(folder: string): Promise<string[]> {
  const files = await readdir(folder).catch(() => [])
  return files.filter(file => file.endsWith(presetEnding)).map(file => file.slice(0, -presetEnding.length))
}

/** The path of a preset, or null when the name would lead elsewhere. */
export function presetFile(folder: string, name: string): string | null {
  return name === '' ? null : insideFolder(folder, name + presetEnding)
}

/** The content of a stored preset, or null when there is none that can be read. */
export async function readPreset(folder: string, name: string): Promise<unknown> {
  const file = presetFile(folder, name)
  return file ? readJsonFile(file) : null
}

/**
 * Stores the values in the shape of a preset that VTube Studio wrote itself; it may refuse any other. What nobody could
 * see stays as the preset had it. False: there is a file whose shape we do not know, and it is left alone.
 */
export function writePreset(
  folder: string,
  name: string,
  values: EffectValues,
  unseen: ReadonlySet<string>,
): Promise<boolean> {
  return whileClaimed(folder, async () => {
    const stored = valuesOf(await readPreset(folder, name), values.keys())
    const file = presetFile(folder, name)
    if (stored.size === 0 && file && existsSync(file)) return false
    const kept = [...stored].filter(([id]) => unseen.has(id))
    const wanted = new Map([...values, ...kept])
    const mould = await findMould(folder, name, values)
    await savePreset(folder, name, mould ? withValues(mould, wanted) : Object.fromEntries(wanted))
    return true
  })
}

/** Stores a preset as it is, under a name that it may also carry inside. The caller has claimed the folder. */
export async function savePreset(folder: string, name: string, preset: unknown): Promise<void> {
  const file = presetFile(folder, name)
  if (!file) throw new Error(`Not a preset name: ${name}`)
  await replaceFile(file, JSON.stringify(preset, null, 4))
}

/** Some member at the top may repeat the name of the file. */
export function renamedPreset(preset: unknown, from: string, to: string): unknown {
  if (!isRecord(preset)) return preset
  return Object.fromEntries(Object.entries(preset).map(([member, value]) => [member, value === from ? to : value]))
}

/** The values that a preset holds for the ids given; ids that it does not know are left out. */
export function valuesOf(preset: unknown, ids: Iterable<string>): Map<string, string> {
  const found = new Map<string, string>()
  walk(preset, new Set(ids), (id, value) => {
    const text = textOfValue(value)
    if (text !== null && !found.has(id)) found.set(id, text)
    return value
  })
  return found
}

/** A copy of the preset with these values; all else stays as it was. */
export function withValues(preset: unknown, values: EffectValues): unknown {
  const known = new Set(valuesOf(preset, values.keys()).keys())
  const missing = [...values.keys()].filter(id => !known.has(id))
  const whole = structuredClone(preset)
  if (missing.length > 0) makeRoom(whole, known, missing)
  return walk(whole, new Set(values.keys()), (id, value) => likeBefore(value, values.get(id) ?? ''))
}

/** Adds ids that the preset lacks, such as those of newer effects, beside one that it has and in the same form. */
function makeRoom(node: unknown, known: ReadonlySet<string>, missing: readonly string[]): boolean {
  if (!Array.isArray(node) && !isRecord(node)) return false
  const idOf = (member: unknown) => (isRecord(member) ? valueBesideId(member, known)?.id : undefined)
  const sample = Object.entries(node).find(([name, member]) => (known.has(name) && isValue(member)) || idOf(member))
  if (!sample) return Object.values(node).some(member => makeRoom(member, known, missing))
  const [name, member] = sample
  const added = missing.map(id => [id, renamedPreset(member, idOf(member) ?? name, id)] as const)
  if (Array.isArray(node)) node.push(...added.map(([, entry]) => entry))
  else Object.assign(node, Object.fromEntries(added))
  return true
}

/** The preset itself when it exists, so that saving keeps what VTube Studio stored beside the values, else any other. */
async function findMould(folder: string, name: string, values: EffectValues): Promise<unknown> {
  for (const candidate of [name, ...(await presetNames(folder))]) {
    const preset = await readPreset(folder, candidate)
    const isOfVts = !isPlainList(preset) && valuesOf(preset, values.keys()).size > 0
    if (isOfVts) return renamedPreset(preset, candidate, name)
  }
  return null
}

/** The shape that we write when no other is at hand. */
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

/** `{ "ID": "Bloom_Strength", "Value": 0.5 }`, whatever the two members are called. */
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

/** Keeps the kind of value that the file had, where the text allows it: a number stays a number. */
function likeBefore(before: unknown, text: string): unknown {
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
