import { render } from 'lit-html'
import { isConnectionLost, type Result } from '../../../../../shared/results.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { stage } from '../../../stage/stage.ts'
import type { TabId } from '../panel.ts'
import type { PanelParts } from '../panel-parts.ts'
import { type Cover, panelView } from './panel-view.ts'

/** Draws the frame of the panel, and the current tab inside it. */
export class PanelFrame {
  readonly #parts: Pick<
    PanelParts,
    'root' | 'state' | 'registry' | 'navigation' | 'view' | 'lock' | 'guard' | 'recovery' | 'vtsProblem'
  >
  #cover: Cover | null = null
  #focusBefore: HTMLElement | null = null
  #coveredFocus: HTMLElement | null = null
  #drawnTab: TabId | null = null
  /** Scroll position of each tab. */
  readonly #scrolled = new Map<TabId, number>()

  constructor(parts: PanelParts) {
    this.#parts = parts
  }

  /** Opens the panel over the launcher's pages, at first with its last content. */
  show(): void {
    const { root, view } = this.#parts
    const isOpening = root.hidden
    if (isOpening) this.#focusBefore = document.activeElement as HTMLElement | null
    // Pages behind the panel aren't rendered, can't be reached by keyboard, and stop polling
    launcherPages()?.style.setProperty('content-visibility', 'hidden')
    root.hidden = false
    document.body.classList.add('is-in-panel')
    view.apply()
    this.#showCover(this.#parts.state.currentModelId === null ? { kind: 'loading', isDelayed: false } : null)
    this.#drawTab()
    // The focused element is behind the panel now
    if (isOpening) root.querySelector<HTMLElement>('#cp-tabs [aria-current]')?.focus()
  }

  hide(): void {
    this.#parts.root.hidden = true
    document.body.classList.remove('is-in-panel')
    launcherPages()?.style.removeProperty('content-visibility')
    this.#focusBefore?.focus()
  }

  /** Draws the top bar, navigation, lock notice, and the cover over the tab. */
  drawFrame(): void {
    const { root, state, registry, navigation, view, lock, guard, recovery, vtsProblem } = this.#parts
    vtsProblem.follow(recovery.isRunning)
    const props = {
      modelName: state.showsNoModel || vtsProblem.isModelGone ? '' : (state.modelInfo?.modelName ?? ''),
      // VTube Studio shows no model while it loads another one or reloads the same
      isModelLive: state.isModelLive && !guard.isApplying && !registry.getTab('models')?._switching,
      isModelKnown: state.currentModelId !== null || recovery.isRunning,
      connectionError: recovery.lastFailure && reasonOf(recovery.lastFailure),
      lock: lock.notice,
      sidebar: { isCollapsed: view.sidebarCollapsed, width: view.sidebarWidth },
      entries: navigation.entries(state.currentTab, playingTab()),
      currentTab: state.currentTab,
      cover: this.#currentCover(),
      playing: stage.show?.script ?? null,
    }
    root.classList.toggle('cp-is-interaction-locked', lock.notice !== null)
    render(panelView(props), root)
  }

  /** Draws the current tab, and removes the cover over it. */
  drawTab(): void {
    // Reading the scroll position after drawing the frame would force a layout
    const scrollTop = this.#content?.scrollTop
    this.#showCover(null)
    this.#drawTab(scrollTop)
  }

  /** Draws everything again after a change of language. Keeps the cover over the tab. */
  redraw(): void {
    this.drawFrame()
    this.#drawTab()
  }

  #drawTab(scrollTop = this.#content?.scrollTop ?? 0): void {
    const { state, registry } = this.#parts
    const content = this.#content
    if (!content) return
    const isOther = state.currentTab !== this.#drawnTab
    if (isOther && this.#drawnTab) this.#scrolled.set(this.#drawnTab, scrollTop)
    this.#drawnTab = state.currentTab
    removeWorkflowLayout(content)
    const tab = registry.getTab(state.currentTab)
    if (tab) tab.render(content)
    else render(emptyState({ message: i18n.t('cp.tabNotFound'), isError: true }), content)
    if (!isOther) return
    const lastPosition = this.#scrolled.get(state.currentTab) ?? 0
    // Setting even the same value would force two layouts
    if (lastPosition !== scrollTop) content.scrollTop = lastPosition
  }

  setLoading(isLoading: boolean): void {
    this.#parts.state.isLoading = isLoading
    if (isLoading) this.#showCover({ kind: 'loading', isDelayed: this.#cover === null })
    else if (this.#cover?.kind === 'loading') this.#showCover(null)
  }

  showError(failure: Result): void {
    this.#showCover({ kind: 'error', failure })
  }

  /** Returns the cover to show. The reason why VTube Studio doesn't answer says more than an error message. */
  #currentCover(): Cover | null {
    const { vtsProblem, state, recovery } = this.#parts
    const cover = this.#cover
    const isBar = tabsWithoutVts.has(state.currentTab)
    if (vtsProblem.reason === 'failed' && recovery.lastFailure) {
      return isBar ? null : { kind: 'error', failure: recovery.lastFailure }
    }
    if (vtsProblem.reason && vtsProblem.reason !== 'failed') {
      return { kind: 'away', reason: vtsProblem.reason, isBar, help: () => void vtsProblem.help() }
    }
    if (isBar && cover?.kind === 'error') return null
    if (cover?.kind === 'error' && isConnectionLost(cover.failure)) return { kind: 'loading', isDelayed: false }
    return cover ?? (state.showsNoModel && tabsOfModel.has(state.currentTab) ? { kind: 'no-model' } : null)
  }

  /** Shows or removes the cover. Focus that the cover takes from the tab goes back afterwards. */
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

/** Tabs that work while VTube Studio is closed, to prepare workflows and stop the running one. */
const tabsWithoutVts: ReadonlySet<TabId> = new Set(['livePresets', 'workflow', 'settings'])

/** Tabs whose whole content belongs to the loaded model. */
const tabsOfModel: ReadonlySet<TabId> = new Set(['expressions', 'modelStyles'])

/** Returns the tab that can stop the show that viewers see. Null while none plays. */
function playingTab(): TabId | null {
  const { show } = stage
  if (!show?.isPlaying) return null
  return show.turn.preset ? 'livePresets' : 'workflow'
}

function launcherPages(): HTMLElement | null {
  return document.querySelector('.app-shell')
}

/** Removes the CSS classes and data attributes that the workflow tab has set on the common content area. */
function removeWorkflowLayout(content: HTMLElement): void {
  content.className = 'cp-content'
  for (const name of ['workflowRender', 'viewMode', 'layoutMode']) delete content.dataset[name]
}

/** The public members of `PanelFrame`. */
export type PanelScreen = Pick<PanelFrame, keyof PanelFrame>
