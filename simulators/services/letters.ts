/*
 * Simulates the service that takes applications for authorisation letters and hands out the
 * images. An application is stored as a letter under review, which `approve`, `refuse` and
 * `restrict` then move on, in place of a human decision. These three act on all letters of an
 * order, while requests for the state or the images pick one by its character. Both of those
 * requests ask `obstacle` whether the letter can be used.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { AuthRecord } from '../../shared/letters.ts'
import { artFolder } from '../vts/sample-models.ts'
import type { MailCodes } from './mail-codes.ts'
import { Refusal, type Service, type ServiceRequest } from './service.ts'
import type { ServiceStorage } from './service-storage.ts'

/** A letter as the service stores it. `is_auth` is 0 while it is under review. */
export type Letter = { -readonly [Member in keyof Omit<AuthRecord, Required>]: AuthRecord[Member] } & {
  order_id: string
  characterenum: string
  platform: string
  /**
   * 1 is approved, 0 under review and -1 refused.
   */
  is_auth: 1 | 0 | -1
  /**
   * 0 blocks the images. It has an effect once the letter is approved, since `obstacle` looks at
   * `is_auth` first.
   */
  is_allowed: 1 | 0
}

/**
 * Fields that `Letter` takes out of `AuthRecord` and declares itself, so that they are mandatory.
 * The name hides TypeScript's built-in `Required` in this file.
 */
type Required = 'order_id' | 'characterenum' | 'platform' | 'is_auth' | 'is_allowed'
type Application = Pick<Letter, 'order_id' | 'characterenum' | 'platform'> & Partial<AuthRecord>

export class Letters implements Service {
  readonly settings = ['QUOREL_LETTER_SERVICE']
  /** Names of streamers by their id on the platform. Ids that begin with 404 don't exist. */
  readonly nicknames: Record<string, string> = { '88421706': '星野小满' }
  readonly #codes: MailCodes
  readonly #state: { letters: Letter[] }

  constructor(storage: ServiceStorage, codes: MailCodes) {
    this.#codes = codes
    this.#state = storage.part('letters', { letters: [] })
  }

  readonly requests: Service['requests'] = {
    apply: request => this.#apply(applicationIn(request)),
    'check-streamer': ({ content }) =>
      this.#check(String(content.streamer_id ?? ''), String(content.platform ?? '抖音')),
    // An order without letters gives an empty list here, not a refusal as in `state` and `images`.
    records: ({ content }) => ({ records: this.letters.filter(({ order_id }) => order_id === content.order_id) }),
    // Reports an obstacle as a message in a normal answer, whereas `images` throws the same
    // refusal.
    state: request => {
      const letter = this.#find(request)
      const refusal = obstacle(letter)
      const { is_auth, is_allowed } = letter
      return { can_download: !refusal, is_auth, is_allowed, message: refusal?.message ?? '可以下载' }
    },
    images: request => {
      const letter = this.#find(request)
      const refusal = obstacle(letter)
      if (refusal) throw refusal
      // Slashes would read as folders in a file name, so `A/B` becomes `A_B`.
      const name = letter.characterenum.replaceAll(/[\\/]/g, '_')
      const pictures = [
        [`授权书_${name}.png`, 'background-room.png'],
        [`版权证明_${name}.png`, 'background-beach.png'],
      ] as const
      return { images: pictures.map(([filename, art]) => ({ filename, data: dataAddress(art) })) }
    },
  }

  get letters(): readonly Letter[] {
    return this.#state.letters
  }

  /** Adds an approved letter, as for an order in the shop. */
  addApproved(application: Application): void {
    // The two states follow the application, so they win over values that it may carry.
    this.#state.letters.push({ ...application, is_auth: 1, is_allowed: 1, ...companionOf(application) })
  }

  approve(orderId: string): void {
    for (const letter of this.#of(orderId)) {
      // Leaves `is_allowed` alone: a letter that was restricted stays so after approval.
      Object.assign(letter, { is_auth: 1 }, companionOf(letter))
      this.#codes.sendNotice(letter.mail ?? '', '授权书已下发')
    }
  }

  refuse(orderId: string): void {
    for (const letter of this.#of(orderId)) letter.is_auth = -1
  }

  /** Blocks the images of an approved letter. */
  restrict(orderId: string): void {
    for (const letter of this.#of(orderId)) letter.is_allowed = 0
  }

  /**
   * Adds a letter, or changes the one with the same order and character. A changed letter stays
   * approved if it was; a refused one goes back under review.
   */
  #apply(application: Application): object {
    const letter = this.#of(application.order_id).find(
      ({ characterenum }) => characterenum === application.characterenum,
    )
    if (!letter) {
      this.#state.letters.push({ ...application, is_auth: 0, is_allowed: 1 })
      return { message: '申请已提交' }
    }
    const isApproved = letter.is_auth === 1
    // Filling in an id where the letter had none doesn't count as a change.
    const changesStreamer = Boolean(letter.streamer_id) && letter.streamer_id !== application.streamer_id
    // The id of an approved letter changes only along with the registered mail. With id 88421706
    // stored, an application with 88421707 and a different mail keeps the old id and mail, yet its
    // other fields are taken over.
    const isRefused = isApproved && changesStreamer && letter.mail !== application.mail
    const { streamer_id, mail } = isRefused ? letter : application
    // The chosen id and mail come after the application, as they have to override what it says.
    Object.assign(letter, application, { streamer_id, mail, is_auth: isApproved ? 1 : 0 })
    if (!isApproved) {
      this.#codes.sendNotice(application.mail ?? '', '授权书申请已重新提交')
      return { message: '修改已提交' }
    }
    // Renews the authorisation from the merged letter, because its platform or id may be different
    // now.
    Object.assign(letter, companionOf(letter))
    return {
      message: '修改已提交',
      ...(letter.live_companion_state ? { live_companion: { state: letter.live_companion_state } } : {}),
      ...(isRefused
        ? { uid_change_rejected: true, uid_change_message: '抖音ID 没有修改（需要购买时登记的邮箱）' }
        : {}),
    }
  }

  #check(streamerId: string, platform: string): object {
    // Not valid, but not blocking either: other platforms have no id to check here.
    if (!isDouyin(platform)) return { valid: false, blocking: false, applicable: false, code: 'NOT_APPLICABLE' }
    // Demands at least five digits, so `1234` is malformed, while `40412` passes and is then
    // refused as unknown.
    if (!/^\d{5,}$/.test(streamerId)) return blocked('抖音ID 格式不正确，请填写纯数字', 'ID_MALFORMED')
    if (streamerId.startsWith('404')) return blocked('没有找到这个抖音号，请确认后重试', 'ID_UNKNOWN')
    // An id without a known name is still valid and gets an empty nickname.
    return { valid: true, blocking: false, applicable: true, code: 'OK', nickname: this.nicknames[streamerId] ?? '' }
  }

  /**
   * The array is new but the letters in it are the stored ones, so changes by callers reach the
   * state.
   */
  #of(orderId: string): Letter[] {
    return this.#state.letters.filter(({ order_id }) => order_id === orderId)
  }

  /**
   * Tells apart an order without letters from one whose letters are for other characters.
   */
  #find({ content }: ServiceRequest): Letter {
    const ofOrder = this.#of(String(content.order_id))
    if (ofOrder.length === 0) throw new Refusal('没有找到这个订单的授权记录', 'NOT_FOUND')
    const letter = ofOrder.find(({ characterenum }) => characterenum === content.character)
    if (!letter) throw new Refusal('这个订单还没有为该模型提交授权书申请', 'NOT_APPLIED')
    return letter
  }
}

/** True for platforms that require a letter. */
export function needsLetter(platform: string): boolean {
  return isDouyin(platform) || /tt语音/i.test(platform)
}

/**
 * Looks for the name anywhere in the text and ignores case, so `DouYin Live` counts too.
 */
function isDouyin(platform: string): boolean {
  return /抖音|douyin/i.test(platform)
}

/**
 * Returns the refusal instead of throwing it, so that callers can choose. The review comes first:
 * a restricted letter under review is reported as pending.
 */
function obstacle({ is_auth, is_allowed }: Pick<Letter, 'is_auth' | 'is_allowed'>): Refusal | null {
  if (is_auth === 0) return new Refusal('授权书还在审核中', 'PENDING_REVIEW')
  if (is_auth === -1) return new Refusal('授权书申请没有通过', 'REJECTED')
  return is_allowed === 1 ? null : new Refusal('这个订单的使用授权已被限制', 'AUTHORIZATION_RESTRICTED')
}

type Companion = Pick<AuthRecord, 'live_companion_state' | 'live_companion_receipt'>

/** Returns the authorisation for the platform's own streaming program, which an approved letter includes. */
function companionOf({ platform, streamer_id }: Application): Companion {
  if (!isDouyin(platform) || !streamer_id) return {}
  // The first 16 characters of the ISO time reach to the minute, in UTC; a space replaces the `T`.
  const receipt = { distributed_at: new Date().toISOString().slice(0, 16).replace('T', ' '), holder_count: 1 }
  return { live_companion_state: 'authorized', live_companion_receipt: receipt }
}

function blocked(message: string, code: string): object {
  return { valid: false, blocking: true, applicable: true, code, message }
}

/**
 * Reads the fields as trimmed text and throws before anything is stored. Details that weren't sent
 * become empty texts.
 */
function applicationIn({ content }: ServiceRequest): Application {
  const text = (name: string) => String(content[name] ?? '').trim()
  // Counts after trimming, so two characters between spaces are still too short.
  if (text('order_id').length < 3) throw new Refusal('订单号格式不正确', 'ORDER_INVALID')
  if (!text('character')) throw new Refusal('请选择模型', 'CHARACTER_MISSING')
  const details = ['streamer_name', 'streamer_id', 'party_name', 'mail', 'wherebuy'].map(name => [name, text(name)])
  const given = { order_id: text('order_id'), characterenum: text('character'), platform: text('platform') }
  return { ...Object.fromEntries(details), ...given }
}

function dataAddress(art: string): string {
  return `data:image/png;base64,${readFileSync(path.join(artFolder, art)).toString('base64')}`
}
