/*
 * Connects what the user does on the navigation and the sidebar with the parts that hold the
 * state, and has the screen draw the result. `bind` sets up the listeners, and the clicks sorted
 * out by the routing arrive at the other methods. Those change the state first and draw
 * afterwards, since drawing reads the current state.
 */
import { bindNavDrag } from '../../../components/sidebar/nav-drag.ts'
import { bindNavKeys } from '../../../components/sidebar/nav-keys.ts'
import type { DropPosition } from '../../../components/sidebar/nav-layout.ts'
import { bindResizeHandle } from '../../../components/sidebar/resize-handle.ts'
import { stage } from '../../../stage/stage.ts'
import { accountPage } from '../../account/account-page.ts'
import type { Panel, TabId } from '../panel.ts'
import type { PanelParts } from '../panel-parts.ts'
import { bindRouting } from './panel-routing.ts'
import { readSidebarWidth, sidebarWidth } from './view-settings.ts'

/** Handles clicks on the navigation and the sidebar. */
export class PanelShell {
  readonly #parts: PanelParts

  constructor(parts: PanelParts) {
    this.#parts = parts
  }

  /** Adds the event listeners. Called once, after the tabs were registered. */
  bind(panel: Panel): void {
    const { root, view, navigation, screen } = this.#parts
    const draw = () => screen.drawFrame()
    // The first drawing fills the root. The resize handle and the tab list are looked up in it
    // below, and would get no listeners if they were not there yet.
    draw()
    bindRouting(this.#parts, panel)
    const handle = root.querySelector<HTMLElement>('#cp-sidebar-resize')
    if (handle) {
      bindResizeHandle(handle, {
        defaultWidth: sidebarWidth.defaultWidth,
        width: () => view.sidebarWidth,
        show(width) {
          view.sidebarWidth = readSidebarWidth(width)
          draw()
        },
        // `show` only changes the width and redraws, so storing it is a separate step.
        save: () => view.saveSidebarWidth(),
      })
    }
    const list = root.querySelector<HTMLElement>('#cp-tabs')
    const move = (moved: string, target: string, position: DropPosition) => {
      // Dragging and keys share this function, and a move that changes nothing costs no drawing.
      if (navigation._moveNavEntry(moved, target, position)) draw()
    }
    if (list) bindNavDrag(list, move)
    if (list) bindNavKeys(list, move)
    // The frame marks the tab whose show is playing, so it has to follow the stage.
    stage.watch(draw)
    window.addEventListener('languageChanged', () => screen.redraw())
    window.addEventListener('account-profile-changed', () => screen.redraw())
  }

  switchTab(id: TabId): void {
    const { state, registry, navigation, screen } = this.#parts
    const next = registry.getTab(id)
    if (!next) return
    // Comes before the comparison with the current tab, because that one can sit in a collapsed
    // group too. Then only the frame needs drawing, and the tab is neither deactivated nor
    // activated again.
    const isOpened = navigation._expandNavGroupForTab(id)
    if (id === state.currentTab) {
      if (isOpened) screen.drawFrame()
      return
    }
    // The old tab is told while it is still the current one and its content is still in place. The
    // new one is activated only after it was drawn, so it can rely on its elements.
    registry.getTab(state.currentTab)?.onDeactivate()
    state.currentTab = id
    screen.drawTab()
    next.onActivate()
  }

  toggleSeparator(id: string): void {
    const { state, navigation, screen } = this.#parts
    const fallback = navigation._toggleNavSeparatorCollapse(id, state.currentTab)
    // Switching draws the frame along with the tab, so only the other branch has to do it.
    if (fallback) this.switchTab(fallback)
    else screen.drawFrame()
  }

  deleteSeparator(id: string): void {
    this.#parts.navigation._deleteNavSeparator(id)
    this.#parts.screen.drawFrame()
  }

  toggleSidebar(): void {
    this.#parts.view.toggleSidebar()
    this.#parts.screen.drawFrame()
  }

  openAccount(): void {
    void accountPage.open()
  }

  leave(): void {
    try {
      this.#parts.entry.exit()
    } catch (error) {
      console.warn('[CP] 退出中控面板失败:', error)
    }
  }

  refresh(): void {
    const { context } = this.#parts
    // A failed refresh ends in the log here, as nobody waits for the promise.
    context.refresh('manual-refresh').catch(error => console.warn('[CP] refresh failed:', error))
  }
}
