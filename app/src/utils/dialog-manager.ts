import { html, nothing, render, type TemplateResult } from 'lit-html'
import { dialogBox } from '../components/dialog-box.ts'
import { i18n } from '../services/i18n.ts'
import {
  collectFormValues,
  connectControls,
  type DialogControls,
  type DialogField,
  type DialogValues,
  fieldGroup,
} from './dialog-fields.ts'

export interface DialogOptions {
  readonly title?: string
  readonly message?: string
  readonly fields?: readonly DialogField[]
  readonly confirmText?: string
  readonly cancelText?: string
  /** Adds a third button. */
  readonly secondaryText?: string
  /** What the third button puts into `dialogAction`. */
  readonly secondaryValue?: string
  afterRender?(context: DialogContext): void
}

export interface DialogContext {
  readonly overlay: HTMLElement
  readonly dialog: HTMLElement
  /** Holds the message, then one group for each field. */
  readonly content: HTMLElement
  readonly formData: DialogControls
}

interface DialogActions {
  cancel(): void
  confirm(): void
  secondary(): void
}

const FADE_MS = 300

/** Shows one form dialog at a time. */
export class DialogManager {
  activeDialog: HTMLElement | null = null
  isShowing = false
  readonly #endings = new WeakMap<HTMLElement, () => void>()

  /** Gives the entered values, or null when the user backs out or another dialog is open. */
  async show(options: DialogOptions = {}): Promise<DialogValues | null> {
    if (this.isShowing && this.activeDialog?.isConnected) {
      console.warn('对话框已在显示中，忽略重复请求')
      return null
    }
    if (this.isShowing) {
      console.warn('[DialogManager] 检测到卡死的弹窗标志位（弹窗已不在页面上），已自愈')
      this.close(this.activeDialog)
    }
    this.isShowing = true
    return new Promise(resolve => this.#open(options, resolve))
  }

  /** Takes a dialog off the screen. Whoever calls this answers the waiting `show`. */
  close(overlay: HTMLElement | null): void {
    this.activeDialog = null
    this.isShowing = false
    if (!overlay) return
    overlay.inert = true
    overlay.classList.remove('active')
    setTimeout(() => overlay.remove(), FADE_MS)
    this.#endings.get(overlay)?.()
  }

  #open(options: DialogOptions, answer: (values: DialogValues | null) => void): void {
    const fields = options.fields ?? []
    const finish = (values: DialogValues | null) => {
      this.close(overlay)
      answer(values)
    }
    const submit = (action?: string) => {
      const values = collectFormValues(fields, context.formData)
      if (values) finish(action === undefined ? values : { ...values, dialogAction: action })
    }
    const actions: DialogActions = {
      cancel: () => finish(null),
      confirm: () => submit(),
      secondary: () => submit(options.secondaryValue ?? 'secondary'),
    }

    const overlay = document.createElement('div')
    overlay.className = 'dialog-overlay'
    render(dialogTemplate(options, fields, actions), overlay)
    const context = contextOf(overlay, fields)
    document.body.append(overlay)
    try {
      options.afterRender?.(context)
    } catch (error) {
      console.error('[DialogManager] afterRender failed:', error)
    }
    this.#endings.set(overlay, bindWaysOut(context, actions))
    this.activeDialog = overlay
    setTimeout(() => this.activeDialog === overlay && overlay.classList.add('active'), 10)
    setTimeout(() => this.activeDialog === overlay && focusFirstControl(context), 60)
  }
}

function dialogTemplate(
  options: DialogOptions,
  fields: readonly DialogField[],
  actions: DialogActions,
): TemplateResult {
  const { cancelText, secondaryText, confirmText } = options
  return dialogBox({
    title: options.title ?? i18n.t('dialog.title', 'Dialog'),
    content: html`
      ${options.message ? html`<p class="dialog-message">${options.message}</p>` : nothing}
      ${fields.map(fieldGroup)}
    `,
    buttons: html`
      <button class="btn btn-ghost" type="button" @click=${actions.cancel}>
        ${cancelText ?? i18n.t('dialog.cancel', 'Cancel')}
      </button>
      ${secondaryText ? html`<button class="btn" type="button" @click=${actions.secondary}>${secondaryText}</button>` : nothing}
      <button class="btn btn-primary" type="button" @click=${actions.confirm}>
        ${confirmText ?? i18n.t('dialog.ok', 'OK')}
      </button>
    `,
  })
}

function contextOf(overlay: HTMLElement, fields: readonly DialogField[]): DialogContext {
  const dialog = overlay.querySelector<HTMLElement>('.dialog') as HTMLElement
  const content = overlay.querySelector<HTMLElement>('.dialog-content') as HTMLElement
  return { overlay, dialog, content, formData: connectControls(content, fields) }
}

/** Listens for keys and for clicks beside the box. Gives a function that ends this and returns the focus. */
function bindWaysOut({ overlay, dialog }: DialogContext, actions: DialogActions): () => void {
  const focused = document.activeElement
  const listening = new AbortController()
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing || document.querySelector(ABOVE_DIALOGS)) return
    event.preventDefault()
    event.stopPropagation()
    actions.cancel()
  }
  document.addEventListener('keydown', onKey, { capture: true, signal: listening.signal })

  dialog.addEventListener('keydown', event => {
    if (event.key === 'Enter' && !event.isComposing && isTextInput(event.target)) actions.confirm()
  })

  // Selecting text may begin in the box and end beside it
  let pressedInside = false
  overlay.addEventListener('pointerdown', event => {
    pressedInside = event.target !== overlay
  })
  overlay.addEventListener('click', event => {
    if (event.target === overlay && !pressedInside) actions.cancel()
  })

  return () => {
    listening.abort()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}

/** What takes the Escape key before a dialog does. */
const ABOVE_DIALOGS = ':is(.loading-overlay, select:open, .toast:focus)'

function isTextInput(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement && target.type !== 'checkbox'
}

/** Typing goes to the dialog even when the window was behind others. */
async function focusFirstControl({ dialog }: DialogContext): Promise<void> {
  const control = dialog.querySelector<HTMLElement>(
    'input:enabled:not([type="checkbox"], [readonly]), textarea:enabled:not([readonly]), select:enabled',
  )
  const target = control ?? dialog
  target.focus()
  try {
    await globalThis.launcher?.focusInputWindow()
    if (!dialog.contains(document.activeElement)) target.focus()
  } catch {
    // The dialog can still be clicked
  }
}

export const dialogManager = new DialogManager()
Object.assign(globalThis, { DialogManager, dialogManager })
