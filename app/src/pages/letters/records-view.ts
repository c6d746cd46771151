/*
 * Renders the list of letters in each of its states, from skeletons to filled rows. For a filled
 * list, every record goes through rowOf, which decides on the badge, warning and buttons, and the
 * templates only lay out that result. No click listeners are attached here: buttons and rows carry
 * data attributes that say what a click means and for which letter. Code that handles clicks
 * depends on these names and values.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { AuthRecord } from '../../../../shared/letters.ts'
import { emptyState } from '../../components/empty-state.ts'
import { icon } from '../../components/icon.ts'
import type { InfiniteList } from '../../components/infinite-list.ts'
import { modelsPage } from '../models/models-page.ts'
import { characterName } from './characters.ts'
import { type ListedLetter, liveCompanionTitle, recordPresetAttributes, rowOf } from './letter-records.ts'

/** `unread`: the user hasn't opened the page yet. */
export type RecordList =
  | { readonly kind: 'unread' | 'loading' | 'empty' }
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'records'; readonly records: readonly ListedLetter[]; readonly isLoading: boolean }

/**
 * Each return rules out one kind, so the code after the last check handles only "empty".
 */
export function renderRecords(list: RecordList, shown: InfiniteList): TemplateResult {
  if (list.kind === 'records') {
    // The index keeps keys unique when two records share order and model, because repeat needs
    // distinct keys. The first record with order A and model 琥珀狐 gets "A 琥珀狐 0".
    const keyOf = ({ order_id, characterenum }: ListedLetter, index: number) => `${order_id} ${characterenum} ${index}`
    // One flag covers the whole list: while it reloads, the known rows stay visible and each shows
    // its loading state.
    const item = (record: ListedLetter) => recordItem(record, list.isLoading)
    return shown.view(list.records, records => repeat(records, keyOf, item))
  }
  if (list.kind === 'loading') {
    // Screen readers get the hidden status text, as the skeletons themselves are hidden from them.
    // The differing widths make three uneven rows.
    return html`<span class="visually-hidden" role="status">加载中...</span>${[132, 184, 96].map(skeletonRecord)}`
  }
  // Shared by the failed and the empty state, so that a user who knows the order number can still
  // download without a list.
  const enterOrder = html`<button class="link" type="button" data-action="manual-download">手动输入订单号下载授权书</button>`
  if (list.kind === 'failed') {
    const action = html`
      <span>授权书不受影响。请重试，也可以${enterOrder}。</span>
      <button class="btn" type="button" data-action="refresh">${icon('refresh-cw', '🔄')}重试</button>
    `
    return emptyState({ title: '没能读到授权记录', message: list.reason, isError: true, action })
  }
  const illustration = html`<img src="assets/spot-letter.svg" alt="">`
  // Nothing has been read yet at this point, so the advice about a list that stays empty would be
  // premature.
  if (list.kind === 'unread') return html`<div class="empty-state">${illustration}<span>暂无授权记录</span></div>`
  return html`
    <div class="empty-state">
      ${illustration}
      <strong>暂无授权记录</strong>
      <span>启动过一次模型后会自动带出订单号。如果这里一直是空的，也可以${enterOrder}。</span>
    </div>
  `
}

/** Skeleton of a record while the list is loading. The width is that of the model's name. */
function skeletonRecord(width: number): TemplateResult {
  // The second line stands for the details and is 160 pixels wider than the name: 132 gives 292.
  return html`
    <div class="record-item" aria-hidden="true">
      <div class="skeleton record-portrait"></div>
      <div class="record-main">
        <div class="skeleton record-line-to-come" style="width: ${width}px"></div>
        <div class="skeleton record-line-to-come" style="width: ${width + 160}px"></div>
      </div>
      <div class="skeleton record-line-to-come"></div>
    </div>
  `
}

function recordItem(record: ListedLetter, isLoading: boolean): TemplateResult {
  const { status, isStatusUnknown, canDownload, warning, companion } = rowOf(record, isLoading)
  const { characterenum: name = '', order_id = '', platform, streamer_name } = record
  // The order of the checks matters: loading hides even a known text, and a missing text reads as
  // "not read" if the state is unknown, otherwise as "not filled in". An empty text counts as
  // missing.
  const detail = (text: string | undefined) =>
    isLoading ? '加载中...' : text || (isStatusUnknown ? '未读到' : '未填写')
  // The row carries order, model and platform only if its letter can be downloaded. Otherwise
  // lit-html leaves these attributes out, so a click on the row finds no order. The last button
  // applies for a new record and edits an existing one, and is disabled while the record's state
  // is loading or unknown.
  return html`
    <div class="record-item ${canDownload ? 'record-item-clickable' : ''} ${isLoading ? 'record-loading' : ''}"
      data-order=${canDownload ? order_id : nothing} data-character=${canDownload ? name : nothing}
      data-platform=${canDownload && platform ? platform : nothing}>
      ${modelIcon(name)}
      <div class="record-main">
        <div class="record-name">${name || '未知'}</div>
        <div class="record-details">
          <span>订单: ${order_id}</span><span>平台: ${detail(platform)}</span><span>主播: ${detail(streamer_name)}</span>
        </div>
      </div>
      <div class="record-status">
        ${warning ? html`<span class="record-warning">${icon('triangle-alert')}${warning}</span>` : nothing}
        <span class="badge ${status.className}">${status.text}</span>
        ${companion === 'authorized' ? authorizedButton(record) : nothing}
        ${companion === 'open' ? openButton(record) : nothing}
        ${
          canDownload
            ? html`<button class="btn btn-sm btn-primary record-download" type="button">${icon('download')}点击下载</button>`
            : nothing
        }
        <button class="btn btn-sm btn-ghost btn-edit-auth" type="button" data-action=${record.isNew ? 'apply' : 'edit'}
          ?disabled=${isLoading || isStatusUnknown} ${withLetterData(record)}>${icon('pencil', '⚙')}${record.isNew ? '申请' : '编辑'}</button>
      </div>
    </div>
  `
}

/**
 * The label states that the authorisation exists, but a click starts the change to another
 * streamer, as the tooltip explains.
 */
function authorizedButton(record: AuthRecord): TemplateResult {
  return html`
    <button class="btn btn-sm live-companion-badge is-authorized" type="button" data-action="rebind-streamer"
      title=${liveCompanionTitle(record)} ${withLetterData(record)}>直播伴侣已授权</button>
  `
}

function openButton(record: AuthRecord): TemplateResult {
  return html`
    <button class="btn btn-sm btn-open-live-companion" type="button" data-action="open-live-companion"
      ${withLetterData(record)}>开通直播伴侣</button>
  `
}

/** Stores the letter on a button, from which the application form reads it. */
function withLetterData(record: AuthRecord) {
  // lit-html calls this with the element after rendering and with undefined when the element goes
  // away, hence the check. The callback is new on each render, so it runs again and the button
  // gets the data of the current record.
  return ref(button => {
    if (button instanceof HTMLElement) Object.assign(button.dataset, recordPresetAttributes(record))
  })
}

/** Shows the model's icon from the models page, or a general icon. */
function modelIcon(character: string): TemplateResult {
  // Takes the first model whose name equals the record's exactly. No such model, or one without an
  // icon, leads to the general icon.
  const illustration = modelsPage.models.find(entry => characterName(entry) === character)?.iconBase64
  return illustration
    ? html`<img class="record-portrait" src=${illustration} alt="">`
    : html`<span class="record-portrait">${icon('file-badge')}</span>`
}
