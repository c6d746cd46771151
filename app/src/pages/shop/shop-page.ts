/*
 * Draws the model shop and connects loading, details, purchase and download of its products. The
 * state is kept in fields, and `#view` derives the page from them, so a change shows up only once
 * `#redraw` runs. A click on a card leads through `#handleClick` either to a repeated download or
 * to the details window, and from there to the purchase window and on to payment. Until `init` has
 * drawn the page, loading works but redrawing does nothing.
 */
import { html, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { Generation } from '../../../../shared/async/generation.ts'
import type { Answer } from '../../../../shared/results.ts'
import type { PaymentInfo, ShopProduct } from '../../../../shared/shop.ts'
import { emptyState } from '../../components/empty-state.ts'
import { icon } from '../../components/icon.ts'
import { InfiniteList } from '../../components/infinite-list.ts'
import { showView } from '../../components/show-view.ts'
import { skeletonCards } from '../../components/skeleton-cards.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { closeToasts, showWarning } from '../../utils/toast.ts'
import { Delivery } from './delivery.ts'
import { failureText } from './failure-text.ts'
import { ensureModelFolder } from './model-folder.ts'
import { renderProductCard } from './product-card.ts'
import { retryFailedCovers } from './product-cover.ts'
import { ProductWindow } from './product-window.ts'
import { delistedPurchases, purchaseOf, type ShownProduct, syncRemotePurchases } from './purchase-records.ts'
import { PurchaseWindow } from './purchase-window.ts'
import './shop.css'

/** The Chinese edition's model shop. */
export class ShopPage {
  /** Products from the last successful load. */
  products: readonly ShopProduct[] = []
  /**
   * Tells an empty list from one that was never loaded. Before the first success `#shownProducts`
   * stays empty, because compared with no list at all, purchases would look as if the shop had
   * dropped them.
   */
  #isListKnown = false
  readonly #delivery = new Delivery(this)
  #redraw = () => {}
  #isDrawn = false
  readonly #loads = new Generation()
  #isLoading = false
  #failure = ''
  readonly #shown = new InfiniteList(() => this.renderProducts())

  get isDownloading(): boolean {
    return this.#delivery.isDownloading
  }

  /** Called by the shell each time the user opens the page. */
  async init(): Promise<void> {
    // Drawing happens once, since `#draw` also adds a window listener that a second run would
    // duplicate. The products are loaded again at each visit.
    if (!this.#isDrawn) this.#draw()
    await this.loadProducts()
  }

  async loadProducts(): Promise<void> {
    // Outdates the loads begun earlier. When two overlap, the first one returns at the check after
    // its request, even if it is answered last, and leaves list, failure and loading state to the
    // second.
    const load = this.#loads.begin()
    this.#isLoading = true
    // Takes the text of the previous failure, so it has to run before the new answer replaces
    // `#failure`.
    closeToasts(this.#failure)
    this.renderProducts()
    const answer = await apiService.shopGetProducts()
    if (!load.current) return
    this.#isLoading = false
    this.#failure = answer.success ? '' : failureText(i18n.t('shop.loadFailed'), answer)
    // Keep the previous list and only show a warning
    if (this.#failure && this.#shownProducts.length > 0) showWarning(this.#failure)
    if (answer.success) {
      this.products = answer.products
      this.#isListKnown = true
      retryFailedCovers()
      // Not awaited, so that the list appears without waiting for the purchases. `#findPurchases`
      // redraws by itself when there are new ones.
      void this.syncRemotePurchases()
    }
    this.renderProducts()
  }

  /** Loads the purchases that were made on other computers. True when there are new ones. */
  async syncRemotePurchases(): Promise<boolean> {
    const answer = await this.#findPurchases()
    return answer.success && answer.hasNew
  }

  /**
   * Returns the whole answer rather than a boolean, so that `#isBought` can tell a failed request
   * from one that found nothing new.
   */
  async #findPurchases() {
    // This is the imported function. The method of the same name would call back into this one
    // without end.
    const answer = await syncRemotePurchases()
    if (answer.success && answer.hasNew) this.renderProducts()
    return answer
  }

  /** Asks the shop whether the product was bought. Fails when it can't be asked: the user might pay twice. */
  async #isBought({ product_id }: ShopProduct): Promise<Answer<{ readonly isBought: boolean }>> {
    const answer = await this.#findPurchases()
    const isBought = purchaseOf(product_id) !== undefined
    // The records are read after the request, so that a purchase just found counts. A known
    // purchase means yes even if the request failed, while a no needs a successful request. With
    // no record and a failed request, the failure itself is returned.
    return isBought || answer.success ? { success: true, isBought } : answer
  }

  renderProducts(): void {
    this.#redraw()
  }

  /** All listed products, followed by the purchases that the shop no longer lists. */
  get #shownProducts(): readonly ShownProduct[] {
    return this.#isListKnown ? [...this.products, ...delistedPurchases(this.products)] : []
  }

  findProductById(id: string | number): ShopProduct | undefined {
    return findProduct(this.products, id)
  }

  async showProductDetail(product: ShopProduct | string | number): Promise<void> {
    const id = typeof product === 'object' ? product.product_id : product
    // Looks up an object by its ID too, so that the window gets the product as it was last loaded.
    // A purchase that is no longer listed isn't found here and opens no window.
    const listed = this.findProductById(id)
    if (!listed) return console.warn('[Shop] Not in the list:', id)
    await new ProductWindow(listed, {
      buy: product => this.showPurchaseModal(product),
      downloadAgain: (product, record) => this.redownloadProduct(product, record),
    }).open()
  }

  showPurchaseModal(product: ShopProduct): void {
    new PurchaseWindow(product, {
      hasFolder: ensureModelFolder,
      isBought: () => this.#isBought(product),
      pay: (payment, withLetter) => this.showPaymentModal(payment, product, withLetter),
    }).open()
  }

  showPaymentModal(payment: PaymentInfo, product: ShopProduct, withLetter: boolean): void {
    void this.#delivery.showPaymentModal(payment, product, withLetter)
  }

  async redownloadProduct(
    product: ShopProduct,
    record = configService.getPurchasedProduct(product.product_id),
  ): Promise<void> {
    // Without a record nothing happens, and the user isn't asked for a folder. With one, the
    // folder must be settled before the download starts.
    if (record && (await ensureModelFolder())) await this.#delivery.redownloadProduct(product, record)
  }

  #draw(): void {
    this.#isDrawn = true
    this.#redraw = showView(pageContainer('store'), () => this.#view(), 'window')
    window.addEventListener('account-profile-changed', ({ detail: { profile, previousProfile } }) => {
      // Reacts only when a profile appears where there was none. A change between two profiles, or
      // to none, starts no request.
      if (profile && !previousProfile) void this.syncRemotePurchases()
    })
  }

  #view(): TemplateResult {
    const isLoading = this.#isLoading
    const products = this.#shownProducts
    // Without products, the grid shows a placeholder while loading or after a failure, and
    // otherwise gives way to the empty notice. With products, the grid stays visible during a
    // reload and after a failed one.
    const isEmpty = products.length === 0
    const refresh = () => this.loadProducts()
    return html`
      <header class="page-header">
        <h1 class="page-title">${i18n.t('shop.pageTitle')}</h1>
        <div class="action-bar">
          <button class="btn btn-ghost" id="btn-shop-refresh" type="button" title=${i18n.t('shop.refresh')}
            aria-busy=${isLoading} @click=${refresh}>
            ${icon('refresh-cw', '🔄')}${i18n.t('shop.refresh')}
          </button>
        </div>
      </header>
      <span class="visually-hidden" id="shop-loading" role="status">${isLoading ? i18n.t('shop.loading') : ''}</span>
      <div class="empty-state" id="shop-empty" ?hidden=${isLoading || !isEmpty || this.#failure !== ''}>
        ${icon('shopping-bag', '🛒')}${i18n.t('shop.empty')}
      </div>
      <div id="shop-product-grid" ?hidden=${isEmpty && !isLoading && !this.#failure}
        @click=${(event: Event) => this.#handleClick(event)}>
        ${isEmpty ? this.#placeholder(refresh) : this.#cards(products)}
      </div>
    `
  }

  #cards(products: readonly ShownProduct[]): TemplateResult {
    const card = (product: ShownProduct) => renderProductCard(product, this.#redraw)
    // The product ID as key keeps each card's elements with its product when the order changes. It
    // must be unique within the list.
    return this.#shown.view(products, products => repeat(products, ({ product_id }) => product_id, card))
  }

  /** Shows skeleton cards while the products are loading, or why loading failed. */
  #placeholder(retry: () => void) {
    // When nothing is loading and nothing failed, the grid is hidden, so these skeletons aren't
    // seen.
    if (this.#isLoading || !this.#failure) return skeletonCards({ withPrices: true })
    const action = html`
      <button class="btn" type="button" @click=${retry}>${icon('refresh-cw', '🔄')}${i18n.t('shop.retry')}</button>
    `
    return emptyState({ message: this.#failure, isError: true, action })
  }

  /** Opens the product whose card was clicked. The download button of a bought model starts the download instead. */
  #handleClick({ target }: Event): void {
    const element = target as Element
    // One listener serves all cards: `closest` climbs from the clicked element, such as an icon
    // inside a button, to the card that carries the ID.
    const id = element.closest<HTMLElement>('[data-product-id]')?.dataset.productId
    // Searches the delisted purchases as well, so that they can still be downloaded.
    const product = id === undefined ? undefined : findProduct(this.#shownProducts, id)
    if (!product) return
    if (element.closest('[data-download]')) void this.redownloadProduct(product)
    else void this.showProductDetail(product)
  }
}

function findProduct(products: readonly ShownProduct[], id: string | number): ShownProduct | undefined {
  // IDs read from the page are text, while the shop's may be numbers, so both are compared as
  // trimmed text: 7 matches ' 7 ', but not '07'.
  return products.find(({ product_id }) => String(product_id).trim() === String(id).trim())
}

export const shopPage = new ShopPage()
