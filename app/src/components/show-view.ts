import { render, type TemplateResult } from 'lit-html'

/**
 * Renders a view into its container now and whenever the language changes, until its owner ends. Call the returned
 * function when the view has something new to show.
 */
export function showView(
  container: HTMLElement,
  view: () => TemplateResult,
  owner: AbortSignal | 'window',
): () => void {
  const draw = () => void render(view(), container)
  draw()
  window.addEventListener('languageChanged', draw, owner === 'window' ? {} : { signal: owner })
  return draw
}
