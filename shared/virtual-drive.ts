/** Default drive letter. Used only when neither the settings nor the registry contain one. */
export const DEFAULT_VIRTUAL_DRIVE = 'O'

/** Returns the drive letter as a capital without colon, or the fallback for an invalid value. */
export function normalizeVirtualDrive(value: unknown, fallback: string = DEFAULT_VIRTUAL_DRIVE): string {
  const letter = driveLetter(String(value ?? '').trim())
  return letter ?? fallback
}

/** Returns the drive letter in a text such as "o:" or "O". Null for other texts, also for " O". */
export function driveLetter(value: string): string | null {
  const letter = value.toUpperCase().replace(/:$/, '')
  return /^[A-Z]$/.test(letter) ? letter : null
}
