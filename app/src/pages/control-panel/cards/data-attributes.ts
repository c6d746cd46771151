import { noChange } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'

type Values = Readonly<Record<string, string>>

/** Writes data attributes whose names are not known where the template is written. */
class DataAttributes extends Directive {
  /** Asking the element itself would take most of the time of a redraw. */
  #written: Values = {}

  override render(_values: Values) {
    return noChange
  }

  override update({ element }: ElementPart, [values]: [Values]) {
    for (const name in values) {
      if (values[name] !== this.#written[name]) (element as HTMLElement).dataset[name] = values[name]
    }
    this.#written = values
    return noChange
  }
}

export const dataAttributes = directive(DataAttributes)
