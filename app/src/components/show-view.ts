import { render, type TemplateResult } from 'lit-html'

/**
 * Draws a view into its place, now and whenever the language changes, until its owner ends. Call the answer when what
 * it shows has changed.
 */
export function showView(place: HTMLElement, view: () => TemplateResult, owner: AbortSignal | 'window'): () => void {
  const draw = () => void render(view(), place)
  draw()
  window.addEventListener('languageChanged', draw, owner === 'window' ? {} : { signal: owner })
  return draw
}
