/*
 * Turns wheel, pointer and button input into new poses, in percent of the frame. It keeps only the
 * grab offset: the pose is read from the owner for each change and written back normalised. A drag
 * starts with `pointerdown`, and moves without one are ignored.
 */
import { type GuidePose, normalizedPose, ownPose } from './guide-pose.ts'

const zoomStep = 8

/** Lets the creator drag the reference figure, and zoom it with the wheel. */
export class PoseDrag implements EventListenerObject {
  readonly #read: () => GuidePose
  readonly #write: (pose: GuidePose) => void
  /** Distance from the figure's centre to the pointer during a drag. */
  #grabOffset: { readonly x: number; readonly y: number } | null = null

  constructor(read: () => GuidePose, write: (pose: GuidePose) => void) {
    this.#read = read
    this.#write = write
  }

  handleEvent(event: Event): void {
    if (event instanceof WheelEvent) {
      event.preventDefault()
      if (event.deltaY !== 0) this.zoom(event.deltaY < 0 ? 1 : -1)
    } else if (event instanceof PointerEvent) this.#drag(event)
  }

  zoom(steps: number): void {
    const pose = this.#read()
    this.#change({ ...pose, scale: pose.scale + steps * zoomStep })
  }

  reset(): void {
    this.#change(ownPose)
  }

  #drag(event: PointerEvent): void {
    const figure = event.currentTarget as HTMLElement
    const frame = figure.parentElement?.getBoundingClientRect()
    // Comes before the size check, so a drag ends even if the frame has no size.
    if (event.type === 'pointerup' || event.type === 'pointercancel') this.#grabOffset = null
    if (!frame?.width || !frame.height) return
    const pose = this.#read()
    const x = ((event.clientX - frame.left) / frame.width) * 100
    const y = ((event.clientY - frame.top) / frame.height) * 100
    if (event.type === 'pointerdown') {
      // The offset keeps the figure from jumping to the pointer: grabbed at 55 with x = 50 it is
      // 5, so a pointer at 65 gives x = 60.
      this.#grabOffset = { x: x - pose.x, y: y - pose.y }
      figure.setPointerCapture(event.pointerId)
    } else if (this.#grabOffset) this.#change({ ...pose, x: x - this.#grabOffset.x, y: y - this.#grabOffset.y })
    event.preventDefault()
  }

  #change(pose: GuidePose): void {
    this.#write(normalizedPose(pose))
  }
}
