import { render } from 'lit-html'
import { isConnectionLost, type Result } from '../../../../../shared/results.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { stage } from '../../../stage/stage.ts'
import type { TabId } from '../panel.ts'
import type { PanelParts } from '../panel-parts.ts'
import { type Cover, panelView } from './panel-view.ts'

/** The panel on the page: draws its frame and gives the current tab its place. */
export class PanelFrame {
  readonly #parts: Pick<
    PanelParts,
    'root' | 'state' | 'registry' | 'navigation' | 'view' | 'lock' | 'guard' | 'recovery' | 'away'
  >
  #cover: Cover | null = null
  #focusBefore: HTMLElement | null = null
  #coveredFocus: HTMLElement | null = null
  #drawnTab: TabId | null = null
  /** How far the user had scrolled each tab. */
  readonly #scrolled = new Map<TabId, number>()

  constructor(parts: PanelParts) {
    this.#parts = parts
  }

  /** Covers the launcher, at once and with what the panel held last. */
  show(): void {
    const { root, view } = this.#parts
    const isOpening = root.hidden
    if (isOpening) this.#focusBefore = document.activeElement as HTMLElement | null
    // Behind the panel the pages are neither drawn nor reached by the keyboard, and what they poll rests
    launcherPages()?.style.setProperty('content-visibility', 'hidden')
    root.hidden = false
    document.body.classList.add('is-in-panel')
    view.apply()
    this.#showCover(this.#parts.state.currentModelId === null ? { kind: 'loading', isPatient: false } : null)
    this.#drawTab()
    // Where it was, nothing can be seen any more
    if (isOpening) root.querySelector<HTMLElement>('#cp-tabs [aria-current]')?.focus()
  }

  hide(): void {
    this.#parts.root.hidden = true
    document.body.classList.remove('is-in-panel')
    launcherPages()?.style.removeProperty('content-visibility')
    this.#focusBefore?.focus()
  }

  /** Top bar, navigation, lock, and what lies over the tab. */
  drawFrame(): void {
    const { root, state, registry, navigation, view, lock, guard, recovery, away } = this.#parts
    away.follow(recovery.isRunning)
    const picture = {
      modelName: state.isStageEmpty || away.hasEnded ? '' : (state.modelInfo?.modelName ?? ''),
      // It leaves the stage while another is loaded, or the same one anew
      isModelLive: state.isModelLive && !guard.isApplying && !registry.getTab('models')?._switching,
      isModelKnown: state.currentModelId !== null || recovery.isRunning,
      lostBecause: recovery.lastFailure && reasonOf(recovery.lastFailure),
      lock: lock.notice,
      sidebar: { isCollapsed: view.sidebarCollapsed, width: view.sidebarWidth },
      entries: navigation.entries(state.currentTab),
      currentTab: state.currentTab,
      cover: this.#coverNow(),
      playing: stage.show?.script ?? null,
    }
    root.classList.toggle('cp-is-interaction-locked', lock.notice !== null)
    render(panelView(picture), root)
  }

  /** Draws the current tab and uncovers it. */
  drawTab(): void {
    this.#showCover(null)
    this.#drawTab()
  }

  /** The same in another language, with what lies over the tab. */
  redraw(): void {
    this.drawFrame()
    this.#drawTab()
  }

  #drawTab(): void {
    const { state, registry } = this.#parts
    const content = this.#content
    if (!content) return
    const isOther = state.currentTab !== this.#drawnTab
    const { scrollTop } = content
    if (isOther && this.#drawnTab) this.#scrolled.set(this.#drawnTab, scrollTop)
    this.#drawnTab = state.currentTab
    removeWorkflowLayout(content)
    const tab = registry.getTab(state.currentTab)
    if (tab) tab.render(content)
    else render(emptyState({ message: i18n.t('cp.tabNotFound'), isError: true }), content)
    if (!isOther) return
    const before = this.#scrolled.get(state.currentTab) ?? 0
    // Even the same value would have the browser lay out the page now, and once more for its next picture
    if (before !== scrollTop) content.scrollTop = before
  }

  setLoading(isLoading: boolean): void {
    this.#parts.state.isLoading = isLoading
    if (isLoading) this.#showCover({ kind: 'loading', isPatient: this.#cover === null })
    else if (this.#cover?.kind === 'loading') this.#showCover(null)
  }

  showError(failure: Result): void {
    this.#showCover({ kind: 'error', failure })
  }

  /** Why VTube Studio is away says more than the error that told of it, and is known in a moment. */
  #coverNow(): Cover | null {
    const { away, state, recovery } = this.#parts
    const cover = this.#cover
    const isBar = usableAlone.has(state.currentTab)
    if (away.reason === 'failed' && recovery.lastFailure) {
      return isBar ? null : { kind: 'error', failure: recovery.lastFailure }
    }
    if (away.reason && away.reason !== 'failed') {
      return { kind: 'away', reason: away.reason, isBar, help: () => void away.help() }
    }
    if (isBar && cover?.kind === 'error') return null
    if (cover?.kind === 'error' && isConnectionLost(cover.failure)) return { kind: 'loading', isPatient: false }
    return cover ?? (state.isStageEmpty && tabsOfModel.has(state.currentTab) ? { kind: 'no-model' } : null)
  }

  /** An error takes the focus away from the tab, which gets it back afterwards. */
  #showCover(cover: Cover | null): void {
    const focused = this.#content?.querySelector<HTMLElement>(':focus')
    if (cover && focused) this.#coveredFocus = focused
    this.#cover = cover
    this.drawFrame()
    if (cover) return
    if (document.activeElement === document.body) this.#coveredFocus?.focus({ preventScroll: true })
    this.#coveredFocus = null
  }

  get #content(): HTMLElement | null {
    return this.#parts.root.querySelector('#cp-content')
  }
}

/** With these a show is prepared, also while VTube Studio is closed, and what plays is ended. */
const usableAlone: ReadonlySet<TabId> = new Set(['livePresets', 'workflow', 'settings'])

/** All that they hold belongs to the model on stage. */
const tabsOfModel: ReadonlySet<TabId> = new Set(['expressions', 'modelStyles'])

function launcherPages(): HTMLElement | null {
  return document.querySelector('.app-shell')
}

/** The workflow tab marks the area that all tabs share. */
function removeWorkflowLayout(content: HTMLElement): void {
  content.className = 'cp-content'
  for (const mark of ['workflowRender', 'viewMode', 'layoutMode']) delete content.dataset[mark]
}

/** What the other parts ask of it. */
export type PanelScreen = Pick<PanelFrame, keyof PanelFrame>
