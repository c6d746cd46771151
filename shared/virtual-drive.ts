/** Used only where neither the settings nor the registry hold a letter; a saved one is never replaced by it. */
export const DEFAULT_VIRTUAL_DRIVE = 'O'

/** One capital letter without colon, else the fallback. */
export function normalizeVirtualDrive(value: unknown, fallback: string = DEFAULT_VIRTUAL_DRIVE): string {
  const letter = driveLetter(String(value ?? '').trim())
  return letter ?? fallback
}

/** The letter that a text names ("o:", "O"), or null. The text is not trimmed. */
export function driveLetter(value: string): string | null {
  const letter = value.toUpperCase().replace(/:$/, '')
  return /^[A-Z]$/.test(letter) ? letter : null
}
