/*
 * Shows the dialogs around the download of a free model: progress, outcome and the link to a cloud
 * disk. DownloadDialog opens as soon as it is constructed, is redrawn by each update and stays
 * until its owner calls close. The two functions instead wait for the user, and showDownloadEnd
 * reports whether the main button of a good outcome was chosen.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { FreeCampaign, FreeModelDelivery } from '../../../../shared/free-models.ts'
import type { ProgressMessage } from '../../../bridge/events.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { icon } from '../../components/icon.ts'
import { Modal, showModal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { campaignTitle, getCoverUrl } from './campaign.ts'
import { downloadStats } from './download-stats.ts'
import { getExternalDownloadInfo, getExternalDownloadInstructions } from './external-download.ts'

/** Shows the progress of a download. The user can't close this dialog. */
export class DownloadDialog {
  readonly #campaign: FreeCampaign
  readonly #modal: Modal<never>
  /**
   * Null until a message brings a percentage. The view then says that the download is being
   * prepared, which differs from a real 0%.
   */
  #percent: number | null = null
  #stats = ''

  constructor(campaign: FreeCampaign) {
    this.#campaign = campaign
    // The content is a callback, so each redraw reads the current fields. The campaign must be set
    // before the modal opens, since the view uses it.
    this.#modal = new Modal({ closedBy: 'none', content: () => this.#view() })
    // Not awaited, because the promise of the modal has no answer to give and a constructor can't
    // wait.
    void this.#modal.open()
  }

  update(progress: ProgressMessage): void {
    // A message without a percentage keeps the last one. A percentage of 0 is still taken over.
    this.#percent = progress.percent ?? this.#percent
    // The stats are empty while the speed is 0, so the last figures stay visible during a pause
    // instead of flickering away.
    this.#stats = downloadStats(progress) || this.#stats
    this.#modal.redraw()
  }

  close(): void {
    this.#modal.close()
  }

  #view(): TemplateResult {
    const percent = this.#percent
    return html`
      <div class="dialog" tabindex="-1">
        <div class="dialog-head">
          <img src=${getCoverUrl(this.#campaign)} alt="" />
          <div>
            <h2 class="dialog-title">${i18n.t('freeModels.downloading')}</h2>
            <p class="dialog-message">${i18n.t('freeModels.downloadingNow')} <strong>${campaignTitle(this.#campaign)}</strong></p>
          </div>
        </div>
        <div>
          <div class="progress-line">
            <span role="status">${percent === null ? i18n.t('freeModels.preparing') : `${percent}%`}</span>
          </div>
          <div class="progress"><div class="progress-fill" style="width: ${percent ?? 0}%"></div></div>
          <div class="progress-line"><span class="field-hint">${this.#stats || '\u00a0'}</span></div>
        </div>
      </div>
    `
  }
}

/**
 * Picture and text keys for each outcome. An error repeats its title as the headline, and the text
 * below it gives the reason.
 */
const ends = {
  success: {
    art: 'spot-parcel.svg',
    title: 'freeModels.successTitle',
    headline: 'freeModels.successHeadline',
    button: 'freeModels.successButton',
  },
  skipped: {
    art: 'spot-safe.svg',
    title: 'freeModels.skippedTitle',
    headline: 'freeModels.skippedHeadline',
    button: 'freeModels.skippedButton',
  },
  error: {
    art: 'spot-cloud.svg',
    title: 'freeModels.errorTitle',
    headline: 'freeModels.errorTitle',
    button: 'freeModels.close',
  },
} as const

/** Shows how a download has ended. True when the user wants to see the model. */
export async function showDownloadEnd(end: keyof typeof ends, text: string): Promise<boolean> {
  const { art, title, headline, button } = ends[end]
  // Used as the answer of the single button, so the button of the error dialog yields false and
  // the caller stays on its page.
  const isGood = end !== 'error'
  const answer = await showChoices<boolean>(() => ({
    art,
    title: i18n.t(title),
    paragraphs: [html`<strong>${i18n.t(headline)}</strong>\n${text}`],
    choices: [{ answer: isGood, text: i18n.t(button), look: isGood ? 'btn-primary' : '' }],
  }))
  // Closing the dialog without a choice may give no boolean, so anything but true counts as no.
  return answer === true
}

/** Shows the cloud disk link of a model. One click selects the whole link or code. */
export async function showExternalDownloadModal(campaign: FreeCampaign, answer: FreeModelDelivery): Promise<void> {
  // Unknown values arrive as empty texts, except the provider, which has a general name to fall
  // back on.
  const info = getExternalDownloadInfo(answer)
  // Leaves out the whole row when its value is empty, so a link without a code shows no blank code
  // field.
  const row = (label: string, value: string) =>
    value ? html`<dt>${i18n.t(label)}</dt><dd class="is-copied">${value}</dd>` : nothing
  // Takes the place of the link when the answer holds none. The file name and instructions are
  // still shown.
  const missing = html`<span class="field-error">${icon('triangle-alert')}${i18n.t('freeModels.noLink')}</span>`
  await showModal<void>({
    content: dialog => html`
      <div class="dialog" tabindex="-1">
        <img class="dialog-art" src="assets/spot-link.svg" alt="" />
        <h2 class="dialog-title">${i18n.t('freeModels.elsewhere')}</h2>
        <div class="dialog-content">
          <p class="dialog-message"><strong>${campaignTitle(campaign) || i18n.t('freeModels.model')}</strong> · ${info.provider}</p>
          <p class="dialog-message">${getExternalDownloadInstructions(info)}</p>
          <dl class="detail-list">
            ${row('freeModels.file', info.fileName)} ${row('freeModels.link', info.link)}
            ${row('freeModels.code', info.extractCode)}
          </dl>
          ${info.link ? nothing : missing}
        </div>
        <div class="dialog-buttons">
          <button class="btn" type="button" @click=${() => dialog.close()}>${i18n.t('freeModels.close')}</button>
        </div>
      </div>
    `,
  })
}
