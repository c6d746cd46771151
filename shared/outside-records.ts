import * as v from 'valibot'

/**
 * Schemas for records that others have written: packages, bundles, answers of web services. What the program cannot do
 * without stands as it is (`v.string()`), and its absence refuses the record. All else takes a harmless value.
 */

export const text = v.fallback(v.string(), '')
export const flag = v.fallback(v.boolean(), false)

/** A text that may be missing. Anything else in its place counts as missing too. */
export const optionalText = v.fallback(v.optional(v.string()), undefined)

/** Keeps the entries that fit. One that a later version of the format has brought must not cost the others. */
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

/** Far above what people set up by hand. More would keep the pages busy for ever, or be more than they can hold. */
const mostIn: Readonly<Record<string, number>> = {
  steps: 5000,
  audios: 300,
  scripts: 2000,
  folders: 2000,
  resourceConfigs: 5000,
  livePresets: 500,
  packages: 500,
}
const mostElsewhere = 10_000
const mostInAll = { steps: 100_000, overlays: 200, characters: 20_000_000, media: 64_000_000 }
const mostLevels = 100
const mostCharacters = 100_000
const longestName = 1000

/**
 * True for a record that nobody has set up. Asked of everything that a stranger can have written, before any of it is
 * copied, stored or drawn.
 */
export function isBoundless(content: unknown): boolean {
  const found = { steps: 0, overlays: 0, characters: 0, media: 0 }
  return goesTooFar(content, '', mostLevels)

  function goesTooFar(value: unknown, name: string, levelsLeft: number): boolean {
    if (typeof value === 'string') return isTooLong(value)
    if (typeof value !== 'object' || value === null) return false
    const members = Object.entries(value)
    if (name === 'steps') found.steps += members.length
    // each of them is saved by a command of its own
    if ('domain' in value && value.domain === 'colorOverlay') found.overlays += 1
    const isTooMuch = found.steps > mostInAll.steps || found.overlays > mostInAll.overlays
    if (isTooMuch || levelsLeft === 0 || members.length > (mostIn[name] ?? mostElsewhere)) return true
    return members.some(([member, entry]) => member.length > longestName || goesTooFar(entry, member, levelsLeft - 1))
  }

  /** Pictures and music may stand in a record as they are. */
  function isTooLong(text: string): boolean {
    const kind = text.startsWith('data:') ? 'media' : 'characters'
    found[kind] += text.length
    return found[kind] > mostInAll[kind] || (kind === 'characters' && text.length > mostCharacters)
  }
}
