/** How the page's local storage keeps a value: a text as it is, all else as JSON. */
export function storedText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value)
}

export function storedValue(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
