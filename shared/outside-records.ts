import * as v from 'valibot'

/**
 * Schemas for records from packages, bundles and web services. Members that the program needs are strict
 * (`v.string()`): without them the record is refused. All other members get a harmless default.
 */

export const text = v.fallback(v.string(), '')
export const flag = v.fallback(v.boolean(), false)

/** An optional text. A value of another type counts as missing. */
export const optionalText = v.fallback(v.optional(v.string()), undefined)

/** A list without the entries that don't fit the schema, which a later version of the format may have added. */
export function listOf<Entry extends v.GenericSchema>(entry: Entry) {
  return v.pipe(
    v.fallback(v.array(v.unknown()), []),
    v.transform((list): readonly v.InferOutput<Entry>[] =>
      list.flatMap(candidate => {
        const { success, output } = v.safeParse(entry, candidate)
        return success ? [output] : []
      }),
    ),
  )
}

/** Maximum number of entries by member name. Users create far fewer by hand; more would freeze the pages. */
const maxEntries: Readonly<Record<string, number>> = {
  steps: 5000,
  audios: 300,
  scripts: 2000,
  folders: 2000,
  resourceConfigs: 5000,
  livePresets: 500,
  packages: 500,
}
const defaultMaxEntries = 10_000
const maxTotals = { steps: 100_000, overlays: 200, characters: 20_000_000, media: 64_000_000 }
const maxLevels = 100
const maxTextLength = 100_000
const maxNameLength = 1000

/** True for a record that is too large. Check records from outside before they are copied, stored or shown. */
export function isTooLarge(content: unknown): boolean {
  const found = { steps: 0, overlays: 0, characters: 0, media: 0 }
  return exceedsLimits(content, '', maxLevels)

  function exceedsLimits(value: unknown, name: string, levelsLeft: number): boolean {
    if (typeof value === 'string') return isTooLong(value)
    if (typeof value !== 'object' || value === null) return false
    const members = Object.entries(value)
    if (name === 'steps') found.steps += members.length
    // Each overlay is saved by a command of its own
    if ('domain' in value && value.domain === 'colorOverlay') found.overlays += 1
    const isTooMuch = found.steps > maxTotals.steps || found.overlays > maxTotals.overlays
    if (isTooMuch || levelsLeft === 0 || members.length > (maxEntries[name] ?? defaultMaxEntries)) return true
    return members.some(
      ([member, entry]) => member.length > maxNameLength || exceedsLimits(entry, member, levelsLeft - 1),
    )
  }

  /** Adds a text's length to the total. Images and music embedded as `data:` have a higher limit. */
  function isTooLong(text: string): boolean {
    const kind = text.startsWith('data:') ? 'media' : 'characters'
    found[kind] += text.length
    return found[kind] > maxTotals[kind] || (kind === 'characters' && text.length > maxTextLength)
  }
}
