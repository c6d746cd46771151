/** Ctrl and A would paint the whole window blue. In a field it still selects the text there, and the mouse what it draws over. */
export function keepSelectionInFields(): void {
  document.addEventListener('selectstart', event => {
    if (event.target === document.body || event.target === document.documentElement) event.preventDefault()
  })
}
