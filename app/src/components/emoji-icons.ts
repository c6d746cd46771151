/*
 * Replaces status emojis in a text with icons, for use in templates.
 */
import type { TemplateResult } from 'lit-html'
import { icon } from './icon.ts'

const iconNames: Readonly<Record<string, string>> = { '✅': 'check', '⚠️': 'triangle-alert' }

/** Shows ✅ and ⚠️ in a text as icons. */
export function emojiToIcons(text: string): readonly (string | TemplateResult)[] {
  // The capturing group keeps the emojis: `✅ Done` splits into an empty text, `✅` and ` Done`.
  return text.split(/(✅|⚠️)/).map(part => (iconNames[part] ? icon(iconNames[part], part) : part))
}
