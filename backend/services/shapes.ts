import * as v from 'valibot'

export const text = v.pipe(v.string(), v.nonEmpty())
export const textOrNumber = v.union([v.string(), v.number()])

/** A member that a page can do without: one of another kind counts as missing. */
export function optional<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.optional(schema), undefined)
}
