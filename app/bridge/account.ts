import type {
  AccountStatus,
  CodeSent,
  Credentials,
  Mail,
  MailCode,
  MailConfirmed,
  NewAccount,
  NewPassword,
  ResetAllowed,
  SignedIn,
  WebviewTicket,
  WebviewTicketRequest,
} from '../../shared/account.ts'
import type { Answer } from '../../shared/answers.ts'
import { oneRecord, positional } from './request.ts'

/** The session itself stays in the backend; the page only hears who is signed in. */
export const accountRequests = {
  accountLogin: oneRecord<Credentials, SignedIn>(),
  accountMe: positional<[], AccountStatus>(),
  accountLogout: positional<[], Answer>(),
  /** Sends a code that makes an account, or signs in where there is one. */
  accountFastLoginInit: oneRecord<Mail, CodeSent>(),
  accountFastLoginVerify: oneRecord<MailCode, MailConfirmed>(),
  accountEmailLoginInit: oneRecord<Mail, CodeSent>(),
  accountEmailLoginVerify: oneRecord<MailCode, SignedIn>(),
  accountRegisterComplete: oneRecord<NewAccount, SignedIn>(),
  accountPasswordResetInit: oneRecord<Mail, CodeSent>(),
  accountPasswordResetVerify: oneRecord<MailCode, ResetAllowed>(),
  accountPasswordResetComplete: oneRecord<NewPassword, Answer>(),
  accountWebviewTicket: oneRecord<WebviewTicketRequest, WebviewTicket>(),
}
