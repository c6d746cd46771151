const fileExtension = '.effects.json'

/** Returns the first free name for a copy of a preset. */
export function copyName(name: string, existing: readonly string[]): string {
  const first = `${name || 'preset'} - copy`
  if (!hasPreset(existing, first)) return first
  for (let number = 2; number < 1000; number += 1) {
    const next = `${first} ${number}`
    if (!hasPreset(existing, next)) return next
  }
  return `${first} ${Date.now().toString(36)}`
}

export function presetOfFile(fileName: string): string {
  const name = fileName.trim()
  return name.endsWith(fileExtension) ? name.slice(0, -fileExtension.length) : name
}

/** Whether a preset has this name. Ignores case, since presets are files and Windows does so, too. */
export function hasPreset(presets: readonly string[], name: string): boolean {
  return presets.some(preset => preset.toLowerCase() === name.toLowerCase())
}
