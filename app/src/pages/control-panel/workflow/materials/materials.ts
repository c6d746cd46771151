import { html, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../../components/empty-state.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { INTERACTIVE_SELECTOR } from '../../cards/card-clicks.ts'
import { isInternalCardReorderDrop } from '../../cards/card-drag.ts'
import type { CPResource } from '../../resource.ts'
import type { ClickMeta, CPTabBase } from '../../tab-base.ts'
import type { SpecialStep } from '../clips/add-steps.ts'
import type { WorkflowHost } from '../host.ts'
import { arrangement } from '../step-types.ts'
import { workflowReadDropPayload, writeDragData } from './drag-data.ts'
import { captureResource } from './resource-adapters.ts'

/** Milliseconds in which a second click makes a double click. */
const doubleClickMs = 220

/** Shows another tab of the panel inside the workflow tab, so that the user can add its cards as steps. */
export class Materials implements EventListenerObject {
  /** Calls this handler before those of the cards. */
  readonly capture = true
  readonly #host: WorkflowHost
  #embedded: { readonly moduleId: string; readonly tab: CPTabBase; readonly container: HTMLElement } | null = null
  #clickTimer: ReturnType<typeof setTimeout> | undefined

  constructor(host: WorkflowHost) {
    this.#host = host
  }

  /**
   * Returns the content of the materials area: the container of the embedded tab, or the tools for waits and pauses.
   */
  content(): TemplateResult | HTMLElement {
    const { _activeModule: moduleId, catalog } = this.#host
    if (this.#embedded?.moduleId !== moduleId) this.leave()
    if (moduleId === arrangement.id) return tools()
    const tab = catalog.getTab(moduleId)
    if (!tab) return emptyState({ message: i18n.t('workflow.moduleNotFound') })
    this.#embedded ??= { moduleId, tab, container: containerFor(moduleId) }
    return this.#embedded.container
  }

  /** Draws the embedded tab once its container is on the page. */
  draw(): void {
    const { tab, container } = this.#embedded ?? {}
    if (!tab || !container?.isConnected) return
    const isNew = tab.embeddedIn !== container
    tab.embeddedIn = container
    tab.render(container)
    // The embedded cards also show what is live in VTube Studio
    if (isNew) tab.onActivate()
  }

  /** Removes the embedded tab, which then draws into the panel again. */
  leave(): void {
    this.cancelClick()
    const tab = this.#embedded?.tab
    this.#embedded = null
    if (!tab) return
    tab.embeddedIn = null
    tab.onDeactivate()
  }

  handleEvent(event: Event): void {
    if (event instanceof KeyboardEvent) this.#pressKey(event)
    else if (event instanceof DragEvent) this.#drag(event)
    else if (event.type === 'dblclick') this.#add(event, this.#resourceOf(event))
  }

  #resourceOf({ target }: Event): CPResource | null {
    return captureResource(this.#host, target)
  }

  /** Adds a step for the resource, if there is one. The card's own tab then doesn't get the event. */
  #add(event: Event, resource: CPResource | null): void {
    if (!resource) return
    this.cancelClick()
    event.preventDefault()
    event.stopImmediatePropagation()
    this.#host._addResourceToScript(resource)
  }

  /** Adds the focused card on Ctrl+Enter, as a double click does. */
  #pressKey(event: KeyboardEvent): void {
    const isAddKey = event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.repeat
    if (isAddKey) this.#add(event, this.#resourceOf(event))
  }

  #drag(event: DragEvent): void {
    const { dataTransfer } = event
    const host = this.#host
    if (event.type === 'dragend') host._dragWorkflowResource = null
    else if (event.type === 'dragstart') {
      const resource = this.#resourceOf(event)
      if (!resource || !dataTransfer) return
      host._dragWorkflowResource = resource
      writeDragData(dataTransfer, resource)
    } else if (!isInternalCardReorderDrop(event)) this.#dragOver(event)
  }

  #dragOver(event: DragEvent): void {
    const host = this.#host
    const resource = host._dragWorkflowResource ?? workflowReadDropPayload(event) ?? this.#resourceOf(event)
    if (!resource) return
    event.preventDefault()
    // A folder under the pointer would be highlighted, although it won't get the card
    event.stopPropagation()
    if (event.type === 'drop') {
      host._dragWorkflowResource = null
      this.#add(event, resource)
    } else if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
  }

  /**
   * Passes a click to the embedded tab. A click on a card waits for a second one, because a double click adds the card
   * as a step. True when the click was handled.
   */
  click(event: MouseEvent, meta: ClickMeta): boolean {
    const { tab, container } = this.#embedded ?? {}
    const target = event.target as HTMLElement
    if (!container?.contains(target)) return false
    if (target.closest(INTERACTIVE_SELECTOR) || !this.#resourceOf(event))
      return tab?.handleClick?.(event, meta) ?? false
    this.cancelClick()
    if (meta.doubleClick || event.detail > 1) return true
    this.#clickTimer = setTimeout(() => {
      if (container.contains(target)) tab?.handleClick?.(event, meta)
    }, doubleClickMs)
    return true
  }

  cancelClick(): void {
    clearTimeout(this.#clickTimer)
  }
}

function containerFor(moduleId: string): HTMLElement {
  const container = document.createElement('div')
  container.className = 'cp-wf-embedded-tab'
  container.dataset.activeTab = moduleId
  return container
}

function tools(): TemplateResult {
  return html`
    <div class="cp-wf-tools">
      <div class="cp-wf-tools-title">${i18n.t('workflow.toolAreaTitle')}</div>
      ${chip('wait', icon('timer', '⏱'), ['workflow.waitBlock', 'workflow.waitBlockDesc', 'workflow.insertWait'])}
      ${chip('manual', icon('pause', '⏸'), ['workflow.manualContinue', 'workflow.manualContinueDesc', 'workflow.insertManual'])}
    </div>
  `
}

function chip(
  type: SpecialStep,
  glyph: TemplateResult,
  [title, description, insertion]: readonly [string, string, string],
): TemplateResult {
  return html`
    <div class="cp-wf-chip" draggable="true" data-each-click data-step-type=${type}>
      <span class="cp-wf-chip-title">${glyph}${i18n.t(title)}</span>
      <span class="cp-wf-chip-note">${i18n.t(description)}</span>
      <button class="btn btn-sm cp-wf-insert-${type}" type="button">${icon('plus', '＋')}${i18n.t(insertion)}</button>
    </div>
  `
}
