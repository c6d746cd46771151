import * as v from 'valibot'
import type {
  AccountProfile,
  AccountStatus,
  CodeSent,
  MailConfirmed,
  ResetAllowed,
  SignedIn,
  WebviewTicket,
} from '../../shared/account.ts'
import { textOf, type UnknownRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import { beginSessionChange, endSignIn, forgetSession, readSession } from '../account/session.ts'
import { ask } from '../services/ask.ts'
import { serviceCommand } from '../services/command.ts'
import { ServiceFailure } from '../services/failures.ts'
import { confirmed, optional, text, textOrNumber } from '../services/shapes.ts'

const flag = optional(v.boolean())
const profile: v.GenericSchema<unknown, AccountProfile> = v.looseObject({
  user: optional(
    v.looseObject({
      user_id: optional(textOrNumber),
      id: optional(textOrNumber),
      uid: optional(textOrNumber),
      username: optional(v.string()),
      mail: optional(v.string()),
      is_creator: flag,
      is_admin: flag,
    }),
  ),
  creator: optional(v.looseObject({ is_creator: flag, isCreator: flag, can_publish: flag, canPublish: flag })),
})
const session = v.object({ session: text, profile })
const code = v.object({ verify_token: text })

export const accountLogin = signInCommand('sign-in')
export const accountEmailLoginVerify = signInCommand('confirm-sign-in')
export const accountRegisterComplete = signInCommand('complete-registration')

export const accountEmailLoginInit = codeCommand('send-sign-in-code')
export const accountFastLoginInit = codeCommand('send-registration-code')
export const accountPasswordResetInit = codeCommand('send-reset-code')

/** Verifies an emailed code. Signs the user in, or returns the token to create an account with this address. */
export const accountFastLoginVerify = serviceCommand<MailConfirmed>(async ({ args }) => {
  const answer = await signIn('confirm-address', args.record, v.union([session, v.object({ verified_token: text })]))
  if (!('session' in answer)) return answer
  // Callers only check that there is a token; the real one stays in the backend
  return { success: true, token: 'stored', profile: answer.profile }
})

export const accountPasswordResetVerify = serviceCommand<ResetAllowed>(({ args }) =>
  post('confirm-reset', args.record, v.object({ reset_token: text })),
)
export const accountPasswordResetComplete = serviceCommand<Answer>(({ args }) =>
  post('complete-reset', args.record, v.object(confirmed)),
)

/** Returns the signed-in user's profile. It is missing without a session, or if the service refuses the session. */
export const accountMe = serviceCommand<AccountStatus>(async () => {
  const token = await readSession()
  if (!token) return { success: true }
  try {
    return await postAs(token, 'profile', {}, v.object({ profile }))
  } catch (error) {
    if (!isSignedOut(error)) throw error
    await forgetSession(token)
    return { success: true }
  }
})

/** Deletes the session on this computer, even if the service can't be reached. There the session expires later. */
export const accountLogout = serviceCommand<Answer>(async ({ log }) => {
  await beginSessionChange()
  const token = await readSession()
  if (!token) return { success: true }
  await forgetSession(token)
  await postAs(token, 'sign-out', {}, v.object({})).catch(error => log(`[account-logout] ${error.message}`))
  return { success: true }
})

export const accountWebviewTicket = serviceCommand<WebviewTicket>(async ({ args }) => {
  const token = await readSession()
  if (!token) throw new ServiceFailure('signedOut')
  const address = v.object({ redirect_url: v.pipe(v.string(), v.url(), v.regex(/^https?:/i)) })
  return postAs(token, 'webview-ticket', args.record, address)
})

function signInCommand(request: string) {
  return serviceCommand<SignedIn>(async ({ args }) => {
    const { profile } = await signIn(request, args.record, session)
    return { success: true, profile }
  })
}

/** Makes a command that emails a code. The user then no longer waits for an earlier sign-in. */
function codeCommand(request: string) {
  return serviceCommand<CodeSent>(async ({ args }) => {
    await beginSessionChange()
    return post(request, args.record, code)
  })
}

/** Sends a request that can sign the user in, and stores its session. */
async function signIn<Members extends object>(
  request: string,
  content: UnknownRecord,
  answer: v.GenericSchema<unknown, Members>,
) {
  const change = await beginSessionChange()
  const asking = post(request, content, answer)
  const [asked] = await Promise.allSettled([asking])
  const token = asked.status === 'fulfilled' && 'session' in asked.value ? textOf(asked.value.session) : null
  // An error of an earlier sign-in doesn't matter any more either
  if (!(await endSignIn(change, token))) throw new ServiceFailure('signInReplaced')
  return asking
}

function post<Members extends object>(
  request: string,
  content: UnknownRecord,
  answer: v.GenericSchema<unknown, Members>,
) {
  return postAs(null, request, content, answer)
}

function postAs<Members extends object>(
  session: string | null,
  request: string,
  content: UnknownRecord,
  answer: v.GenericSchema<unknown, Members>,
) {
  return ask({ service: 'account', request, content, answer, session })
}

function isSignedOut(error: unknown): boolean {
  return error instanceof ServiceFailure && error.result.code === 'SIGNED_OUT'
}
