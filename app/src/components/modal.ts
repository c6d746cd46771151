import { render, type TemplateResult } from 'lit-html'
import { closeLayer, type ModalLayer, openLayer } from './modal-layers.ts'

export interface ModalOptions<Answer> {
  /** The box, with its buttons. Drawn again by `redraw` and whenever the language changes. */
  readonly content: (modal: Modal<Answer>) => TemplateResult
  /** Class of the layer that covers the page. Style sheets and keyboard shortcuts go by it. */
  readonly layer?: 'dialog-overlay' | 'modal' | 'cp-dialog-overlay' | 'loading-overlay'
  /** More classes of that layer, or its id, where others look for them. */
  readonly className?: string
  readonly id?: string
  /** What closes it without an answer, besides its own buttons: Escape and a click beside the box, one of them, or neither. */
  readonly closedBy?: 'any' | 'escape' | 'click' | 'none'
}

const FADE_MS = 300

/** Opens a dialog and gives the answer that `close` was called with, or undefined when the user backed out. */
export function showModal<Answer>(options: ModalOptions<Answer>): Promise<Answer | undefined> {
  return Modal.show(options)
}

/** A box over the page that takes all keys and clicks until it is closed. It can be opened again. */
export class Modal<Answer> implements ModalLayer {
  readonly element = document.createElement('dialog')
  readonly isLoading: boolean
  readonly #options: ModalOptions<Answer>
  readonly #fades: boolean
  #open: { readonly answer: PromiseWithResolvers<Answer | undefined>; readonly life: AbortController } | undefined
  #removal: ReturnType<typeof setTimeout> | undefined
  #lastFocused: HTMLElement | undefined

  constructor(options: ModalOptions<Answer>) {
    const { layer = 'dialog-overlay', className = '', id = '' } = options
    this.#options = options
    this.#fades = layer === 'dialog-overlay' || layer === 'modal'
    this.isLoading = layer === 'loading-overlay'
    this.element.className = `${layer} ${className}`.trim()
    if (id) this.element.id = id
    // The layers see to it
    this.element.closedBy = 'none'
    this.element.addEventListener('focusin', ({ target }) => {
      this.#lastFocused = target as HTMLElement
    })
    this.#keepKeys()
    this.#closeByClickBeside()
    this.redraw()
  }

  /** For one that opens once. */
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

  /** Gives the answer, or undefined when the user backs out. A box that is open already is only drawn again. */
  open(): Promise<Answer | undefined> {
    this.redraw()
    return this.#show()
  }

  #show(): Promise<Answer | undefined> {
    if (this.#open) return this.#open.answer.promise
    const answer = Promise.withResolvers<Answer | undefined>()
    const life = new AbortController()
    this.#open = { answer, life }
    clearTimeout(this.#removal)
    window.addEventListener('languageChanged', () => this.redraw(), { signal: life.signal })
    this.element.inert = false
    openLayer(this)
    selectText()
    const { activeElement } = document
    this.#later(10, () => this.#fades && this.element.classList.add('active'))
    // whoever is quicker may be typing already
    this.#later(60, () => document.activeElement === activeElement && focusFirstControl(this.element))
    return answer.promise
  }

  close(answer?: Answer): void {
    const open = this.#open
    if (!open) return
    this.#open = undefined
    open.life.abort()
    closeLayer(this)
    this.element.inert = true
    this.element.classList.remove('active')
    if (this.#fades) this.#removal = setTimeout(() => this.element.remove(), FADE_MS)
    else this.element.remove()
    open.answer.resolve(answer)
  }

  escape(): void {
    if (['any', 'escape'].includes(this.#options.closedBy ?? 'any')) this.close()
  }

  /**
   * Gets the focus back, unless something in it has it already: the browser returns it to where it was, but a box that
   * opened below a loading overlay never had it.
   */
  resume(): void {
    if (!this.element.contains(document.activeElement)) focusFirstControl(this.element)
  }

  /** The browser takes it from a control that is drawn no more, and from a button that rests while its work runs. */
  #regainFocus(): void {
    if (!this.#open || document.activeElement !== document.body) return
    if (this.#lastFocused?.isConnected) this.#lastFocused.focus({ preventScroll: true })
    else focusFirstControl(this.element)
  }

  #later(milliseconds: number, step: () => unknown): void {
    const open = this.#open
    setTimeout(() => this.#open === open && step(), milliseconds)
  }

  /** What is pressed in a dialog must not trigger anything on the page below, where the show goes on. */
  #keepKeys(): void {
    this.element.tabIndex = -1
    for (const type of ['keydown', 'keyup', 'keypress']) {
      this.element.addEventListener(type, event => event.stopPropagation())
    }
  }

  /** Selecting text may begin in the box and end beside it. */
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

/** The first control that takes input, else the box, so that the keys are at hand and press nothing by themselves. */
function focusFirstControl(element: HTMLElement): void {
  const control = element.querySelector<HTMLElement>(
    'input:enabled:not([type="checkbox"], [readonly]), textarea:enabled:not([readonly]), select:enabled',
  )
  const target = control ?? element.querySelector<HTMLElement>('[tabindex="-1"]') ?? element
  // Whoever types already goes on
  if (target === document.activeElement) return
  target.focus({ preventScroll: true })
  selectText()
}

/** As after a Tab, typing replaces what stands in the field. */
function selectText(): void {
  if (document.activeElement instanceof HTMLInputElement) document.activeElement.select()
}
