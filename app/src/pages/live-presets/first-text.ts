/** The first value that says something, without the space around it. What packages hold may be of any type. */
export function firstText(...values: readonly unknown[]): string {
  for (const value of values) {
    const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
    if (text !== '') return text
  }
  return ''
}
