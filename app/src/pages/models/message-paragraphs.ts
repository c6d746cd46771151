import { html, type TemplateResult } from 'lit-html'

export type Paragraph = string | TemplateResult

/** A message with blank lines between its paragraphs. What ends in a colon leads to the rest and stands out. */
export function paragraphsOf(message: string): Paragraph[] {
  return message.split('\n\n').flatMap(paragraph => {
    const [first = '', ...rest] = paragraph.split('\n')
    if (!/[:：]$/.test(first)) return [paragraph]
    return rest.length > 0 ? [strong(first), rest.join('\n')] : [strong(first)]
  })
}

/** A message in one piece: what has happened stands out, and what to do gets a paragraph of its own. */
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
