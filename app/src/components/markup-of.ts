import { render, type TemplateResult } from 'lit-html'

/** Returns a template as an HTML string. Event listeners are lost. */
export function markupOf(template: TemplateResult): string {
  const container = document.createElement('div')
  render(template, container)
  // lit-html leaves comment nodes in the markup
  const comments = document.createTreeWalker(container, NodeFilter.SHOW_COMMENT)
  const commentNodes: Node[] = []
  while (comments.nextNode()) commentNodes.push(comments.currentNode)
  for (const comment of commentNodes) comment.parentNode?.removeChild(comment)
  return container.innerHTML.trim()
}
