/*
 * Shows the keys of a hotkey as tags joined by plus signs, or a note if it has none.
 */
import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import { keysInWords } from '../../../utils/vts-keys.ts'

/** Keys of a hotkey in VTube Studio. */
export interface HotkeyKeys {
  readonly Trigger1?: string
  readonly Trigger2?: string
  readonly Trigger3?: string
}

export function renderShortcutTags({ Trigger1, Trigger2, Trigger3 }: HotkeyKeys): TemplateResult {
  // Drops missing and empty keys, so gaps don't matter: Trigger1 and Trigger3 alone give two tags
  // with one plus between them.
  const keys = [Trigger1, Trigger2, Trigger3].flatMap(key => key || [])
  if (keys.length === 0) return html`<span class="cp-no-shortcut">${i18n.t('cp.noShortcut')}</span>`
  const plus = html`<span class="cp-shortcut-tag plus">+</span>`
  return html`${keys.map(
    (key, index) => html`${index > 0 ? plus : ''}<span class="cp-shortcut-tag">${keysInWords([key])}</span>`,
  )}`
}
