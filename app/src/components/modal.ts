import { render, type TemplateResult } from 'lit-html'
import { closeLayer, type ModalLayer, openLayer } from './modal-layers.ts'

export interface ModalOptions<Answer> {
  /** Renders the box with its buttons. Called again by `redraw` and when the language changes. */
  readonly content: (modal: Modal<Answer>) => TemplateResult
  /** Class of the element that covers the page. Style sheets and keyboard shortcuts depend on it. */
  readonly layer?: 'dialog-overlay' | 'modal' | 'cp-dialog-overlay' | 'loading-overlay'
  /** More classes for the same element. */
  readonly className?: string
  readonly id?: string
  /** How the user can close the modal without an answer: with Escape, with a click outside the box, both or neither. */
  readonly closedBy?: 'any' | 'escape' | 'click' | 'none'
}

const FADE_MS = 300

/** Opens a dialog. Returns what `close` was called with, or undefined when the user cancels. */
export function showModal<Answer>(options: ModalOptions<Answer>): Promise<Answer | undefined> {
  return Modal.show(options)
}

/** A box over the page that receives all keys and clicks until it is closed. It can be opened again. */
export class Modal<Answer> implements ModalLayer {
  readonly element = document.createElement('dialog')
  readonly isLoading: boolean
  readonly #options: ModalOptions<Answer>
  readonly #fades: boolean
  #open: { readonly answer: PromiseWithResolvers<Answer | undefined>; readonly lifetime: AbortController } | undefined
  #removalTimer: ReturnType<typeof setTimeout> | undefined
  #lastFocused: HTMLElement | undefined

  constructor(options: ModalOptions<Answer>) {
    const { layer = 'dialog-overlay', className = '', id = '' } = options
    this.#options = options
    this.#fades = layer === 'dialog-overlay' || layer === 'modal'
    this.isLoading = layer === 'loading-overlay'
    this.element.className = `${layer} ${className}`.trim()
    if (id) this.element.id = id
    // `modal-layers.ts` handles Escape
    this.element.closedBy = 'none'
    this.element.addEventListener('focusin', ({ target }) => {
      this.#lastFocused = target as HTMLElement
    })
    this.#stopKeyEvents()
    this.#closeByClickBeside()
    this.redraw()
  }

  /** Opens a modal that is used only once. `open` would render it a second time. */
  static show<Answer>(options: ModalOptions<Answer>): Promise<Answer | undefined> {
    return new Modal(options).#show()
  }

  get isOpen(): boolean {
    return this.#open !== undefined
  }

  redraw(): void {
    render(this.#options.content(this), this.element)
    this.element.ariaLabel = this.element.querySelector('.dialog-title, .cp-dialog-title')?.textContent ?? null
    this.#regainFocus()
  }

  /**
   * Returns the answer, or undefined when the user cancels. If the modal is open already, it is only rendered again.
   */
  open(): Promise<Answer | undefined> {
    this.redraw()
    return this.#show()
  }

  #show(): Promise<Answer | undefined> {
    if (this.#open) return this.#open.answer.promise
    const answer = Promise.withResolvers<Answer | undefined>()
    const lifetime = new AbortController()
    this.#open = { answer, lifetime }
    clearTimeout(this.#removalTimer)
    window.addEventListener('languageChanged', () => this.redraw(), { signal: lifetime.signal })
    this.element.inert = false
    openLayer(this)
    selectText()
    const { activeElement } = document
    this.#whileOpen(10, () => this.#fades && this.element.classList.add('active'))
    // The user may have started to type in another field already
    this.#whileOpen(60, () => document.activeElement === activeElement && focusFirstControl(this.element))
    return answer.promise
  }

  close(answer?: Answer): void {
    const open = this.#open
    if (!open) return
    this.#open = undefined
    open.lifetime.abort()
    closeLayer(this)
    this.element.inert = true
    this.element.classList.remove('active')
    if (this.#fades) this.#removalTimer = setTimeout(() => this.element.remove(), FADE_MS)
    else this.element.remove()
    open.answer.resolve(answer)
  }

  get closesByEscape(): boolean {
    return ['any', 'escape'].includes(this.#options.closedBy ?? 'any')
  }

  escape(): void {
    this.close()
  }

  /**
   * Focuses the first control unless the focus is inside already. The browser restores the focus only if the box had
   * it, which is not so for a box that opened below a loading overlay.
   */
  resume(): void {
    if (!this.element.contains(document.activeElement)) focusFirstControl(this.element)
  }

  /** Restores the focus after rendering: the browser drops it when the focused control is removed or disabled. */
  #regainFocus(): void {
    if (!this.#open || document.activeElement !== document.body) return
    if (this.#lastFocused?.isConnected) this.#lastFocused.focus({ preventScroll: true })
    else focusFirstControl(this.element)
  }

  #whileOpen(milliseconds: number, step: () => unknown): void {
    const open = this.#open
    setTimeout(() => this.#open === open && step(), milliseconds)
  }

  /** Stops key events at the dialog. They would trigger shortcuts of the page below, where a show may be running. */
  #stopKeyEvents(): void {
    this.element.tabIndex = -1
    for (const type of ['keydown', 'keyup', 'keypress']) {
      this.element.addEventListener(type, event => event.stopPropagation())
    }
  }

  /**
   * Closes the modal on a click outside the box. The press must start there too, since text selection can begin inside
   * and end outside.
   */
  #closeByClickBeside(): void {
    if (!['any', 'click'].includes(this.#options.closedBy ?? 'any')) return
    let pressedBeside = false
    this.element.addEventListener('pointerdown', event => {
      pressedBeside = event.target === this.element
    })
    this.element.addEventListener('click', event => {
      if (event.target === this.element && pressedBeside) this.close()
    })
  }
}

/** Focuses the first field, or the box itself, so that keys reach the dialog without pressing a button. */
function focusFirstControl(element: HTMLElement): void {
  const control = element.querySelector<HTMLElement>(
    'input:enabled:not([type="checkbox"], [readonly]), textarea:enabled:not([readonly]), select:enabled',
  )
  const target = control ?? element.querySelector<HTMLElement>('[tabindex="-1"]') ?? element
  // Selecting the text again would disturb typing
  if (target === document.activeElement) return
  target.focus({ preventScroll: true })
  selectText()
}

/** Selects the text of the focused field, as the Tab key does. */
function selectText(): void {
  if (document.activeElement instanceof HTMLInputElement) document.activeElement.select()
}
