import { i18n } from '../../../services/i18n.ts'

const importSuffixes = [/\s*[（(]直播预设[）)]\s*$/, /\s*[（(]导入\s*\d*[）)]\s*$/, /\s*[（(]Imported\s*\d*[）)]\s*$/i]

/** Removes the suffixes that presets and imports add to a workflow's name. */
export function nameForEditing(name: string): string {
  let cleaned = name.trim()
  for (let pass = 0; pass < 4; pass += 1) {
    cleaned = importSuffixes.reduce((text, suffix) => text.replace(suffix, ''), cleaned).trim()
  }
  return cleaned || i18n.t('livePresets.title')
}

/** Appends a number if another workflow has the name. */
export function freeWorkflowName(name: string, usedNames: ReadonlySet<string>): string {
  let free = name
  for (let number = 2; usedNames.has(free); number += 1) free = `${name} (${number})`
  return free
}
