/*
 * Runs the page of free models, from loading the list to handing over a model. Opening the page
 * calls init, which installs the view once and reloads the campaigns each time; the loading flag,
 * failure text and list then decide what the view shows. Cards report clicks to the shared actions
 * object, which asks offerOf whether to download again, download for free or go to the shop. State
 * changes don't show by themselves, so code that alters these fields must call the redraw
 * function.
 */
import { html, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { Generation } from '../../../../shared/async/generation.ts'
import type { FreeCampaign } from '../../../../shared/free-models.ts'
import { icon } from '../../components/icon.ts'
import { InfiniteList } from '../../components/infinite-list.ts'
import { showView } from '../../components/show-view.ts'
import { skeletonCards } from '../../components/skeleton-cards.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { isProgressOf } from '../../utils/download-progress.ts'
import { closeToasts, showToast, showWarning } from '../../utils/toast.ts'
import { modelsPage } from '../models/models-page.ts'
import { ensureModelFolder } from '../shop/model-folder.ts'
import { shopPage } from '../shop/shop-page.ts'
import { campaignId, getCampaignStatus, getCoverUrl, offerOf } from './campaign.ts'
import { renderCampaignCard, showCampaignDetail } from './campaign-view.ts'
import { DownloadDialog, showDownloadEnd, showExternalDownloadModal } from './download-dialogs.ts'
import { isExternalDownloadResult } from './external-download.ts'
import './free-models.css'

/** Lists the models that are free until a certain day. */
export class FreeModelsPage {
  campaigns: readonly FreeCampaign[] = []
  initialized = false
  /**
   * Tells the newest load from older ones, as a user can press refresh while a load is still
   * running.
   */
  readonly #loads = new Generation()
  /**
   * Starts as true so that the first rendering shows skeleton cards and not the message that there
   * are no models.
   */
  #isLoading = true
  /** Why the last load has failed. Empty when it has succeeded. */
  #failure = ''
  /**
   * Does nothing until init replaces it, so campaigns can be loaded before the page has a view.
   */
  #redraw = () => {}
  /**
   * Calls through an arrow function to reach the redraw function that init sets later, not the
   * empty one from above.
   */
  readonly #shown = new InfiniteList(() => this.#redraw())

  /** Called by the shell each time the user opens the page. */
  async init(): Promise<void> {
    if (!this.initialized) this.#redraw = showView(pageContainer('free-models'), () => this.#view(), 'window')
    this.initialized = true
    await this.loadCampaigns()
  }

  async loadCampaigns(): Promise<void> {
    const load = this.#loads.begin()
    this.#isLoading = true
    // Removes the warning of the previous load, whose text is still in the field at this point.
    closeToasts(this.#failure)
    this.#redraw()
    const answer = await apiService.freeModelList()
    // An outdated answer must not touch any field. The newer load owns the list and will clear the
    // loading flag itself.
    if (!load.current) return
    this.#failure = answer.success ? '' : reasonOf(answer) || i18n.t('freeModels.failed')
    // A failed load leaves the old list in place. The view shows the failure text only when there
    // are no campaigns.
    if (answer.success) this.campaigns = answer.campaigns
    // Models that were bought on another computer must not be offered for sale
    void shopPage.syncRemotePurchases().then(() => this.#redraw())
    // Keep the previous list and only show a warning
    if (this.#failure && this.campaigns.length > 0) showWarning(this.#failure)
    this.#isLoading = false
    this.#redraw()
  }

  showCampaignDetail(campaign: FreeCampaign): void {
    void showCampaignDetail(campaign, this.#actions)
  }

  async downloadFreeModel(campaign: FreeCampaign): Promise<void> {
    // The campaign may have ended since the card was rendered
    if (getCampaignStatus(campaign) !== 'active') return showToast(i18n.t('freeModels.overAlready'))
    // Without a folder for models the download ends here, before a dialog opens or a request is
    // sent.
    if (!(await ensureModelFolder())) return
    const dialog = new DownloadDialog(campaign)
    const id = campaignId(campaign)
    // Bounds the life of the progress listener, which is removed through this signal.
    const life = new AbortController()
    // Passes on only events that belong to this campaign, since other downloads may report
    // progress too.
    apiService.onProgress(event => isProgressOf(event, 'free_model', id) && dialog.update(event), life.signal)
    const answer = await apiService.freeModelDownload({
      campaignId: id,
      characterName: campaign.character_name ?? '',
    })
    // Stops listening before the dialog closes, so that no late event updates a closed dialog.
    life.abort()
    dialog.close()
    // Checked before success, so an answer that has both success and already_owned is shown as
    // skipped and doesn't refresh the models.
    if (answer.skipped || answer.already_owned || answer.existing_model) {
      const text = answer.message || i18n.t('freeModels.skippedText')
      if (await showDownloadEnd('skipped', text)) await pageObjects.app.switchPage('models')
    } else if (answer.success) {
      // Not awaited, so the success dialog appears at once while the models are read again.
      void modelsPage.refreshModels()
      if (await showDownloadEnd('success', i18n.t('freeModels.successText'))) await pageObjects.app.switchPage('models')
    } else if (isExternalDownloadResult(answer)) {
      await showExternalDownloadModal(campaign, answer)
    } else {
      await showDownloadEnd('error', reasonOf(answer) || i18n.t('freeModels.errorTitle'))
    }
  }

  /** Opens the product in the shop. The shop loads its products only when the user opens its page. */
  async redirectToShop({ product_id }: FreeCampaign): Promise<void> {
    await pageObjects.app.switchPage('store')
    // When the shop doesn't know the product, the user simply stays on the shop page.
    if (product_id !== undefined && shopPage.findProductById(product_id)) {
      await shopPage.showProductDetail(product_id)
    }
  }

  readonly #actions = {
    getModel: (campaign: FreeCampaign) => {
      const { product_id = '', product_name, character_name } = campaign
      // Gives the shop a product in its own shape, with a cover address that is already resolved.
      const product = { product_id, product_name, character_name, cover_url: getCoverUrl(campaign) }
      // These are functions so that only the way chosen below runs. The offer is determined at the
      // click, not when the card was rendered.
      const ways = {
        bought: () => shopPage.redownloadProduct(product),
        active: () => this.downloadFreeModel(campaign),
        expired: () => this.redirectToShop(campaign),
      }
      void ways[offerOf(campaign)]()
    },
    showDetail: (campaign: FreeCampaign) => this.showCampaignDetail(campaign),
  }

  #view(): TemplateResult {
    const refresh = i18n.t('freeModels.refresh')
    return html`
      <header class="page-header">
        <h1 class="page-title">${icon('gift', '🎁')}${i18n.t('freeModels.title')}</h1>
        <div class="action-bar">
          <button class="btn btn-ghost" type="button" title=${refresh} aria-busy=${this.#isLoading}
            @click=${() => this.loadCampaigns()}>
            ${icon('refresh-cw', '🔄')}${refresh}
          </button>
        </div>
      </header>
      <div id="free-model-list">${this.#list()}</div>
    `
  }

  #list() {
    if (this.campaigns.length === 0) {
      // Skeletons appear only for an empty list. During a refresh the existing cards remain and
      // just the button is marked busy.
      if (!this.#isLoading) return this.#emptyState()
      return html`<span class="visually-hidden" role="status">${i18n.t('freeModels.loading')}</span>${skeletonCards()}`
    }
    const card = (campaign: FreeCampaign) => renderCampaignCard(campaign, this.#actions)
    // The campaign id is the key of a card, so lit-html moves the elements of a campaign along
    // with it when the list changes.
    return this.#shown.view(this.campaigns, campaigns => repeat(campaigns, campaignId, card))
  }

  #emptyState(): TemplateResult {
    // Offered only after a failure. An empty list that loaded well shows just its message.
    const retry = html`
      <button class="btn" type="button" @click=${() => this.loadCampaigns()}>
        ${icon('refresh-cw', '🔄')}${i18n.t('freeModels.refresh')}
      </button>
    `
    return html`
      <div class="empty-state">
        ${icon('gift', '🎁')}${this.#failure || i18n.t('freeModels.none')}${this.#failure ? retry : ''}
      </div>
    `
  }
}

export const freeModelsPage = new FreeModelsPage()
Object.assign(globalThis, { FreeModelsPage, freeModelsPage })
