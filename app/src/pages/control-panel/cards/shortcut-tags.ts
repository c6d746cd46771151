import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import { vtsShortcutKeys } from '../../../utils/vts-keys.ts'

/** The keys to which VTube Studio itself listens. */
export interface HotkeyKeys {
  readonly Trigger1?: string
  readonly Trigger2?: string
  readonly Trigger3?: string
}

export function renderShortcutTags({ Trigger1, Trigger2, Trigger3 }: HotkeyKeys): TemplateResult {
  const keys = [Trigger1, Trigger2, Trigger3].flatMap(key => key || [])
  if (keys.length === 0) return html`<span class="cp-no-shortcut">${i18n.t('cp.noShortcut')}</span>`
  const plus = html`<span class="cp-shortcut-tag plus">+</span>`
  return html`${keys.map(
    (key, place) =>
      html`${place > 0 ? plus : ''}<span class="cp-shortcut-tag">${vtsShortcutKeys.displayName(key)}</span>`,
  )}`
}
