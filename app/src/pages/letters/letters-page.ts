import { html, type TemplateResult } from 'lit-html'
import { Generation } from '../../../../shared/async/generation.ts'
import type { AuthRecord, LetterState } from '../../../../shared/letters.ts'
import { failure } from '../../../../shared/results.ts'
import { icon } from '../../components/icon.ts'
import { LongList } from '../../components/long-list.ts'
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

/** The letters with which a model may go live: applying, where each stands, and what can be done with it. */
export class DouyinPage {
  initialized = false
  #list: RecordList = { kind: 'unread' }
  #isRenewing = false
  #redraw = () => {}
  readonly #shown = new LongList(() => this.#redraw())
  /** What was said of the last attempt. */
  #warning = ''
  readonly #loads = new Generation()

  /** The shell calls it on each switch to the page. */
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

  /** The last list stays until there is a new one. At first, what is known of the orders here stands in its place. */
  async loadRecords(): Promise<void> {
    const run = this.#loads.begin()
    this.#isRenewing = true
    closeToasts(this.#warning)
    if (this.#list.kind === 'unread') this.#list = { kind: 'loading' }
    this.#redraw()
    const show = (list: RecordList) => {
      if (!run.current) return
      this.#list = list
      this.#isRenewing = list.kind === 'records' && list.isLoading
      this.#redraw()
    }
    const known = await knownLetters()
    if (known.length === 0) return show({ kind: 'empty' })
    if (this.#list.kind !== 'records') show({ kind: 'records', records: known, isLoading: true })
    const records: ListedLetter[] = []
    let trouble = ''
    for (const [orderId, letters] of Map.groupBy(known, ({ order_id = '' }) => order_id)) {
      if (!run.current) return
      const found = orderId ? await apiService.getAuthRecordsByOrder(orderId) : []
      records.push(...found)
      for (const letter of withoutRecord(letters, found)) {
        const standing = trouble ? { trouble } : await standingOf(letter)
        if ('trouble' in standing) trouble = standing.trouble
        records.push(...('trouble' in standing ? this.#lastRead(letter) : [standing]))
      }
    }
    if (!run.current) return
    this.#warning = trouble && `没能读到全部授权状态：${trouble}`
    if (trouble) showWarning(this.#warning)
    show({ kind: 'records', records, isLoading: false })
  }

  /** What the service has said of it before is still of use. */
  #lastRead(letter: AuthRecord): readonly ListedLetter[] {
    const { order_id, characterenum } = letter
    const before = this.#list.kind === 'records' && !this.#list.isLoading ? this.#list.records : []
    const read = before.filter(record => record.order_id === order_id && record.characterenum === characterenum)
    return read.length > 0 ? read : [{ ...letter, isUnread: true }]
  }

  #view(): TemplateResult {
    return html`
      <header class="page-header">
        <h1 class="page-title">抖音/TT语音授权</h1>
        <div class="action-bar">
          <button class="btn btn-ghost" id="btn-refresh-douyin" type="button" title="刷新" aria-busy=${this.#isRenewing}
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
          <div class="card record-list" id="douyin-records-list" @click=${followClick}>${renderRecords(this.#list, this.#shown)}</div>
        </section>
      </div>
    `
  }
}

/** Of several models in one order, each has a letter of its own. Some services know them by other names. */
function withoutRecord(letters: readonly AuthRecord[], found: readonly AuthRecord[]): readonly AuthRecord[] {
  const isFound = ({ characterenum }: AuthRecord) => found.some(record => record.characterenum === characterenum)
  return found.length < letters.length ? letters.filter(letter => !isFound(letter)) : []
}

/**
 * Where a letter stands of which no record came. A service that cannot be asked gives as few records as one that knows
 * of none.
 */
async function standingOf(letter: AuthRecord): Promise<ListedLetter | { readonly trouble: string }> {
  const { order_id, characterenum = '' } = letter
  if (!order_id) return { ...letter, isNew: true }
  const unasked = (error: unknown) => ({ ...failure(error), code: 'SERVICE_ERROR' })
  const state = await apiService.checkAuthDownloadStatus(order_id, characterenum).catch(unasked)
  if (state.success) return isReviewed(state) ? { trouble: '请稍后点“刷新”重试' } : letter
  return state.code?.startsWith('SERVICE_') ? { trouble: reasonOf(state) } : { ...letter, isNew: true }
}

/** Such a letter has a record, even if it did not come. */
function isReviewed({ can_download, is_auth }: LetterState & { readonly success: true }): boolean {
  return can_download === true || Math.abs(Number(is_auth)) === 1
}

/** As they stand in the VTube Studio folder: nobody has looked at them yet. */
async function knownLetters(): Promise<readonly AuthRecord[]> {
  const vtsPath = configService.getVtsPath()
  if (!vtsPath) return []
  const characters = charactersIn(await apiService.getUserInfo(vtsPath))
  return characters.map(({ name, orderId, wherebuy }) => ({
    characterenum: name,
    order_id: orderId,
    wherebuy,
    is_auth: 0,
    is_allowed: 1,
  }))
}

/** A row downloads its letter; its other buttons lead elsewhere. */
function followClick({ target }: Event): void {
  const element = target as Element
  const button = element.closest<HTMLElement>('[data-action]')
  const { order, character } = element.closest<HTMLElement>('.record-item-clickable')?.dataset ?? {}
  if (button) void actions[button.dataset.action ?? '']?.(button)
  else if (order && character) void downloadSingleAuth(order, character)
}

const { LIVE_COMPANION, REBIND } = letterForm.APPLY_DIALOG_INTENT

const actions: Readonly<Record<string, (button: HTMLElement) => unknown>> = {
  apply: button => showApplyAuthDialog({ preset: buildRecordPreset(button), isNew: true }),
  edit: button => showApplyAuthDialog({ preset: buildRecordPreset(button) }),
  'open-live-companion': button => showApplyAuthDialog({ preset: buildRecordPreset(button), intent: LIVE_COMPANION }),
  'rebind-streamer': button => showApplyAuthDialog({ preset: buildRecordPreset(button), intent: REBIND }),
  'manual-download': () => showDownloadAuthDialog(),
}

export const douyinPage = new DouyinPage()
