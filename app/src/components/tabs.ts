/*
 * Draws a tab list whose selection belongs to the caller: `current` comes in, and `onSelect`
 * reports the wish for another tab. A key press takes the same path as the mouse, since the
 * handler clicks the button that it has chosen.
 */
import { html, type TemplateResult } from 'lit-html'

export interface Tabs {
  /** Accessible name of the tab list. */
  readonly label: string
  readonly tabs: readonly { readonly id: string; readonly label: string }[]
  readonly current: string
  readonly onSelect: (id: string) => void
}

/** A tab list. The Tab key reaches only the selected tab, and the arrow keys change the selection. */
export function tabs({ label, tabs, current, onSelect }: Tabs): TemplateResult {
  return html`
    <div class="tabs" role="tablist" aria-label=${label} @keydown=${chooseByKey}>
      ${tabs.map(
        tab => html`
          <button
            type="button"
            role="tab"
            aria-selected=${tab.id === current}
            tabindex=${tab.id === current ? 0 : -1}
            @click=${() => onSelect(tab.id)}
          >${tab.label}</button>
        `,
      )}
    </div>
  `
}

function chooseByKey(event: KeyboardEvent): void {
  const buttons = [...(event.currentTarget as HTMLElement).querySelectorAll('button')]
  // A key event starts at the focused button, so the step counts from there and not from
  // `current`.
  const next = nextTab(event.key, buttons.indexOf(event.target as HTMLButtonElement), buttons.length)
  if (next === null) return
  // Only for the keys handled here; others, such as Tab, keep their normal effect.
  event.preventDefault()
  buttons[next]?.focus()
  buttons[next]?.click()
}

function nextTab(key: string, current: number, count: number): number | null {
  // Both arrows wrap around. With 3 tabs, right from 2 gives 3 % 3 = 0, and left from 0 gives (0 +
  // 3 - 1) % 3 = 2. Without the added count, the latter would be -1.
  if (key === 'ArrowRight') return (current + 1) % count
  if (key === 'ArrowLeft') return (current + count - 1) % count
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  return null
}
