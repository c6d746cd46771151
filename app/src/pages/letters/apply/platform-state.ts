import type { DialogField } from '../../../utils/dialog-fields.ts'
import { isDouyinPlatform } from '../platforms.ts'
import type { DouyinApplyVerifier } from './streamer-id-verifier.ts'

/** The platform of an open form, and what goes by it: only Douyin wants the streamer's ID. */
export class DouyinApplyPlatformState {
  platform: string
  #verifier: DouyinApplyVerifier | undefined
  #field: DialogField | undefined
  #help: HTMLElement | undefined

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

  /** False when nothing has changed. */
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
  }
}
