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
import { bareCommand, commandWith } from './command-request.ts'

/** The session token stays in the backend. The page only gets to know who is signed in. */
export const accountRequests = {
  accountLogin: commandWith<Credentials, SignedIn>('account-login'),
  accountMe: bareCommand<AccountStatus>('account-me'),
  accountLogout: bareCommand<Answer>('account-logout'),
  /** Sends a code by mail. The code creates an account, or signs in if there already is an account. */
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
