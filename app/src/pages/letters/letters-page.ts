import { html, type TemplateResult } from 'lit-html'
import { Generation } from '../../../../shared/async/generation.ts'
import type { AuthRecord, LetterState, LettersRead } from '../../../../shared/letters.ts'
import { type Answer, failure, type Refused } from '../../../../shared/results.ts'
import { icon } from '../../components/icon.ts'
import { InfiniteList } from '../../components/infinite-list.ts'
import { showView } from '../../components/show-view.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { reasonOf } from '../../services/user-language.ts'
import { closeToasts, showWarning } from '../../utils/toast.ts'
import { showApplyAuthDialog } from './apply/apply-dialog.ts'
import { charactersIn } from './characters.ts'
import { downloadSingleAuth } from './download/download-letter.ts'
import { showDownloadAuthDialog } from './download/find-letter.ts'
import { letterForm } from './letter-form.ts'
import { letterGuide } from './letter-guide.ts'
import { buildRecordPreset, type ListedLetter } from './letter-records.ts'
import { type RecordList, renderRecords } from './records-view.ts'
import './letters.css'

/** Lists the user's authorisation letters, which they can apply for, change and download. */
export class DouyinPage {
  initialized = false
  #list: RecordList = { kind: 'unread' }
  #isReloading = false
  #redraw = () => {}
  readonly #shown = new InfiniteList(() => this.#redraw())
  /** Warning shown after the last load. */
  #warning = ''
  readonly #loads = new Generation()

  /** Called by the shell each time the user opens the page. */
  async init(): Promise<void> {
    if (!this.initialized) {
      this.initialized = true
      this.#redraw = showView(pageContainer('douyin'), () => this.#view(), 'window')
    }
    await this.refresh()
  }

  refresh(): Promise<void> {
    return this.loadRecords()
  }

  /** Loads the letters and their status. Meanwhile shows the previous list, or the orders on this computer. */
  async loadRecords(): Promise<void> {
    const run = this.#loads.begin()
    this.#isReloading = true
    closeToasts(this.#warning)
    this.#warning = ''
    if (this.#list.kind === 'unread') this.#list = { kind: 'loading' }
    this.#redraw()
    const show = (list: RecordList) => {
      if (!run.current) return
      this.#list = list
      this.#isReloading = list.kind === 'records' && list.isLoading
      this.#redraw()
    }
    const answer = await lettersFromOrders()
    if (!run.current) return
    if (!answer.success) return this.#showFailure(reasonOf(answer))
    const { known } = answer
    if (known.length === 0) return show({ kind: 'empty' })
    if (this.#list.kind !== 'records') show({ kind: 'records', records: known, isLoading: true })
    const records: ListedLetter[] = []
    const problems: Refused[] = []
    const addUnread = (letters: readonly AuthRecord[], problem: Refused) => {
      problems.push(problem)
      records.push(...letters.flatMap(letter => this.#previousRecords(letter)))
    }
    for (const [orderId, letters] of Map.groupBy(known, ({ order_id = '' }) => order_id)) {
      if (!run.current) return
      // Without a connection, each further request would only reach its time limit
      const answer = problems.find(isServiceLost) ?? (await recordsOf(orderId))
      if (!answer.success) {
        addUnread(letters, answer)
        continue
      }
      records.push(...answer.records)
      for (const letter of lettersWithoutRecord(letters, answer.records)) {
        const status = await statusOf(letter, answer.records.length === 0)
        if (status.success) records.push(status.letter)
        else addUnread([letter], status)
      }
    }
    if (!run.current) return
    const [problem] = problems
    if (problem) this.#warn(`没能读到全部授权状态：${reasonOf(problem) || '状态查询失败'}`)
    show({ kind: 'records', records, isLoading: false })
  }

  /** Shows why the orders couldn't be read. A list that was loaded before stays. */
  #showFailure(reason: string): void {
    this.#isReloading = false
    if (this.#list.kind === 'records' && !this.#list.isLoading) this.#warn(`没能读到授权记录：${reason}`)
    else this.#list = { kind: 'failed', reason }
    this.#redraw()
  }

  #warn(text: string): void {
    this.#warning = text
    showWarning(text)
  }

  /** Returns the letter as it was in the previous list. Its status is unknown when it wasn't in that list. */
  #previousRecords(letter: AuthRecord): readonly ListedLetter[] {
    const { order_id, characterenum } = letter
    const before = this.#list.kind === 'records' && !this.#list.isLoading ? this.#list.records : []
    const read = before.filter(record => record.order_id === order_id && record.characterenum === characterenum)
    return read.length > 0 ? read : [{ ...letter, isStatusUnknown: true }]
  }

  #view(): TemplateResult {
    return html`
      <header class="page-header">
        <h1 class="page-title">抖音/TT语音授权</h1>
        <div class="action-bar">
          <button class="btn btn-ghost" id="btn-refresh-douyin" type="button" title="刷新" aria-busy=${this.#isReloading}
            @click=${() => this.refresh()}>${icon('refresh-cw', '🔄')}刷新</button>
        </div>
      </header>
      <div class="page-body letters">
        ${letterGuide()}
        <section class="letter-records">
          <header class="letter-records-head">
            <h2 class="section-title">我的授权记录</h2>
            <button class="btn btn-primary" id="btn-apply-auth" type="button" @click=${() => showApplyAuthDialog()}>
              ${icon('plus', '📝')}申请授权书
            </button>
          </header>
          <div class="card record-list" id="douyin-records-list" @click=${handleClick}>${renderRecords(this.#list, this.#shown)}</div>
        </section>
      </div>
    `
  }
}

/** Returns the letters without a record. If there are as many records as letters, none is missing. */
function lettersWithoutRecord(letters: readonly AuthRecord[], found: readonly AuthRecord[]): readonly AuthRecord[] {
  const isFound = ({ characterenum }: AuthRecord) => found.some(record => record.characterenum === characterenum)
  return found.length < letters.length ? letters.filter(letter => !isFound(letter)) : []
}

async function recordsOf(orderId: string): Promise<LettersRead> {
  return orderId ? apiService.getAuthRecords(orderId) : { success: true, records: [] }
}

/** True when the letter service can't be reached at all, so that other letters can't be read either. */
function isServiceLost({ code = '' }: Refused): boolean {
  return ['SERVICE_UNREACHABLE', 'SERVICE_TIMEOUT'].includes(code)
}

/** Asks for the status of a letter without a record. `hasNoRecords`: the service has no record of the whole order. */
async function statusOf(letter: AuthRecord, hasNoRecords: boolean): Promise<Answer<{ readonly letter: ListedLetter }>> {
  const { order_id, characterenum = '' } = letter
  if (!order_id) return { success: true, letter: { ...letter, isNew: true } }
  const state: LetterState = await apiService.checkAuthDownloadStatus(order_id, characterenum).catch(failure)
  if (!state.success) {
    return isNotApplied(state, hasNoRecords) ? { success: true, letter: { ...letter, isNew: true } } : state
  }
  return isReviewed(state) ? { success: false, error: '请稍后点「刷新」重试' } : { success: true, letter }
}

/**
 * True only when the letter service surely has no application. While it has records of the order, a refusal without
 * such a code can have any reason: another application would then replace the streamer ID of an approved letter.
 */
function isNotApplied({ code = '' }: Refused, hasNoRecords: boolean): boolean {
  return ['NOT_FOUND', 'NOT_APPLIED'].includes(code) || (hasNoRecords && code === 'REFUSED')
}

/** True for a letter that was approved or rejected. The service has a record of it, even if it didn't send one. */
function isReviewed({ can_download, is_auth }: LetterState & { readonly success: true }): boolean {
  return can_download === true || Math.abs(Number(is_auth)) === 1
}

/** Lists the orders in the VTube Studio folder as letters under review. The service has not been asked yet. */
async function lettersFromOrders(): Promise<Answer<{ readonly known: readonly AuthRecord[] }>> {
  const vtsPath = configService.getVtsPath()
  if (!vtsPath) return { success: true, known: [] }
  const userInfo = await apiService.getUserInfo(vtsPath)
  if (!userInfo.success) return userInfo
  const known = charactersIn(userInfo).map(({ name, orderId, wherebuy }) => ({
    characterenum: name,
    order_id: orderId,
    wherebuy,
    is_auth: 0,
    is_allowed: 1,
  }))
  return { success: true, known }
}

/** Runs the action of the clicked button, or downloads the letter whose row was clicked. */
function handleClick({ target }: Event): void {
  const element = target as Element
  const button = element.closest<HTMLElement>('[data-action]')
  const { order, character, platform } = element.closest<HTMLElement>('.record-item-clickable')?.dataset ?? {}
  if (button) void actions[button.dataset.action ?? '']?.(button)
  else if (order && character) void downloadSingleAuth(order, character, { platform })
}

const { LIVE_COMPANION, REBIND } = letterForm.APPLY_DIALOG_INTENT

const actions: Readonly<Record<string, (button: HTMLElement) => unknown>> = {
  apply: button => showApplyAuthDialog({ preset: buildRecordPreset(button), isNew: true }),
  edit: button => showApplyAuthDialog({ preset: buildRecordPreset(button) }),
  'open-live-companion': button => showApplyAuthDialog({ preset: buildRecordPreset(button), intent: LIVE_COMPANION }),
  'rebind-streamer': button => showApplyAuthDialog({ preset: buildRecordPreset(button), intent: REBIND }),
  'manual-download': () => showDownloadAuthDialog({ isEnteredByHand: true }),
  refresh: () => douyinPage.refresh(),
}

export const douyinPage = new DouyinPage()
