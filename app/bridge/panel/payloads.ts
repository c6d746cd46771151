/** Returns the first value that is neither undefined nor null, or else an empty text, which means "not given". */
export function valueOrEmpty(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined && value !== null) ?? ''
}

/** Removes members that are undefined or null. */
export function withoutMissing(members: object): object {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined && value !== null))
}

/** Turns a flag into the text that the backend expects. A text counts as true only if it is "true" or "1". */
export function flagText(value: unknown, fallback: boolean): 'true' | 'false' {
  const flag = typeof value === 'string' ? value === 'true' || value === '1' : Boolean(value ?? fallback)
  return flag ? 'true' : 'false'
}
