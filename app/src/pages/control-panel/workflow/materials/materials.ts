import { html, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../../components/empty-state.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { INTERACTIVE_SELECTOR } from '../../cards/card-clicks.ts'
import { isInternalCardReorderDrop } from '../../cards/card-hands.ts'
import type { CPResource } from '../../resource.ts'
import type { ClickMeta, CPTabBase } from '../../tab-base.ts'
import type { SpecialStep } from '../clips/add-steps.ts'
import type { WorkflowHost } from '../host.ts'
import { arrangement } from '../step-types.ts'
import { workflowReadDropPayload, writeDragData } from './drag-data.ts'
import { captureResource } from './resource-adapters.ts'

/** How long a click waits for a second one. */
const doubleClickMs = 220

/** The tab whose cards workflows are built from, shown inside the workflow tab. It stays the panel's one tab of its kind. */
export class Materials implements EventListenerObject {
  /** Before the cards' own listeners. */
  readonly capture = true
  readonly #host: WorkflowHost
  #embedded: { readonly moduleId: string; readonly tab: CPTabBase; readonly place: HTMLElement } | null = null
  #click: ReturnType<typeof setTimeout> | undefined

  constructor(host: WorkflowHost) {
    this.#host = host
  }

  /** What stands in the area: the place of the tab, which draws itself there, or the tools that no tab has. */
  content(): TemplateResult | HTMLElement {
    const { _activeModule: moduleId, catalog } = this.#host
    if (this.#embedded?.moduleId !== moduleId) this.leave()
    if (moduleId === arrangement.id) return tools()
    const tab = catalog.getTab(moduleId)
    if (!tab) return emptyState({ message: i18n.t('workflow.moduleNotFound') })
    this.#embedded ??= { moduleId, tab, place: placeFor(moduleId) }
    return this.#embedded.place
  }

  /** After its place has come onto the page. */
  draw(): void {
    const { tab, place } = this.#embedded ?? {}
    if (!tab || !place?.isConnected) return
    const isNew = tab.embeddedIn !== place
    tab.embeddedIn = place
    tab.render(place)
    // Its cards say here, too, what viewers see
    if (isNew) tab.onActivate()
  }

  /** From now on the tab draws into the panel again. */
  leave(): void {
    this.forgetClick()
    const tab = this.#embedded?.tab
    this.#embedded = null
    if (!tab) return
    tab.embeddedIn = null
    tab.onDeactivate()
  }

  handleEvent(event: Event): void {
    if (event instanceof KeyboardEvent) this.#press(event)
    else if (event instanceof DragEvent) this.#drag(event)
    else if (event.type === 'dblclick') this.#add(event, this.#captured(event))
  }

  #captured({ target }: Event): CPResource | null {
    return captureResource(this.#host, target)
  }

  /** What stands for something is taken out of the hands of its tab. */
  #add(event: Event, resource: CPResource | null): void {
    if (!resource) return
    this.forgetClick()
    event.preventDefault()
    event.stopImmediatePropagation()
    this.#host._addResourceToScript(resource)
  }

  /** As a double click does. */
  #press(event: KeyboardEvent): void {
    const isMeant = event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.repeat
    if (isMeant) this.#add(event, this.#captured(event))
  }

  #drag(event: DragEvent): void {
    const { dataTransfer } = event
    const host = this.#host
    if (event.type === 'dragend') host._dragWorkflowResource = null
    else if (event.type === 'dragstart') {
      const resource = this.#captured(event)
      if (!resource || !dataTransfer) return
      host._dragWorkflowResource = resource
      writeDragData(dataTransfer, resource)
    } else if (!isInternalCardReorderDrop(event)) this.#dropHere(event)
  }

  #dropHere(event: DragEvent): void {
    const host = this.#host
    const resource = host._dragWorkflowResource ?? workflowReadDropPayload(event) ?? this.#captured(event)
    if (!resource) return
    event.preventDefault()
    // Nor must a folder light up that will not get the card
    event.stopPropagation()
    if (event.type === 'drop') {
      host._dragWorkflowResource = null
      this.#add(event, resource)
    } else if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
  }

  // Clicks, as the panel passes them on

  /** A click on a card is for its tab, unless a second one follows. True when it is answered. */
  click(event: MouseEvent, meta: ClickMeta): boolean {
    const { tab, place } = this.#embedded ?? {}
    const target = event.target as HTMLElement
    if (!place?.contains(target)) return false
    if (target.closest(INTERACTIVE_SELECTOR) || !this.#captured(event)) return tab?.handleClick?.(event, meta) ?? false
    this.forgetClick()
    if (meta.doubleClick || event.detail > 1) return true
    this.#click = setTimeout(() => {
      if (place.contains(target)) tab?.handleClick?.(event, meta)
    }, doubleClickMs)
    return true
  }

  forgetClick(): void {
    clearTimeout(this.#click)
  }
}

function placeFor(moduleId: string): HTMLElement {
  const place = document.createElement('div')
  place.className = 'cp-wf-embedded-tab'
  place.dataset.activeTab = moduleId
  return place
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
  sign: TemplateResult,
  [title, description, insertion]: readonly [string, string, string],
): TemplateResult {
  return html`
    <div class="cp-wf-chip" draggable="true" data-each-click data-step-type=${type}>
      <span class="cp-wf-chip-title">${sign}${i18n.t(title)}</span>
      <span class="cp-wf-chip-note">${i18n.t(description)}</span>
      <button class="btn btn-sm cp-wf-insert-${type}" type="button">${icon('plus', '＋')}${i18n.t(insertion)}</button>
    </div>
  `
}
