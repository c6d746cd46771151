import type { DialogField } from '../../../utils/dialog-fields.ts'
import type { DialogContext } from '../../../utils/form-dialog.ts'
import { isDouyinPlatform } from '../platforms.ts'
import type { DouyinApplyVerifier } from './streamer-id-verifier.ts'

/** Platform selected in an open form. Only for Douyin, the streamer ID is required and its help is shown. */
export class DouyinApplyPlatformState {
  platform: string
  #verifier: DouyinApplyVerifier | undefined
  #field: DialogField | undefined
  #help: HTMLElement | undefined
  #form: Pick<DialogContext, 'redraw'> | undefined

  constructor(platform: string) {
    this.platform = platform.trim()
  }

  get isDouyin(): boolean {
    return isDouyinPlatform(this.platform)
  }

  attachVerifier(verifier: DouyinApplyVerifier): void {
    this.#verifier = verifier
  }

  attachField(field: DialogField): void {
    this.#field = field
    this.sync()
  }

  attachHelp(help: HTMLElement): void {
    this.#help = help
    this.sync()
  }

  attachForm(form: Pick<DialogContext, 'redraw'>): void {
    this.#form = form
    this.sync()
  }

  /** Selects another platform. False when it is empty or already selected. */
  setPlatform(value: string): boolean {
    const platform = value.trim()
    if (!platform || platform === this.platform) return false
    this.platform = platform
    this.#verifier?.resetForPlatformChange()
    this.sync()
    return true
  }

  sync(): void {
    if (this.#field) this.#field.required = this.isDouyin
    if (this.#help) this.#help.hidden = !this.isDouyin
    this.#form?.redraw()
  }
}
