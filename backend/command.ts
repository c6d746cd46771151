import type { AnyAnswer } from '../shared/results.ts'
import type { CommandArguments } from './arguments.ts'

export type Progress = (Step | { readonly key?: undefined; readonly message?: undefined }) & Amount

/** What the backend does now. */
export interface Step {
  /** Key of the page's text. */
  readonly key: `progress.${string}` | `livePresets.${string}`
  /** The step in Chinese, for callers other than the launcher's page. */
  readonly message: string
}

interface Amount {
  /** How much is done, from 0 to 100. */
  readonly percent?: number
  readonly scope?: Scope
  /** `downloaded` and `total` are in bytes, `speed` in bytes per second. */
  readonly downloaded?: number
  readonly total?: number
  readonly speed?: number
  /** The product or package that is being downloaded. */
  readonly packageId?: string
  readonly title?: string
}

type RuntimeScope = '' | 'model' | 'models' | 'vfs' | 'encrypted_model' | 'encrypted_runtime'
type DownloadScope = 'shop_model' | 'free_model' | 'official_live_preset_package' | 'share_bundle'
export type Scope = RuntimeScope | DownloadScope

export interface CommandContext {
  readonly args: CommandArguments
  progress(progress: Progress): void
  /** Shows free text on the page at once. Never pass a secret. */
  log(text: string): void
}

/**
 * Returns the command's result, or null when it prints none, as resident and detached commands do. Throws only for
 * bugs. A result has no member called `data`, except in the model catalogue.
 */
export type Command = (context: CommandContext) => Promise<AnyAnswer | null>
