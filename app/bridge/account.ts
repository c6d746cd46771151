import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

type Answer = Result & UnknownRecord

export const accountRequests = {
  accountLogin: oneRecord<UnknownRecord, Answer>(),
  accountMe: positional<[], Answer>(),
  accountLogout: positional<[], Answer>(),
  accountFastLoginInit: oneRecord<UnknownRecord, Answer>(),
  accountFastLoginVerify: oneRecord<UnknownRecord, Answer>(),
  accountEmailLoginInit: oneRecord<UnknownRecord, Answer>(),
  accountEmailLoginVerify: oneRecord<UnknownRecord, Answer>(),
  accountRegisterComplete: oneRecord<UnknownRecord, Answer>(),
  accountPasswordResetInit: oneRecord<UnknownRecord, Answer>(),
  accountPasswordResetVerify: oneRecord<UnknownRecord, Answer>(),
  accountPasswordResetComplete: oneRecord<UnknownRecord, Answer>(),
  accountWebviewTicket: oneRecord<UnknownRecord, Answer>(),
}
