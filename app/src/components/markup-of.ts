import { render, type TemplateResult } from 'lit-html'

/** A template as text, for callers who put markup together themselves. Its listeners do not come along. */
export function markupOf(template: TemplateResult): string {
  const place = document.createElement('div')
  render(template, place)
  // Templates leave marks behind for their next drawing
  const marks = document.createTreeWalker(place, NodeFilter.SHOW_COMMENT)
  const found: Node[] = []
  while (marks.nextNode()) found.push(marks.currentNode)
  for (const mark of found) mark.parentNode?.removeChild(mark)
  return place.innerHTML.trim()
}
