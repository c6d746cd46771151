/** The first value that is there, else an empty text: "leave as it is". */
export function given(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined && value !== null) ?? ''
}

/** Leaves out members without a value. */
export function present(members: object): object {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined && value !== null))
}

/** Flags travel to the backend as texts. A text is true only as "true" or "1". */
export function flagText(value: unknown, fallback: boolean): 'true' | 'false' {
  const flag = typeof value === 'string' ? value === 'true' || value === '1' : Boolean(value ?? fallback)
  return flag ? 'true' : 'false'
}
