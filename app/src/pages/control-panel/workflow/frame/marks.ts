import type { WorkflowViewMode } from '../host.ts'
import { layoutModeOf } from './layout.ts'

/** The area that all tabs share tells the style sheet which of them has it, and how much room there is. */
export function mark(place: HTMLElement, viewMode: WorkflowViewMode): void {
  const layoutMode = layoutModeOf(place.clientWidth)
  // Even a class that comes back at once makes the browser look at everything below
  if (place.dataset.viewMode === viewMode && place.dataset.layoutMode === layoutMode) return
  place.classList.remove(...marks)
  place.classList.add('cp-workflow-root', `is-${viewMode}`, `layout-${layoutMode}`)
  Object.assign(place.dataset, { viewMode, layoutMode })
}

export function unmark(place: HTMLElement | null): void {
  place?.classList.remove('cp-workflow-root', ...marks)
  delete place?.dataset.viewMode
  delete place?.dataset.layoutMode
}

const marks = ['is-timeline', 'is-vertical', 'layout-compact', 'layout-medium', 'layout-wide']
