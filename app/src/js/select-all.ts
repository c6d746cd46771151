/**
 * Prevents Ctrl+A from selecting the whole window. Inside a field it still selects the field's text, and the mouse can
 * select any text.
 */
export function limitSelectAll(): void {
  document.addEventListener('selectstart', event => {
    if (event.target === document.body || event.target === document.documentElement) event.preventDefault()
  })
}
