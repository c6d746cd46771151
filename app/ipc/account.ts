import type { Result } from '../../shared/results.ts'
import { accountRequests } from '../bridge/account.ts'
import { registerHandlers } from '../bridge/host.ts'
import { type BackendArguments, withOptsJson } from '../lib/python-bridge.ts'
import { askBackend } from '../lib/service-answer.ts'

/** A command that ends without an answer fails the page's call, too. */
export function register(): void {
  registerHandlers(accountRequests, {
    accountLogin: credentials => ask('account-login', withOptsJson(credentials)),
    accountMe: () => ask('account-me', {}),
    accountLogout: () => ask('account-logout', {}),
    accountFastLoginInit: mail => ask('account-fast-login-init', withOptsJson(mail)),
    accountFastLoginVerify: code => ask('account-fast-login-verify', withOptsJson(code)),
    accountEmailLoginInit: mail => ask('account-email-login-init', withOptsJson(mail)),
    accountEmailLoginVerify: code => ask('account-email-login-verify', withOptsJson(code)),
    accountRegisterComplete: account => ask('account-register-complete', withOptsJson(account)),
    accountPasswordResetInit: mail => ask('account-password-reset-init', withOptsJson(mail)),
    accountPasswordResetVerify: code => ask('account-password-reset-verify', withOptsJson(code)),
    accountPasswordResetComplete: password => ask('account-password-reset-complete', withOptsJson(password)),
    accountWebviewTicket: target => ask('account-webview-ticket', withOptsJson(target)),
  })
}

function ask<Reply extends Result>(command: string, args: BackendArguments): Promise<Reply> {
  return askBackend(command, args, { reasonIn: ['error', 'message'] })
}
