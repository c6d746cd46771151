import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../components/icon.ts'
import { i18n } from '../services/i18n.ts'

/**
 * Why VTube Studio can't be used now. `disk-away`: the disk with its folder is disconnected. `off`: it runs, but its
 * plugin API is off. `asks`: it asks the user whether to allow the launcher.
 */
export type VtsProblem = 'missing' | 'disk-away' | 'closed' | 'off' | 'starting' | 'asks' | 'refused'

/** Shows why VTube Studio can't be used, in place of the page's content. `more` is shown below the message. */
export function vtsProblemView(problem: VtsProblem, help: () => void, more?: TemplateResult): TemplateResult {
  return html`
    <div class="empty-state vts-away" role="status" data-vts=${problem}>${messageView(problem, help)}${more ?? nothing}</div>
  `
}

/** Shows why VTube Studio can't be used, as a bar at the lower edge of a page that still has its list. */
export function vtsProblemBar(problem: VtsProblem, help: () => void): TemplateResult {
  return html`<div class="vts-bar" role="status" data-vts=${problem}>${messageView(problem, help)}</div>`
}

interface Message {
  readonly image: TemplateResult
  readonly text: string
  /** Missing if the user has to act in VTube Studio or just wait. */
  readonly button?: { readonly image: TemplateResult; readonly text: string }
}

const retry = { image: icon('refresh-cw'), text: 'cp.retry' }

const messages: Readonly<Record<VtsProblem, Message>> = {
  missing: {
    image: icon('folder-search'),
    text: 'vts.missing',
    button: { image: icon('folder-open'), text: 'models.selectVts' },
  },
  'disk-away': { image: icon('unplug'), text: 'vts.diskAway' },
  closed: { image: icon('circle-off'), text: 'vts.closed', button: { image: icon('play-filled'), text: 'vts.start' } },
  off: { image: icon('lock'), text: 'vts.off', button: retry },
  starting: { image: html`<span class="spinner"></span>`, text: 'vts.starting' },
  asks: { image: html`<img src="assets/allow.svg" alt="" />`, text: 'vts.asks' },
  refused: { image: icon('shield-alert'), text: 'vts.refused', button: retry },
}

function messageView(problem: VtsProblem, help: () => void): TemplateResult {
  const { image, text, button } = messages[problem]
  return html`
    ${image}<strong>${i18n.t(text)}</strong>
    ${button ? html`<button class="btn btn-primary" type="button" @click=${help}>${button.image}${i18n.t(button.text)}</button>` : nothing}
  `
}
