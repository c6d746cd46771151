const fileEnding = '.effects.json'

/** The first free name for a copy. */
export function copyName(name: string, taken: readonly string[]): string {
  const first = `${name || 'preset'} - copy`
  if (!hasPreset(taken, first)) return first
  for (let number = 2; number < 1000; number += 1) {
    const next = `${first} ${number}`
    if (!hasPreset(taken, next)) return next
  }
  return `${first} ${Date.now().toString(36)}`
}

export function presetOfFile(fileName: string): string {
  const name = fileName.trim()
  return name.endsWith(fileEnding) ? name.slice(0, -fileEnding.length) : name
}

/** Windows takes names that differ only in case for the same file. */
export function hasPreset(presets: readonly string[], name: string): boolean {
  return presets.some(preset => preset.toLowerCase() === name.toLowerCase())
}
