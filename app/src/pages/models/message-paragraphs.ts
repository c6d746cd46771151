import { html, type TemplateResult } from 'lit-html'

export type Paragraph = string | TemplateResult

/** Splits a message at its blank lines. A first line that ends in a colon becomes bold. */
export function paragraphsOf(message: string): Paragraph[] {
  return message.split('\n\n').flatMap(paragraph => {
    const [first = '', ...rest] = paragraph.split('\n')
    if (!/[:：]$/.test(first)) return [paragraph]
    return rest.length > 0 ? [strong(first), rest.join('\n')] : [strong(first)]
  })
}

/**
 * Splits a message after `sentencesBefore` sentences into what happened and what to do. The first sentence becomes
 * bold.
 */
export function withAdvice(message: string, sentencesBefore: number): Paragraph[] {
  const sentences = message.split(/(?<=。|\. )/)
  const [what = '', ...details] = sentences.slice(0, sentencesBefore)
  const advice = sentences.slice(sentencesBefore).join('')
  const happened = html`<strong>${what}</strong>${details.join('')}`
  return advice ? [happened, advice] : [happened]
}

export function strong(text: string): TemplateResult {
  return html`<strong>${text}</strong>`
}
