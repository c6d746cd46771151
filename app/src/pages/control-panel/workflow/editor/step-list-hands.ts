/*
 * Serves the keys, scrolling and dragging of the vertical step list through one listener object. A
 * dragged row is remembered by its id from `dragstart` until `drop` or `dragend`. Dropping a row
 * and pressing Alt with an arrow both end in `moveStep`, which stores the new order and renders.
 * Moving changes only the order of the array, not the start times of the steps.
 */
import { moved } from '../../order.ts'
import { selectOnlyStep } from '../clips/selection.ts'
import type { EditingHost, WorkflowHost } from '../host.ts'
import { workflowReadDropPayload } from '../materials/drag-data.ts'
import type { StepRows } from './step-rows.ts'

/** Lets the user put the steps of the vertical list into another order, and drag new ones in. */
export class StepListHands implements EventListenerObject {
  readonly #host: WorkflowHost
  readonly #rows: StepRows
  /**
   * Null while no row is held, also when a resource from outside the list is dragged.
   */
  #heldId: string | null = null

  constructor(host: WorkflowHost, rows: StepRows) {
    this.#host = host
    this.#rows = rows
  }

  handleEvent(event: Event): void {
    if (event instanceof KeyboardEvent) this.#press(event)
    else if (event.type === 'scroll') this.#rows.lookAgain()
    if (!(event instanceof DragEvent)) return
    // The target may be any element inside a row. Between or below the rows there is none, and
    // `row` is null.
    const row = (event.target as HTMLElement).closest<HTMLElement>('.cp-wf-step-row')
    if (event.type === 'dragstart') this.#lift(event, row)
    else if (event.type === 'dragend') this.#letGo(event)
    else if (event.type === 'drop') this.#drop(event, row)
    else mark(event, event.type === 'dragover' ? row : null)
  }

  /** As on the timeline: the arrows choose, and with Alt they move. */
  #press(event: KeyboardEvent): void {
    const host = this.#host
    const { _selectedStepId: chosenId } = host
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined
    // Only keys pressed on the list itself count, so Enter on a button inside a row still presses
    // that button.
    const isPressed = event.target === event.currentTarget && !event.ctrlKey && !event.metaKey
    // Wrapped in a function, so nothing is done until the checks below have passed.
    const answer = by ? () => this.#step(chosenId, by, event.altKey) : () => host._openEditor(chosenId)
    // The key is only taken from the browser if something came of it. An arrow down on the last
    // step, for example, goes on as usual.
    if (!isPressed || !(by || event.key === 'Enter') || !answer()) return
    event.preventDefault()
    event.stopPropagation()
  }

  #step(chosenId: string | null, by: -1 | 1, isMove: boolean): boolean {
    const host = this.#host
    if (isMove && chosenId) return stepBeside(host, chosenId, by)
    const steps = host._currentScript()?.steps ?? []
    // With nothing chosen the index is -1, so down gives 0 and up gives -2, raised to 0: both
    // choose the first step. Past the last step there is no entry, and the answer is false.
    const next = steps[Math.max(0, steps.findIndex(({ id }) => id === chosenId) + by)]
    if (!next) return false
    selectOnlyStep(host, next.id)
    host._scrollStepIntoView(next.id)
    return true
  }

  #lift({ dataTransfer }: DragEvent, row: HTMLElement | null): void {
    this.#heldId = row?.dataset.stepId ?? null
    if (dataTransfer) dataTransfer.effectAllowed = 'move'
    row?.classList.add('dragging')
  }

  #letGo(event: DragEvent): void {
    // Also reached when the drag is cancelled and no `drop` comes.
    this.#heldId = null
    mark(event, null)
    ;(event.target as HTMLElement).classList.remove('dragging')
  }

  #drop(event: DragEvent, row: HTMLElement | null): void {
    mark(event, null)
    const host = this.#host
    // A resource goes before a held row: if there is one, it is added and no row moves.
    const resource = host._dragWorkflowResource ?? workflowReadDropPayload(event)
    const [stepId, targetId] = [this.#heldId, row?.dataset.stepId]
    // A row that has scrolled out of view does not tell of its end
    this.#heldId = null
    if (resource || stepId) event.preventDefault()
    if (!resource) {
      if (stepId && targetId) moveStep(host, stepId, targetId)
      return
    }
    // Forgotten at once, or the next drop of a row would add this resource again.
    host._dragWorkflowResource = null
    host._addResourceToScript(resource)
  }
}

function mark(event: DragEvent, row: HTMLElement | null): void {
  const list = event.currentTarget as HTMLElement
  for (const marked of list.querySelectorAll('.drag-over')) marked.classList.remove('drag-over')
  if (event.type !== 'dragover') return
  // Browsers refuse a drop unless `dragover` is prevented, so without this no `drop` event would
  // come.
  event.preventDefault()
  row?.classList.add('drag-over')
}

/** To the place that the other step has. False when nothing moves. */
function moveStep(host: EditingHost, stepId: string, targetId: string): boolean {
  const script = host._currentScript()
  const order = moved(script?.steps.map(({ id }) => id) ?? [], stepId, targetId)
  if (!script || !order) return false
  const byId = new Map(script.steps.map(step => [step.id, step]))
  // The same step objects in another order. An id without a step would simply drop out.
  host.store.updateScript(script.id, { steps: order.flatMap(id => byId.get(id) ?? []) })
  host._renderWithScroll(true)
  return true
}

/** One place up or down. */
export function stepBeside(host: EditingHost, stepId: string, by: -1 | 1): boolean {
  const steps = host._currentScript()?.steps ?? []
  // Above the first step or below the last one the index lies outside the array, so there is no
  // neighbour and nothing moves.
  const neighbour = steps[steps.findIndex(({ id }) => id === stepId) + by]
  return neighbour !== undefined && moveStep(host, stepId, neighbour.id)
}
