/*
 * Shows one form dialog at a time and hands its values to the caller. `show` opens a modal,
 * records it as the current one and waits for its answer; `close` clears that record before it
 * closes the modal, so a waiting `show` can tell that its dialog was already dealt with.
 */
import type { Modal } from '../components/modal.ts'
import { apiService } from '../services/api-service.ts'
import type { DialogValues } from './dialog-fields.ts'
import { createFormDialog, type DialogContext, type DialogOptions } from './form-dialog.ts'

export class DialogManager {
  activeDialog: HTMLElement | null = null
  isShowing = false
  #modal: Modal<DialogValues> | undefined

  /** Returns the entered values, or null when the user cancels or another dialog is open. */
  async show(options: DialogOptions = {}): Promise<DialogValues | null> {
    if (this.isShowing && this.activeDialog?.isConnected) {
      console.warn('对话框已在显示中，忽略重复请求')
      return null
    }
    // Also reached when `createFormDialog` threw during an earlier call: the flag is then set
    // although no dialog exists.
    if (this.isShowing) {
      console.warn('[DialogManager] 检测到卡死的弹窗标志位（弹窗已不在页面上），已自愈')
      this.close(this.activeDialog)
    }
    this.isShowing = true
    const { modal, context } = createFormDialog(options)
    const answer = modal.open()
    this.#modal = modal
    this.activeDialog = modal.element
    callAfterRender(options, context)
    // The user may have closed the dialog within these 60 ms.
    setTimeout(() => modal.isOpen && focusWindow(modal), 60)

    const values = await answer
    // A late answer must not reset the state of a newer dialog.
    if (this.#modal === modal) this.close(modal.element)
    return values ?? null
  }

  /** Closes the dialog. `show` then returns null. */
  close(overlay: HTMLElement | null): void {
    const modal = this.#modal
    this.#modal = undefined
    this.activeDialog = null
    this.isShowing = false
    if (modal?.element === overlay) modal?.close()
  }
}

function callAfterRender(options: DialogOptions, context: DialogContext): void {
  try {
    options.afterRender?.(context)
  } catch (error) {
    console.error('[DialogManager] afterRender failed:', error)
  }
}

/** Brings the window to the front, so that typing reaches the dialog. */
async function focusWindow(modal: Modal<DialogValues>): Promise<void> {
  await apiService.focusInputWindow()
  modal.resume()
}

export const dialogManager = new DialogManager()
