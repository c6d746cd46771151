import { noChange } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'

type Values = Readonly<Record<string, string>>

/** Sets data attributes whose names are only known at run time. */
class DataAttributes extends Directive {
  /** The last values. Reading them from the element would take most of a redraw's time. */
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
