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

/** Far above what people set up by hand. */
const most = { levels: 100, members: 50_000, steps: 5000, characters: 100_000 }

/**
 * True for a record that nobody has set up: copying, storing or drawing it would keep the program busy for ever, or end in
 * an overflow. Asked of everything that a stranger can have written, before any of it is used.
 */
export function isBoundless(content: unknown, name = '', levelsLeft = most.levels): boolean {
  // Pictures and music may stand in a record as they are
  if (typeof content === 'string') return content.length > most.characters && !content.startsWith('data:')
  if (typeof content !== 'object' || content === null) return false
  const members = Object.entries(content)
  if (levelsLeft === 0 || members.length > (name === 'steps' ? most.steps : most.members)) return true
  return members.some(([member, value]) => isBoundless(value, member, levelsLeft - 1))
}
