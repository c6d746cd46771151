import { noChange, type TemplateResult } from 'lit-html'
import { Directive, directive } from 'lit-html/directive.js'

/**
 * Leaves a part of the page alone when its template says the same as the last time. To compare the values is far
 * quicker than to visit every place where they stand.
 */
class UnlessSame extends Directive {
  #last: TemplateResult | undefined

  override render(template: TemplateResult) {
    if (this.#last && isSame(this.#last, template)) return noChange
    this.#last = template
    return template
  }
}

export const unlessSame = directive(UnlessSame)

/** Templates and what stands in them are plain values all the way down. */
function isSame(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (Array.isArray(one)) {
    if (!Array.isArray(other) || one.length !== other.length) return false
    for (let index = 0; index < one.length; index += 1) if (!isSame(one[index], other[index])) return false
    return true
  }
  for (const name in one) {
    if (!isSame((one as Record<string, unknown>)[name], (other as Record<string, unknown>)[name])) return false
  }
  for (const name in other) if (!(name in one)) return false
  return true
}
