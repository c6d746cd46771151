import { isRecord, textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { Result } from '../../../../shared/results.ts'

/** Objects of other pages, looked up at the moment of use. What needs a missing one is left out. */
interface Neighbours {
  readonly accountPage: { readonly profile?: unknown; open?(): Promise<unknown> }
  readonly modelStyleRuntime: {
    reapply?(replay: { readonly reason: string; readonly modelID: string }): Promise<Result>
  }
}

export const neighbours = globalThis as unknown as Partial<Neighbours>

/** Null while nobody is signed in, empty for an account without a name. */
export function accountName(): string | null {
  const profile = neighbours.accountPage?.profile
  if (!profile) return null
  const user: UnknownRecord = isRecord(profile) && isRecord(profile.user) ? profile.user : {}
  return textOf(user.username) || textOf(user.mail)
}
