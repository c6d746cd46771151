import type { WorkflowViewMode } from '../host.ts'
import { layoutModeOf } from './layout.ts'

/** Sets the CSS classes of the workflow tab on the container that all tabs share. */
export function setLayoutClasses(container: HTMLElement, viewMode: WorkflowViewMode): void {
  const layoutMode = layoutModeOf(container.clientWidth)
  // Removing a class and adding it again makes the browser recalculate the styles of all elements below
  if (container.dataset.viewMode === viewMode && container.dataset.layoutMode === layoutMode) return
  container.classList.remove(...layoutClasses)
  container.classList.add('cp-workflow-root', `is-${viewMode}`, `layout-${layoutMode}`)
  Object.assign(container.dataset, { viewMode, layoutMode })
}

export function removeLayoutClasses(container: HTMLElement | null): void {
  container?.classList.remove('cp-workflow-root', ...layoutClasses)
  delete container?.dataset.viewMode
  delete container?.dataset.layoutMode
}

const layoutClasses = ['is-timeline', 'is-vertical', 'layout-compact', 'layout-medium', 'layout-wide']
