import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../components/icon.ts'
import { i18n } from '../services/i18n.ts'

/** Why VTube Studio cannot be used now. `off`: it runs and lets no program in. `asks`: whether the launcher may. */
export type VtsAway = 'missing' | 'closed' | 'off' | 'starting' | 'asks' | 'refused'

/** In place of what only VTube Studio can fill. `more`: what is to be said where it goes on by itself. */
export function vtsAway(away: VtsAway, help: () => void, more?: TemplateResult): TemplateResult {
  return html`
    <div class="empty-state vts-away" role="status" data-vts=${away}>${words(away, help)}${more ?? nothing}</div>
  `
}

/** The same over the lower edge of a page that still has its list. */
export function vtsBar(away: VtsAway, help: () => void): TemplateResult {
  return html`<div class="vts-bar" role="status" data-vts=${away}>${words(away, help)}</div>`
}

interface Words {
  readonly sign: TemplateResult
  readonly text: string
  /** Without one, its user has something to do in VTube Studio, or only to wait. */
  readonly button?: { readonly sign: TemplateResult; readonly text: string }
}

const retry = { sign: icon('refresh-cw'), text: 'cp.retry' }

const table: Readonly<Record<VtsAway, Words>> = {
  missing: {
    sign: icon('folder-search'),
    text: 'vts.missing',
    button: { sign: icon('folder-open'), text: 'models.selectVts' },
  },
  closed: { sign: icon('circle-off'), text: 'vts.closed', button: { sign: icon('play-filled'), text: 'vts.start' } },
  off: { sign: icon('lock'), text: 'vts.off', button: retry },
  starting: { sign: html`<span class="spinner"></span>`, text: 'vts.starting' },
  asks: { sign: html`<img src="assets/allow.svg" alt="" />`, text: 'vts.asks' },
  refused: { sign: icon('shield-alert'), text: 'vts.refused', button: retry },
}

function words(away: VtsAway, help: () => void): TemplateResult {
  const { sign, text, button } = table[away]
  return html`
    ${sign}<strong>${i18n.t(text)}</strong>
    ${button ? html`<button class="btn btn-primary" type="button" @click=${help}>${button.sign}${i18n.t(button.text)}</button>` : nothing}
  `
}
