import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { checkField } from '../../utils/field-check.ts'

/**
 * Renders the number fields. A new `opening` resets them to the stored values; before that, they keep what the user has
 * typed.
 */
export function advancedSettings(opening: number): TemplateResult {
  const [seconds, times] = [i18n.t('settings.seconds'), i18n.t('settings.times')]
  return html`
    <h2 class="section-title">${i18n.t('settings.vtsLoadSettings')}</h2>
    <div class="card">
      ${numberRow(opening, {
        id: 'setting-vts-wait-time',
        label: i18n.t('settings.vtsWaitTime'),
        hint: i18n.t('settings.vtsWaitTimeDesc'),
        unit: seconds,
        max: 30,
        value: configService.getVtsLoadWaitTime(),
        onChange: typed => configService.setVtsLoadWaitTime(wholeNumber(typed, 8)),
      })}
      ${numberRow(opening, {
        id: 'setting-retry-count',
        label: i18n.t('settings.retryCount'),
        unit: times,
        max: 10,
        value: configService.getModelLoadRetries(),
        onChange: typed => configService.setModelLoadRetries(wholeNumber(typed, 3)),
      })}
      ${numberRow(opening, {
        id: 'setting-retry-interval',
        label: i18n.t('settings.retryInterval'),
        unit: seconds,
        max: 10,
        value: configService.getModelLoadRetryInterval(),
        onChange: typed => configService.setModelLoadRetryInterval(wholeNumber(typed, 3)),
      })}
    </div>
  `
}

/** Returns the typed number, or the fallback for empty text, other text and zero. */
export function wholeNumber(typed: string, fallback: number): number {
  return Number.parseInt(typed, 10) || fallback
}

interface NumberRow {
  readonly id: string
  readonly label: string
  readonly hint?: string
  readonly unit: string
  readonly max: number
  readonly value: number
  readonly onChange: (typed: string) => void
}

function numberRow(opening: number, { id, label, hint, unit, max, value, onChange }: NumberRow): TemplateResult {
  const change = (event: Event) => {
    const field = event.currentTarget as HTMLInputElement
    onChange(field.value)
    checkField(field, () =>
      field.value && field.checkValidity() ? null : { text: i18n.t('settings.numberRange', { most: max }) },
    )
  }
  const row = html`
    <div class="setting-row">
      <label for=${id}>${label}${hint ? html`<span class="field-hint">${hint}</span>` : nothing}</label>
      <span class="setting-number">
        <input class="input" id=${id} type="number" min="1" max=${max} value=${value} @change=${change} />
        <span>${unit}</span>
      </span>
    </div>
  `
  return html`${keyed(opening, row)}`
}
