import { noChange, type TemplateResult } from 'lit-html'
import { Directive, directive } from 'lit-html/directive.js'

/**
 * Skips the update when the template and all its values are the same as last time. Comparing them is much faster than
 * letting lit visit every part.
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

/** Compares templates deeply. They contain only plain values. */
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
