import type { AnyAnswer } from '../shared/results.ts'
import type { CommandArguments } from './arguments.ts'

export interface Progress {
  /** What the user reads, in Chinese. The page translates the texts that it knows. */
  readonly message?: string
  /** Marks the step in which VTube Studio asks its user to let the launcher in. The page shows it in its own way. */
  readonly code?: 'permission_asked'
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
