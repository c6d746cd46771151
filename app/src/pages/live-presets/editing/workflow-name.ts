import { i18n } from '../../../services/i18n.ts'

const marks = [/\s*[（(]直播预设[）)]\s*$/, /\s*[（(]导入\s*\d*[）)]\s*$/, /\s*[（(]Imported\s*\d*[）)]\s*$/i]

/** The name without what presets and imports have put behind it. */
export function nameForEditing(name: string): string {
  let cleaned = name.trim()
  for (let pass = 0; pass < 4; pass += 1) {
    cleaned = marks.reduce((text, mark) => text.replace(mark, ''), cleaned).trim()
  }
  return cleaned || i18n.t('livePresets.title')
}

/** The name, or the first numbered one that no workflow has. */
export function freeWorkflowName(name: string, taken: ReadonlySet<string>): string {
  let free = name
  for (let number = 2; taken.has(free); number += 1) free = `${name} (${number})`
  return free
}
