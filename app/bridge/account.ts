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
import type { Answer } from '../../shared/results.ts'
import { bareCommand, commandWith } from './service-request.ts'

/** The session itself stays in the backend; the page only hears who is signed in. */
export const accountRequests = {
  accountLogin: commandWith<Credentials, SignedIn>('account-login'),
  accountMe: bareCommand<AccountStatus>('account-me'),
  accountLogout: bareCommand<Answer>('account-logout'),
  /** Sends a code that makes an account, or signs in where there is one. */
  accountFastLoginInit: commandWith<Mail, CodeSent>('account-fast-login-init'),
  accountFastLoginVerify: commandWith<MailCode, MailConfirmed>('account-fast-login-verify'),
  accountEmailLoginInit: commandWith<Mail, CodeSent>('account-email-login-init'),
  accountEmailLoginVerify: commandWith<MailCode, SignedIn>('account-email-login-verify'),
  accountRegisterComplete: commandWith<NewAccount, SignedIn>('account-register-complete'),
  accountPasswordResetInit: commandWith<Mail, CodeSent>('account-password-reset-init'),
  accountPasswordResetVerify: commandWith<MailCode, ResetAllowed>('account-password-reset-verify'),
  accountPasswordResetComplete: commandWith<NewPassword, Answer>('account-password-reset-complete'),
  accountWebviewTicket: commandWith<WebviewTicketRequest, WebviewTicket>('account-webview-ticket'),
}
