/*
 * Draws the panel around the tabs and lets the current tab render into the content area. The frame
 * is built from the source's picture plus the cover kept here, so a redraw asked for by another
 * part does not lose the cover. Drawing a tab first takes the cover away, then renders the content
 * and restores the scroll position if the tab has changed.
 */
import { html, render } from 'lit-html'
import { emptyState } from '../../components/empty-state.ts'
import { i18n } from '../../services/i18n.ts'
import type { PanelScreen } from './panel-screen.ts'
import type { PanelState } from './panel-state.ts'
import { type Cover, type PanelPicture, panelView } from './panel-view.ts'
import type { CPTabBase } from './tab-base.ts'

export interface FrameSource {
  readonly state: PanelState
  readonly currentTab: CPTabBase | undefined
  /** Everything but what lies over the tab. */
  picture(): Omit<PanelPicture, 'cover' | 'currentTab'>
}

/** The panel on the page: draws its frame, and gives the current tab its place. */
export class PanelFrame implements PanelScreen {
  readonly root: HTMLElement
  readonly #source: FrameSource
  #cover: Cover = { kind: 'none' }
  #focusBelow: HTMLElement | null = null
  /** Where the user was in each tab. */
  readonly #scrolled = new Map<string, number>()
  #drawnTab = ''

  constructor(root: HTMLElement, source: FrameSource) {
    this.root = root
    this.#source = source
  }

  drawFrame(): void {
    render(panelView({ ...this.#source.picture(), currentTab: this.#source.state.currentTab, cover: this.#cover }), this.root)
  }

  drawTab(): void {
    this.#showCover({ kind: 'none' })
    const content = this.#content
    const { state, currentTab } = this.#source
    if (!content) return
    // Must be read before the new tab renders, because its content can change scrollTop.
    if (this.#drawnTab) this.#scrolled.set(this.#drawnTab, content.scrollTop)
    removeTraces(content)
    if (currentTab) currentTab.render(content)
    else render(emptyState({ message: i18n.t('cp.tabNotFound'), isError: true }), content)
    // Redrawing the same tab leaves the position alone; a tab without a stored position starts at
    // 0.
    if (state.currentTab !== this.#drawnTab) content.scrollTop = this.#scrolled.get(state.currentTab) ?? 0
    this.#drawnTab = state.currentTab
  }

  setLoading(isLoading: boolean): void {
    this.#source.state.isLoading = isLoading
    // Ending the loading state removes only a loading cover, so an error shown in the meantime
    // stays visible.
    if (isLoading) this.#showCover({ kind: 'loading' })
    else if (this.#cover.kind === 'loading') this.#showCover({ kind: 'none' })
  }

  showError(message: string): void {
    this.#showCover({ kind: 'error', message })
  }
}
