import type { TemplateResult } from 'lit-html'
import { icon } from './icon.ts'

const pictures: Readonly<Record<string, string>> = { '✅': 'check', '⚠️': 'triangle-alert' }

/** A text whose signs are covered by drawings. */
export function withSigns(text: string): readonly (string | TemplateResult)[] {
  return text.split(/(✅|⚠️)/).map(part => (pictures[part] ? icon(pictures[part], part) : part))
}
