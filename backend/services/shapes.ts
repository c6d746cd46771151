import * as v from 'valibot'

export const text = v.pipe(v.string(), v.nonEmpty())
export const textOrNumber = v.union([v.string(), v.number()])

/** An order number as text. Some answers contain it as a JSON number. */
export const orderNumber = optional(v.pipe(textOrNumber, v.transform(String)))

/** Makes a member optional. A value of another type counts as missing. */
export function optional<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.optional(schema), undefined)
}

/** For answers that need no other member: without this, an error with status 200 would count as a success. */
export const confirmed = { success: v.literal(true) } as const
