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
