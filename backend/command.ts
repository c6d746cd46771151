import type { AnyAnswer } from '../shared/results.ts'
import type { CommandArguments } from './arguments.ts'

/** One progress line; `message` is Chinese, the page translates the texts that it knows. */
export interface Progress {
  readonly message?: string
  /** 0 to 100. */
  readonly percent?: number
  readonly scope?: Scope
  /** In bytes; the speed in bytes per second. */
  readonly downloaded?: number
  readonly total?: number
  readonly speed?: number
  /** What a download brings: a product or a package. */
  readonly packageId?: string
  readonly title?: string
}

type RuntimeScope = '' | 'model' | 'models' | 'vfs' | 'encrypted_model' | 'encrypted_runtime'
type DownloadScope = 'shop_model' | 'free_model' | 'official_live_preset_package' | 'share_bundle'
export type Scope = RuntimeScope | DownloadScope

export interface CommandContext {
  readonly args: CommandArguments
  progress(progress: Progress): void
  /** Free text that the page shows live. Never a secret. */
  log(text: string): void
}

/**
 * Gives its result, or null when it prints nothing (resident and detached commands). Throws only for faults of its own.
 * No member is called `data`, except in the model catalogue.
 */
export type Command = (context: CommandContext) => Promise<AnyAnswer | null>
