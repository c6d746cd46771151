import type { AuthRecord } from '../../../../shared/letters.ts'
import { isRecord } from '../../../../shared/records.ts'
import { isDouyinPlatform, requiresAuthDocument } from './platforms.ts'

/** Details of a letter that the application form is filled with. */
export interface LetterPreset {
  readonly order_id?: string
  readonly character_name?: string
  readonly platform?: string
  readonly wherebuy?: string
  readonly streamer_name?: string
  readonly streamer_id?: string
  readonly party_name?: string
  readonly mail?: string
}

export interface ListedLetter extends AuthRecord {
  /** True when the letter service couldn't be asked, so that only the order is known. */
  readonly isStatusUnknown?: boolean
  /** True when the model is bought but no letter was applied for. */
  readonly isNew?: boolean
}

/** Texts and buttons of a letter's row in the list. */
export interface RecordRow {
  readonly status: { readonly text: string; readonly className: string }
  /** True when the letter's status is unknown because the letter service couldn't be asked. */
  readonly isStatusUnknown: boolean
  readonly canDownload: boolean
  /** Why the letter can't be downloaded, other than a pending review. Empty when there is no such reason. */
  readonly warning: string
  /** `authorized` when Douyin's own streaming program may use the model, `open` when this can be requested. */
  readonly companion: 'authorized' | 'open' | null
}

export function rowOf(record: ListedLetter, isLoading: boolean): RecordRow {
  const { is_auth, is_allowed, platform, streamer_name, streamer_id } = record
  const isDouyin = isDouyinPlatform(platform)
  const isApproved = !isLoading && Number(is_auth) === 1
  const canDownload = isApproved && Number(is_allowed) === 1
  const isStatusUnknown = !isLoading && record.isStatusUnknown === true
  const isKnown = !isLoading && !isStatusUnknown && !record.isNew
  const isWaiting = isKnown && !canDownload && Number(is_auth) !== -1 && requiresAuthDocument(platform)
  const lacksDetails = !streamer_name || (isDouyin && !streamer_id)
  return {
    status: isLoading
      ? loading
      : isStatusUnknown
        ? statusUnknown
        : record.isNew
          ? notApplied
          : statusOf(is_auth, platform),
    isStatusUnknown,
    canDownload,
    warning: !isWaiting ? '' : lacksDetails ? incomplete : isApproved ? restricted : '',
    companion: isApproved && isDouyin ? (isLiveCompanionAuthorized(record) ? 'authorized' : 'open') : null,
  }
}

const loading = { text: '加载中...', className: 'status-pending' }
const statusUnknown = { text: '暂时读不到状态', className: 'status-pending' }
const notApplied = { text: '尚未申请', className: 'status-not-required' }
const incomplete = '资料未填完，点「编辑」补全'
const restricted = '使用授权已被限制，暂时不能下载，请联系客服咨询'

function statusOf(isAuth: AuthRecord['is_auth'], platform: AuthRecord['platform']): RecordRow['status'] {
  if (!requiresAuthDocument(platform)) return { text: '该平台无需授权书', className: 'status-not-required' }
  if (Number(isAuth) === 1) return { text: '已通过', className: 'status-approved' }
  if (Number(isAuth) === -1) return { text: '已拒绝', className: 'status-rejected' }
  return { text: /tt/i.test(platform ?? '') ? 'TT授权书审核中' : '抖音授权书审核中', className: 'status-pending' }
}

export function isLiveCompanionAuthorized({ live_companion_state }: AuthRecord): boolean {
  return live_companion_state === 'authorized'
}

/** Tooltip of the live companion button: when the model was authorised, and that a click changes the streamer. */
export function liveCompanionTitle({ live_companion_receipt }: AuthRecord): string {
  const { distributed_at, holder_count = '' } = isRecord(live_companion_receipt) ? live_companion_receipt : {}
  return [
    '直播伴侣授权已下发',
    ...(distributed_at ? [`下发时间: ${distributed_at}`] : []),
    ...(holder_count === '' || holder_count === null ? [] : [`持有人数: ${holder_count}`]),
    '',
    '要换主播 / 改抖音ID：点这里',
  ].join('\n')
}

/** Returns the `data-` attributes that pass a letter from its row's buttons to the application form. */
export function recordPresetAttributes(record: AuthRecord) {
  const { order_id = '', characterenum = '', streamer_name, streamer_id, party_name, mail, platform } = record
  return {
    order: order_id,
    character: characterenum,
    streamerName: streamer_name ?? '',
    streamerId: streamer_id ?? '',
    partyName: party_name ?? '',
    mail: mail ?? '',
    platform: platform ?? '',
    wherebuy: record.wherebuy || record.where_buy || '',
  }
}

export function buildRecordPreset({ dataset }: Pick<HTMLElement, 'dataset'>): LetterPreset {
  const { order, character, streamerName, streamerId, partyName, mail, platform, wherebuy } = dataset
  return {
    order_id: order,
    character_name: character,
    streamer_name: streamerName,
    streamer_id: streamerId,
    party_name: partyName,
    mail,
    platform,
    wherebuy,
  }
}
