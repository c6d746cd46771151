import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { positional } from './request.ts'

type Answer = Result & UnknownRecord

export const updateRequests = {
  /** Tries the addresses in turn; opens the release page when all fail. */
  downloadUpdate: positional<[addresses: string | readonly string[], releasePageUrl: string], Answer>(),
  continueUpdateAfterRuntimeBackup: positional<[], Answer>(),
  switchToV1Launcher: positional<[vtsRoot: string, isCN: boolean], Answer>(),
}
