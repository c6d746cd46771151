import { withMoved } from '../../order.ts'
import { selectOnlyStep } from '../clips/selection.ts'
import type { EditingHost, WorkflowHost } from '../host.ts'
import { workflowReadDropPayload } from '../materials/drag-data.ts'
import type { StepRows } from './step-rows.ts'

/** Lets the user reorder the steps of the vertical list, and drag cards into it. */
export class StepDragHandler implements EventListenerObject {
  readonly #host: WorkflowHost
  readonly #rows: StepRows
  #draggedId: string | null = null

  constructor(host: WorkflowHost, rows: StepRows) {
    this.#host = host
    this.#rows = rows
  }

  handleEvent(event: Event): void {
    if (event instanceof KeyboardEvent) this.#press(event)
    else if (event.type === 'scroll') this.#rows.drawMissing()
    if (!(event instanceof DragEvent)) return
    const row = (event.target as HTMLElement).closest<HTMLElement>('.cp-wf-step-row')
    if (event.type === 'dragstart') this.#startDrag(event, row)
    else if (event.type === 'dragend') this.#endDrag(event)
    else if (event.type === 'drop') this.#drop(event, row)
    else markDropTarget(event, event.type === 'dragover' ? row : null)
  }

  /** Selects the next step with the arrow keys, and moves the selected step with Alt, as on the timeline. */
  #press(event: KeyboardEvent): void {
    const host = this.#host
    const { _selectedStepId: selectedId } = host
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined
    const isForList = event.target === event.currentTarget && !event.ctrlKey && !event.metaKey
    const handle = by ? () => this.#goToStep(selectedId, by, event.altKey) : () => host._openEditor(selectedId)
    if (!isForList || !(by || event.key === 'Enter') || !handle()) return
    event.preventDefault()
    event.stopPropagation()
  }

  #goToStep(selectedId: string | null, by: -1 | 1, isMove: boolean): boolean {
    const host = this.#host
    if (isMove && selectedId) return moveStepBy(host, selectedId, by)
    const steps = host._currentScript()?.steps ?? []
    const next = steps[Math.max(0, steps.findIndex(({ id }) => id === selectedId) + by)]
    if (!next) return false
    selectOnlyStep(host, next.id)
    host._scrollStepIntoView(next.id)
    return true
  }

  #startDrag({ dataTransfer }: DragEvent, row: HTMLElement | null): void {
    this.#draggedId = row?.dataset.stepId ?? null
    if (dataTransfer) dataTransfer.effectAllowed = 'move'
    row?.classList.add('dragging')
  }

  #endDrag(event: DragEvent): void {
    this.#draggedId = null
    markDropTarget(event, null)
    ;(event.target as HTMLElement).classList.remove('dragging')
  }

  #drop(event: DragEvent, row: HTMLElement | null): void {
    markDropTarget(event, null)
    const host = this.#host
    const resource = host._dragWorkflowResource ?? workflowReadDropPayload(event)
    const [stepId, targetId] = [this.#draggedId, row?.dataset.stepId]
    // A row that has scrolled out of view is removed from the page, so its `dragend` never comes
    this.#draggedId = null
    if (resource || stepId) event.preventDefault()
    if (!resource) {
      if (stepId && targetId) moveStep(host, stepId, targetId)
      return
    }
    host._dragWorkflowResource = null
    host._addResourceToScript(resource)
  }
}

function markDropTarget(event: DragEvent, row: HTMLElement | null): void {
  const list = event.currentTarget as HTMLElement
  for (const marked of list.querySelectorAll('.drag-over')) marked.classList.remove('drag-over')
  if (event.type !== 'dragover') return
  event.preventDefault()
  row?.classList.add('drag-over')
}

/** Moves the step to the position of the other step. False when nothing changes. */
function moveStep(host: EditingHost, stepId: string, targetId: string): boolean {
  const script = host._currentScript()
  const order = withMoved(script?.steps.map(({ id }) => id) ?? [], stepId, targetId)
  if (!script || !order) return false
  const byId = new Map(script.steps.map(step => [step.id, step]))
  host.store.updateScript(script.id, { steps: order.flatMap(id => byId.get(id) ?? []) })
  host._renderWithScroll(true)
  return true
}

/** Moves the step up or down by one position. False at the end of the list. */
export function moveStepBy(host: EditingHost, stepId: string, by: -1 | 1): boolean {
  const steps = host._currentScript()?.steps ?? []
  const neighbour = steps[steps.findIndex(({ id }) => id === stepId) + by]
  return neighbour !== undefined && moveStep(host, stepId, neighbour.id)
}
