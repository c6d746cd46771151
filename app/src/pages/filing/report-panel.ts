import { Generation, type Run } from '../../../../shared/async/generation.ts'
import { Poll } from '../../../../shared/async/poll.ts'
import type { ReportPageRead } from '../../../../shared/filing.ts'
import type { ViewTrouble } from '../../../bridge/web-views.ts'
import { Modal } from '../../components/modal.ts'
import { apiService } from '../../services/api-service.ts'
import { reasonOf } from '../../services/user-language.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'
import { showWarning } from '../../utils/toast.ts'
import { readAutoSubmit, storeAutoSubmit } from './auto-submit.ts'
import { fileByHand, fileInOwnBrowser } from './by-hand.ts'
import type { FiledLetter } from './filed-letters.ts'
import { FilingWebview } from './filing-webview.ts'
import { REPORT_LIST_URL, REPORT_URL } from './report-address.ts'
import { DouyinReportController } from './report-controller.ts'
import { filingPanel, type Offer, type PanelActions } from './report-view.ts'
import { noSteps } from './steps.ts'
import {
  asksToSignIn,
  doubtStatus,
  filedBeforeStatus,
  filedStatus,
  holdUpOf,
  isOffline,
  isReady,
  isUntouched,
  lastFilingText,
  leftoverStatus,
  leftStatus,
  networkStatus,
  recordedStatus,
  type Status,
  showsSignOut,
  signedOutStatus,
  signInStatus,
  statusAfter,
  stillSignedInStatus,
  troubleStatus,
} from './words.ts'
import './filing.css'

const STATE_POLL_INTERVAL_MS = 2500
const HOLD_UP_PATIENCE_MS = 12_000

export interface FilingRequest extends Partial<FiledLetter> {
  /** Without one, the newest letter on the desktop. */
  readonly folder?: string
}

/**
 * Douyin's filing page inside the launcher, and what the launcher does on it: it waits for the user's sign-in, then takes
 * the letter through all steps, once. Each opening is a filing of its own.
 */
export class DouyinReportPanel {
  autoSubmit = true
  status = signInStatus
  isDone = false
  lastFiling = ''
  offers: ReadonlySet<Offer> = new Set()
  controller: DouyinReportController | null = null
  readonly webview = new FilingWebview(REPORT_URL, trouble => this.#followWebview(trouble))
  #modal: Modal<void> | undefined
  readonly #openings = new Generation()
  /** Whose letter the page may still show. */
  #onPage: DouyinReportController | null = null
  /** Pictures of an earlier letter or run, which must not get into the next filing. A page is cleared of them once. */
  #leftovers: 'none' | 'possible' | 'cleared' = 'none'
  /** The page still knows the account that the user doesn't want. */
  #isSigningOut = false
  readonly #poll = new Poll(STATE_POLL_INTERVAL_MS, () => this.#look())
  /** The run begins as soon as the page is ready and somebody is signed in. */
  #isArmed = false
  /** Since when the page lets nothing go on; 0 when it is well. */
  #heldUpSince = 0

  isOpen(): boolean {
    return this.#modal?.isOpen === true
  }

  /** Settles when the first attempt has ended, or when there is nothing to file. */
  async open({ folder = '', characterName = '', orderId = '' }: FilingRequest): Promise<void> {
    const opening = this.#openings.begin()
    const letter = { characterName, orderId }
    const earlier = this.#onPage
    const isAgain = earlier?.isAtWorkOn(letter) === true
    const controller = isAgain ? earlier : this.#begin(letter)
    this.#showModal(opening)
    if (isAgain) return this.#showAgain(earlier)
    const [images] = await Promise.all([controller.loadImages(folder), this.#clearPage(earlier, opening)])
    if (!opening.current) return
    // the user may have clicked just before
    if (earlier?.isAtWorkOn(letter)) return this.#showAgain(earlier)
    this.#onPage = controller
    this.#leftovers = earlier ? 'possible' : 'none'
    this.#poll.start()
    if (images.success) {
      this.#sayToSignIn()
      await this.#arm()
    } else {
      this.#offer('pick', true)
      this.#say({ kind: 'warn', text: `没有找到可上传的图片：${images.error}，可以点「自己选图片」手动指定。` })
    }
  }

  /** Nothing is filed a second time. */
  async #showAgain(controller: DouyinReportController): Promise<void> {
    this.controller = controller
    this.isDone = false
    if (!controller.recorded) this.#poll.start()
    if (controller.running) this.#say({ kind: 'info', text: '这份授权书正在填报，请稍候…' })
    else this.#sayFiled()
    await controller.running
  }

  /** A run that is on its way goes on unseen: half a filing helps nobody. */
  close(): void {
    this.#modal?.close()
  }

  #begin(letter: FiledLetter): DouyinReportController {
    const controller: DouyinReportController = new DouyinReportController(letter, {
      getWebContentsId: () => this.webview.getWebContentsId(),
      onStep: () => this.#modal?.redraw(),
      onRecorded: by => this.#noteReceipt(controller, by),
    })
    this.controller = controller
    this.autoSubmit = readAutoSubmit()
    this.isDone = false
    this.offers = new Set()
    this.status = { kind: 'info', text: '正在准备图片…' }
    this.#isArmed = false
    void this.#readHistory()
    return controller
  }

  #showModal(opening: Run): void {
    this.#modal ??= new Modal({
      layer: 'modal',
      id: 'modal-douyin-report',
      content: () => filingPanel(this, this.#actions),
    })
    void this.#modal.open().then(() => opening.current && this.#rest())
    this.webview.ensure()
  }

  #rest(): void {
    this.#openings.cancel()
    this.#isArmed = false
    this.#poll.stop()
  }

  /** Nothing that an earlier letter has left on the page may get into the filing of the next one. */
  async #clearPage(earlier: DouyinReportController | null, opening: Run): Promise<void> {
    if (!earlier) return
    if (earlier.running) this.#say({ kind: 'info', text: '上一份授权书还在填报，完成后自动继续…' })
    await earlier.running
    const page = this.webview.element?.state.trouble ? null : await earlier.refreshState()
    // a picture that went up in vain may still appear
    const isFresh = earlier.steps.upload.status === 'pending' && page?.success && page.pageReady && isUntouched(page)
    if (opening.current && !isFresh) await this.webview.loadAnew()
  }

  async #look(): Promise<void> {
    const { controller } = this
    const page = await controller?.refreshState()
    if (!page || controller !== this.controller || !this.isOpen()) return
    // what the site does afterwards is nobody's trouble
    if (controller?.isFiled) return
    if (controller?.isInterrupted && !this.#isArmed) this.#resume(page)
    this.#followNetwork(page)
    this.#followHoldUp(page)
    void this.#tryAutoRun(page)
  }

  /** What was done on a page that is gone is done again, as soon as the form is there and somebody is signed in. */
  #resume(page: ReportPageRead): void {
    this.#isArmed = true
    if (this.#leftovers === 'none') this.#leftovers = 'possible'
    this.#say(page.success && page.loginModalVisible ? signedOutStatus : leftStatus)
  }

  /** A letter that was filed is never filed again by itself. */
  async #arm(): Promise<void> {
    const { controller } = this
    // only then it is known whether the letter is filed
    await controller?.running
    if (!controller || controller !== this.controller || !this.isOpen()) return
    if (controller.isFiled) return this.#sayFiled()
    this.#isArmed = controller.images.length > 0
    const page = await controller.refreshState()
    if (controller !== this.controller) return
    await this.#tryAutoRun(page)
    // the poll may have been first
    await controller.running
  }

  async #tryAutoRun(page: ReportPageRead): Promise<void> {
    const { controller } = this
    if (showsSignOut(page)) this.#isSigningOut = false
    // some sites let nobody sign in here
    if (asksToSignIn(page)) this.#offer('browser', true)
    if (!this.#isArmed || !controller) return
    // After a submission the site goes to its list by itself, also while the form for the next letter is on its way
    const isAstray = this.#leftovers === 'possible' && controller.isUntried && page.success && page.onListPage
    if (isAstray) return this.#clearLeftovers(controller, page)
    if (!isReady(page)) return
    if (this.#isSigningOut) return this.#say(stillSignedInStatus)
    if (controller.isInDoubt(page)) return this.#say(doubtStatus)
    this.#isArmed = false
    const isClean = controller.isUploaded || isUntouched(page)
    if (this.#leftovers !== 'none' && !isClean) return this.#clearLeftovers(controller, page)
    this.#leftovers = 'none'
    this.#offer('browser', false)
    this.#offer('logout', true)
    this.#say({ kind: 'info', text: this.autoSubmit ? '正在上传素材，随后会自动提交…' : '正在为您上传形象素材…' })
    const result = await controller.runAutoSequence(() => this.autoSubmit)
    if (controller !== this.controller) return
    if (result.outcome === 'submitted') this.#showSubmitted()
    else if (!controller.recorded) this.#say(statusAfter(result))
  }

  async #clearLeftovers(controller: DouyinReportController, page: ReportPageRead): Promise<void> {
    if (this.#leftovers === 'cleared') {
      controller.settleOn(page)
      return this.#say(leftoverStatus)
    }
    this.#leftovers = 'cleared'
    this.#poll.stop()
    await this.webview.loadAnew()
    if (controller !== this.controller || !this.isOpen()) return
    this.#poll.start()
    await this.#arm()
  }

  /** The page may say what came of the click only some time later. */
  #noteReceipt(controller: DouyinReportController, by: 'assistant' | 'user'): void {
    void this.#readHistory()
    if (controller !== this.controller) return
    this.#poll.stop()
    this.#offer('retry', false)
    if (by === 'assistant') this.#showSubmitted()
    else this.#say(recordedStatus)
  }

  #showSubmitted(status = statusAfter({ outcome: 'submitted' })): void {
    this.isDone = true
    this.#offer('list', true)
    this.#say(status)
  }

  #sayFiled(): void {
    const { upload, submit } = this.controller?.steps ?? noSteps
    if (upload.status === 'pending') this.#say(filedBeforeStatus)
    else if (submit.status === 'done') this.#showSubmitted(filedStatus)
    else this.#say(doubtStatus)
  }

  /** Said once, so that the user can read what comes after it. */
  #followNetwork(page: ReportPageRead): void {
    if (isOffline(page) && !this.offers.has('retry')) this.#say(networkStatus)
    this.#offer('retry', isOffline(page))
  }

  /** A page that never gets ready needs the user; one that only takes its time does not. */
  #followHoldUp(page: ReportPageRead): void {
    if (!this.#isArmed) {
      this.#heldUpSince = 0
    } else if (isOffline(page) || this.webview.element?.state.trouble) {
      // the user knows, and the page has all its time again afterwards
      this.#heldUpSince = Date.now()
    } else if (holdUpOf(page)) {
      this.#heldUpSince ||= Date.now()
      const isLong = Date.now() - this.#heldUpSince >= HOLD_UP_PATIENCE_MS
      if (isLong) this.#say(statusAfter({ outcome: 'blocked', error: holdUpOf(page) }))
    } else if (this.#heldUpSince) {
      this.#heldUpSince = 0
      this.#sayToSignIn()
    }
  }

  #followWebview(trouble: ViewTrouble | null): void {
    if (trouble && !this.controller?.isFiled) {
      this.#offer('browser', true)
      this.#say(troubleStatus(trouble))
      // so that the end of the trouble ends the words about it, too
      this.#heldUpSince ||= Date.now()
    } else {
      this.#modal?.redraw()
    }
  }

  #sayToSignIn(): void {
    const trouble = this.webview.element?.state.trouble
    this.#say(trouble ? troubleStatus(trouble) : signInStatus)
  }

  readonly #actions: PanelActions = {
    close: () => this.close(),
    setAutoSubmit: isOn => {
      this.autoSubmit = isOn
      storeAutoSubmit(isOn)
    },
    manual: () => fileByHand(this.controller?.folder ?? '').then(() => this.close()),
    pick: () => this.#pickImages(),
    logout: () => this.#logout(),
    retry: () => this.#retryNetwork(),
    browser: async () => {
      if (await fileInOwnBrowser(this.controller?.folder ?? '')) this.close()
    },
    site: () => openExternalUrl(REPORT_URL),
    list: () => openExternalUrl(REPORT_LIST_URL),
    again: () => this.#fileAgain(),
  }

  async #pickImages(): Promise<void> {
    const picked = await apiService.douyinReportPickImages()
    if (!picked.success) {
      const isCancelled = 'canceled' in picked && picked.canceled === true
      return isCancelled ? undefined : showWarning(reasonOf(picked) || '选择图片失败')
    }
    this.controller?.setImages(picked.files, picked.folder)
    this.#offer('pick', false)
    this.#say({ kind: 'info', text: `已选好 ${picked.files.length} 张图片，扫码登录后会自动上传。` })
    await this.#arm()
  }

  async #logout(): Promise<void> {
    const answer = await this.controller?.logout()
    if (!answer?.success) return showWarning(`退出登录失败：${answer?.error}`)
    this.isDone = false
    this.#isSigningOut = true
    if (this.isOpen()) this.#poll.start()
    this.#offer('logout', false)
    this.#say({ kind: 'info', text: '已退出当前抖音账号，请在下方重新扫码登录。' })
    // the page of the account before looks as if somebody were signed in
    await this.webview.loadAnew()
    await this.#arm()
  }

  /** The user has looked: the site does not have the letter. */
  async #fileAgain(): Promise<void> {
    this.controller?.startOver()
    this.#say({ kind: 'info', text: '正在重新打开报备页…' })
    await this.webview.loadAnew()
    if (!this.isOpen()) return
    this.#poll.start()
    await this.#arm()
  }

  async #retryNetwork(): Promise<void> {
    this.#offer('retry', false)
    this.#say({ kind: 'info', text: '正在重新连接抖音…' })
    await this.webview.loadAnew()
    const page = await this.controller?.refreshState()
    if (page && isOffline(page)) return this.#followNetwork(page)
    this.#say({ kind: 'info', text: '已重新连接，请在下方页面扫码登录。' })
    await this.#arm()
  }

  #offer(offer: Offer, isOffered: boolean): void {
    const others = [...this.offers].filter(other => other !== offer)
    this.offers = new Set(isOffered ? [...others, offer] : others)
    this.#modal?.redraw()
  }

  #say(status: Status): void {
    this.status = status
    const isInDoubt = status === doubtStatus || status === filedBeforeStatus
    if (isInDoubt) this.#offer('list', true)
    this.#offer('again', isInDoubt)
    this.#modal?.redraw()
  }

  async #readHistory(): Promise<void> {
    const { entries } = await apiService.douyinReportHistory()
    this.lastFiling = lastFilingText(entries[0])
    this.#modal?.redraw()
  }
}

export const douyinReportPanel = new DouyinReportPanel()
Object.assign(globalThis, { DouyinReportController, DouyinReportPanel, douyinReportPanel })
