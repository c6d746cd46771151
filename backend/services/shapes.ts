import * as v from 'valibot'

export const text = v.pipe(v.string(), v.nonEmpty())
export const textOrNumber = v.union([v.string(), v.number()])

/** The number of an order, which some answers give as a number indeed. */
export const orderNumber = optional(v.pipe(textOrNumber, v.transform(String)))

/** A member that a page can do without: one of another kind counts as missing. */
export function optional<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.optional(schema), undefined)
}
