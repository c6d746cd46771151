/** Position, size and rotation in the API's units: screen edges at ±1, clockwise degrees. */
export interface Placement {
  readonly positionX: number
  readonly positionY: number
  readonly rotation: number
  readonly size: number
}

/** A position that moves evenly to another one. */
export class Movement {
  #from: Placement
  #to: Placement
  #began = 0
  #milliseconds = 0

  constructor(placement: Placement) {
    this.#from = placement
    this.#to = placement
  }

  get now(): Placement {
    const passed = performance.now() - this.#began
    const share = passed >= this.#milliseconds ? 1 : passed / this.#milliseconds
    const between = (from: number, to: number) => (share === 1 ? to : from + (to - from) * share)
    return {
      positionX: between(this.#from.positionX, this.#to.positionX),
      positionY: between(this.#from.positionY, this.#to.positionY),
      rotation: positiveAngle(between(this.#from.rotation, this.#to.rotation)),
      size: between(this.#from.size, this.#to.size),
    }
  }

  /** Starts a move, which replaces a running one. Missing members keep their current value. */
  moveTo(target: Partial<Placement>, seconds: number): void {
    this.#from = this.now
    this.#to = { ...this.#from, ...target }
    this.#began = performance.now()
    this.#milliseconds = seconds * 1000
  }
}

export function positiveAngle(degrees: number): number {
  return ((degrees % 360) + 360) % 360
}

/** Returns the wanted angle, plus or minus full turns, so that the turn from the present angle is the shortest. */
export function shorterTurn(present: number, wanted: number): number {
  return present + positiveAngle(wanted - present + 180) - 180
}
