/** Elements that may show only an icon. */
const iconElements = 'button, [role="button"], [role="img"], .cp-card-sign'

/**
 * Shows the title of an icon button or icon as soon as the pointer or the keyboard focus reaches it. The browser's own
 * tooltip appears a second later, and never for the keyboard.
 */
export function showTooltips(): void {
  const tip = new Tooltip()
  const options = { capture: true, passive: true }
  document.addEventListener('pointerover', ({ target }) => tip.follow(titledAt(target), 'pointer'), options)
  document.addEventListener('focusin', ({ target }) => tip.follow(focusedAt(target), 'keyboard'), options)
  for (const type of ['pointerdown', 'keydown', 'scroll'] as const) {
    document.addEventListener(type, () => tip.follow(null, 'pointer'), options)
  }
  document.documentElement.addEventListener('pointerleave', () => tip.follow(null, 'pointer'))
}

class Tooltip {
  #element: HTMLElement | undefined
  #icon: HTMLElement | null = null
  /** The icon's title, which is removed while the tip shows it: the browser would show it a second time. */
  #title = ''

  /** Shows the title of the element if that is an icon. Otherwise only hides the tip. */
  follow(element: HTMLElement | null, by: 'pointer' | 'keyboard'): void {
    // The pointer also moves between the parts of a button, whose title is removed already
    if (element === this.#icon) return
    const icon = element && isIcon(element) ? element : null
    if (this.#icon && this.#title && !this.#icon.title) this.#icon.title = this.#title
    this.#element?.hidePopover()
    this.#icon = icon
    this.#title = ''
    if (!icon) return
    this.#show(icon)
    if (by === 'keyboard') return
    this.#title = icon.title
    icon.title = ''
  }

  #show(icon: HTMLElement): void {
    this.#element ??= createTooltip()
    this.#element.textContent = icon.title
    this.#element.showPopover()
    const { width, height } = this.#element.getBoundingClientRect()
    const iconBox = icon.getBoundingClientRect()
    const left = iconBox.left + (iconBox.width - width) / 2
    const above = iconBox.top - height - gap
    Object.assign(this.#element.style, {
      left: `${Math.max(gap, Math.min(left, innerWidth - width - gap))}px`,
      top: `${above < gap ? iconBox.bottom + gap : above}px`,
    })
  }
}

/** Pixels between the tip and its icon, and at least to the edge of the window. */
const gap = 6

function createTooltip(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'tip'
  element.popover = 'manual'
  element.ariaHidden = 'true'
  document.body.append(element)
  return element
}

function focusedAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element).matches(':focus-visible') ? titledAt(target) : null
}

function titledAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element).closest?.<HTMLElement>('[title]') ?? null
}

/** False for an element with visible text or without a title. */
function isIcon(element: HTMLElement): boolean {
  if (!element.title || !element.matches(iconElements)) return false
  return getComputedStyle(element).fontSize === '0px' || !hasText(element)
}

/** Ignores the emoji inside icons, which is only visible without style sheets. */
function hasText(element: HTMLElement): boolean {
  const icons = [...element.querySelectorAll('.icon')].map(({ textContent }) => textContent)
  return icons.reduce((text, icon) => text.replace(icon, ''), element.textContent).trim() !== ''
}
