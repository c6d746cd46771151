/*
 * Turns wheel and pointer events into a position and zoom for an image. Handlers compute a new
 * `place` with the functions of image-zoom, then call the redraw callback, after which the owner
 * can read `style` again. One pressed pointer drags the image; two or more zoom it.
 */
import { type ImagePosition, initialPosition, movedBy, zoomedByWheel, zoomedTo } from './image-zoom.ts'

/** Zooms and moves an image with the wheel, the mouse or fingers. */
export class DouyinUidImageViewer {
  place: ImagePosition = initialPosition
  readonly #redraw: () => void
  /** Latest event of each pressed pointer: the mouse button, or each finger. */
  readonly #pointers = new Map<number, PointerEvent>()

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  get style(): string {
    const { x, y, zoom } = this.place
    const cursor = zoom === initialPosition.zoom ? 'zoom-in' : this.#pointers.size > 0 ? 'grabbing' : 'grab'
    return `transform: translate(${x}px, ${y}px) scale(${zoom}); cursor: ${cursor}`
  }

  reset(): void {
    // A finger still down is forgotten too, so its moves do nothing until it is pressed again.
    this.#pointers.clear()
    this.#show(initialPosition)
  }

  turnWheel(event: WheelEvent): void {
    event.preventDefault()
    this.#show(zoomedByWheel(this.place, event.deltaY))
  }

  press(event: PointerEvent): void {
    event.preventDefault()
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
    this.#pointers.set(event.pointerId, event)
    this.#redraw()
  }

  move(event: PointerEvent): void {
    const before = this.#pointers.get(event.pointerId)
    // Ignores pointers that aren't pressed, such as a hovering mouse.
    if (!before) return
    // Measured before the map takes the new event. Fingers going from 100 to 150 pixels apart at
    // zoom 2 ask for zoom 3.
    const distance = this.#distance()
    this.#pointers.set(event.pointerId, event)
    if (this.#pointers.size > 1) this.#show(zoomedTo(this.place, (this.place.zoom * this.#distance()) / distance))
    else this.#show(movedBy(this.place, event.clientX - before.clientX, event.clientY - before.clientY))
  }

  release({ pointerId }: PointerEvent): void {
    this.#pointers.delete(pointerId)
    this.#redraw()
  }

  #show(place: ImagePosition): void {
    this.place = place
    this.#redraw()
  }

  /** Returns the distance between the first two fingers, or 1 with fewer fingers. */
  #distance(): number {
    const [one, other] = this.#pointers.values()
    // Fingers on the same spot count as 1 apart, which prevents a division by zero.
    return one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) || 1 : 1
  }
}
