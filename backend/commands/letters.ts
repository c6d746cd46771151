/*
 * Turns command arguments into requests to the letter service and lets an answer through only when
 * it fits a valibot schema. Most commands follow one path: `textsOf` picks the named arguments,
 * `post` sends them, and the schema given to `post` decides which members the caller may rely on.
 * Applying also remembers the order and streamer in the VTube Studio folder, from where
 * `getUserInfo` reads them without asking the service.
 */
import * as v from 'valibot'
import type {
  AuthRecord,
  LetterApplied,
  LetterImages,
  LetterState,
  StreamerCheck,
  UserInfoRead,
} from '../../shared/letters.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { CommandArguments } from '../arguments.ts'
import type { CommandContext } from '../command.ts'
import { readUserInfo, rememberOrder } from '../letters/user-info.ts'
import { ask } from '../services/ask.ts'
import { logFailure, serviceCommand } from '../services/command.ts'
import { confirmed, optional, orderNumber, text, textOrNumber } from '../services/shapes.ts'
import { list } from '../shop/records.ts'

const maybeText = optional(v.string())
const flag = optional(v.boolean())
const statusCode = optional(v.nullable(textOrNumber))

/** Both commands send the same request. The service decides by the letter's status how to treat it. */
export const applyDouyinAuth = serviceCommand<LetterApplied>(context => apply(context, context.args.text('wherebuy')))
/**
 * The empty text makes `apply` leave the place of purchase out of both the request and the
 * remembered order, instead of sending an empty one.
 */
export const updateAuthInfo = serviceCommand<LetterApplied>(context => apply(context, ''))

const applied = v.object({
  ...confirmed,
  message: maybeText,
  live_companion: optional(v.looseObject({ state: maybeText })),
  uid_change_rejected: flag,
  uid_change_message: maybeText,
})

async function apply(context: CommandContext, where_buy: string): Promise<LetterApplied> {
  const { args } = context
  const streamer = textsOf(args, ['streamer_name', 'streamer_id', 'party_name', 'mail'])
  const { order_id = '', character = '', platform } = textsOf(args, ['order_id', 'character', 'platform'])
  // The place of purchase is called `wherebuy` in the request but `where_buy` in the remembered
  // order below. Given '淘宝', the service gets `wherebuy: '淘宝'` and the file gets `where_buy:
  // '淘宝'`.
  const content = { order_id, character, platform, ...(where_buy ? { wherebuy: where_buy } : {}), ...streamer }
  const answer = await post('apply', content, applied)
  const order = { order_id, ...(where_buy ? { where_buy } : {}) }
  // Comes after the request, so an application that ends in an error leaves the remembered data as
  // it was.
  await logFailure(context, rememberOrder(args.vtsFolder, { character, order, streamer }))
  return answer
}

/** Checks a streamer ID. An ID is never refused because the check has failed. */
export const verifyDouyinStreamerId = serviceCommand<StreamerCheck>(
  ({ args }) => {
    const names = ['streamer_id', 'license_id', 'order_id', 'character', 'platform']
    // Names the caller did not give are left out, not sent as empty texts. With only an ID and a
    // platform, the request has just those two members.
    const given = textsOf(
      args,
      names.filter(name => args.has(name)),
    )
    return post('check-streamer', given, streamerCheck)
  },
  { valid: false, blocking: false, code: 'PROVIDER_ERROR' },
)

/**
 * The fallbacks keep an answer usable when a verdict has the wrong type: `{ blocking: 'true',
 * valid: 1 }` becomes false for both. Only a real `true` can block a streamer.
 */
const streamerCheck = v.object({
  valid: v.fallback(v.boolean(), false),
  blocking: v.fallback(v.boolean(), false),
  applicable: flag,
  code: maybeText,
  message: maybeText,
  nickname: maybeText,
})

/**
 * All three state members are optional on their own, but at least one must be there. `{ is_auth: 0
 * }` passes, since 0 is not undefined, while an answer with nothing but a message says nothing
 * about the letter and is rejected.
 */
export const checkAuthStatus = serviceCommand<LetterState>(({ args }) => {
  const state = v.pipe(
    v.object({ can_download: flag, is_auth: statusCode, is_allowed: statusCode, message: maybeText }),
    v.check(({ can_download, is_auth, is_allowed }) =>
      [can_download, is_auth, is_allowed].some(known => known !== undefined),
    ),
  )
  return post('state', textsOf(args, ['order_id', 'character']), state)
})

export const downloadAuthImages = serviceCommand<LetterImages>(({ args }) => {
  // The prefix ensures that callers get image data URLs, not links or bare base64.
  const image = v.object({ filename: text, data: v.pipe(v.string(), v.startsWith('data:image')) })
  return post('images', textsOf(args, ['order_id', 'character']), v.object({ images: list(image) }))
})

/**
 * A record must have an order number; the other listed members may be missing. The loose object
 * keeps members that are not listed here.
 */
const record: v.GenericSchema<unknown, AuthRecord> = v.looseObject({
  characterenum: maybeText,
  order_id: orderNumber,
  platform: maybeText,
  streamer_name: maybeText,
  streamer_id: maybeText,
  party_name: maybeText,
  mail: maybeText,
  wherebuy: maybeText,
  where_buy: maybeText,
  is_auth: statusCode,
  is_allowed: statusCode,
  live_companion_state: maybeText,
  live_companion_receipt: optional(v.looseObject({ distributed_at: maybeText, holder_count: optional(textOrNumber) })),
})

export const getAuthRecords = serviceCommand(({ args }) =>
  post('records', textsOf(args, ['order_id']), v.object({ records: list(record) })),
)

export const getUserInfo = serviceCommand<UserInfoRead>(async ({ args }) => ({
  success: true,
  ...(await readUserInfo(args.vtsFolder)),
}))

function textsOf(args: CommandArguments, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.map(name => [name, args.text(name)]))
}

/** Sends a request to the letter service. It needs no session, since the order number gives access to a letter. */
function post<Members extends object>(
  request: string,
  content: UnknownRecord,
  answer: v.GenericSchema<unknown, Members>,
) {
  return ask({ service: 'letters', request, content, answer, session: null })
}
