import { Generation, type Run } from '../../../../shared/async/generation.ts'
import { Poll } from '../../../../shared/async/poll.ts'
import type { ReportPageRead } from '../../../../shared/filing.ts'
import type { ViewProblem } from '../../../bridge/web-views.ts'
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
import {
  asksToSignIn,
  doubtStatus,
  filedBeforeStatus,
  filedStatus,
  isEmptyForm,
  isOffline,
  isReady,
  lastFilingText,
  leftoverStatus,
  leftStatus,
  networkStatus,
  problemStatus,
  recordedStatus,
  type Status,
  showsSignOut,
  signedOutStatus,
  signInStatus,
  statusAfter,
  stillSignedInStatus,
  unusableReason,
} from './status-texts.ts'
import { noSteps } from './steps.ts'
import './filing.css'

const STATE_POLL_INTERVAL_MS = 2500
const UNUSABLE_PAGE_TIMEOUT_MS = 12_000

export interface FilingRequest extends Partial<FiledLetter> {
  /** Folder with the letter's images. Default: the newest letter on the desktop. */
  readonly folder?: string
}

/**
 * Shows Douyin's filing page inside the launcher and files letters there. Waits until the user has signed in, then runs
 * all steps once. Each opening files one letter.
 */
export class DouyinReportPanel {
  autoSubmit = true
  status = signInStatus
  isDone = false
  lastFiling = ''
  offers: ReadonlySet<Offer> = new Set()
  controller: DouyinReportController | null = null
  readonly webview = new FilingWebview(REPORT_URL, problem => this.#handleWebviewState(problem))
  #modal: Modal<void> | undefined
  readonly #openings = new Generation()
  /** Controller of the letter that the page may still show. */
  #onPage: DouyinReportController | null = null
  /** Whether the page may contain images of an earlier letter or run. It is reloaded once to remove them. */
  #leftovers: 'none' | 'possible' | 'cleared' = 'none'
  /** True until the page no longer shows the account that the user has signed out. */
  #isSigningOut = false
  readonly #poll = new Poll(STATE_POLL_INTERVAL_MS, () => this.#checkPage())
  /** True when the steps should run as soon as the page is ready and the user is signed in. */
  #isRunDue = false
  /** Time since which the page can't be used; 0 when it can. */
  #unusableSince = 0

  isOpen(): boolean {
    return this.#modal?.isOpen === true
  }

  /** Opens the panel for a letter. Resolves when the first run has ended, or when there are no images. */
  async open({ folder = '', characterName = '', orderId = '' }: FilingRequest): Promise<void> {
    const opening = this.#openings.begin()
    const letter = { characterName, orderId }
    const earlier = this.#onPage
    const isAgain = earlier?.isAtWorkOn(letter) === true
    const controller = isAgain ? earlier : this.#begin(letter)
    this.#showModal(opening)
    if (isAgain) return this.#showFiling(earlier)
    const [images] = await Promise.all([controller.loadImages(folder), this.#clearPage(earlier, opening)])
    if (!opening.current) return
    // The user may have submitted the earlier letter meanwhile
    if (earlier?.isAtWorkOn(letter)) return this.#showFiling(earlier)
    this.#onPage = controller
    this.#leftovers = earlier ? 'possible' : 'none'
    this.#poll.start()
    if (images.success) {
      this.#showSignInStatus()
      await this.#runWhenReady()
    } else {
      this.#offer('pick', true)
      this.#showStatus({ kind: 'warn', text: `没有找到可上传的图片：${images.error}，可以点「自己选图片」手动指定。` })
    }
  }

  /** Shows the state of a letter that is being filed or was filed just now. Doesn't file it again. */
  async #showFiling(controller: DouyinReportController): Promise<void> {
    this.controller = controller
    this.isDone = false
    if (!controller.recorded) this.#poll.start()
    if (controller.running) this.#showStatus({ kind: 'info', text: '这份授权书正在填报，请稍候…' })
    else this.#showFiledStatus()
    await controller.running
  }

  /** Closes the panel. A run that has begun continues in the background, so that no letter is filed half. */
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
    this.#isRunDue = false
    void this.#readHistory()
    return controller
  }

  #showModal(opening: Run): void {
    this.#modal ??= new Modal({
      layer: 'modal',
      id: 'modal-douyin-report',
      content: () => filingPanel(this, this.#actions),
    })
    void this.#modal.open().then(() => opening.current && this.#stopWatching())
    this.webview.ensure()
  }

  #stopWatching(): void {
    this.#openings.cancel()
    this.#isRunDue = false
    this.#poll.stop()
  }

  /** Waits for the run of the earlier letter, then reloads the page unless its form is empty. */
  async #clearPage(earlier: DouyinReportController | null, opening: Run): Promise<void> {
    if (!earlier) return
    if (earlier.running) this.#showStatus({ kind: 'info', text: '上一份授权书还在填报，完成后自动继续…' })
    await earlier.running
    const page = this.webview.element?.state.trouble ? null : await earlier.refreshState()
    // An image may still appear after its upload has failed
    const isFresh = earlier.steps.upload.status === 'pending' && page?.success && page.pageReady && isEmptyForm(page)
    if (opening.current && !isFresh) await this.webview.loadAgain()
  }

  async #checkPage(): Promise<void> {
    const { controller } = this
    const page = await controller?.refreshState()
    if (!controller || !page || controller !== this.controller || !this.isOpen()) return
    // Changes of the page after a submission don't matter
    if (controller.isFiled) return
    if (controller.isInterrupted && !controller.running && !this.#isRunDue) this.#resume(controller, page)
    this.#reportNetwork(page)
    this.#reportUnusablePage(page)
    void this.#tryAutoRun(page)
  }

  /** Prepares another run after a reload or a sign-out. It begins when the form is ready and the user is signed in. */
  #resume(controller: DouyinReportController, page: ReportPageRead): void {
    this.#isRunDue = true
    if (this.#leftovers === 'none') this.#leftovers = 'possible'
    // Don't ask the user to go back: if the site is still processing the submission, the letter would be filed twice
    if (controller.isInDoubt(page)) return
    this.#showStatus(page.success && page.loginModalVisible ? signedOutStatus : leftStatus)
  }

  /** Runs the steps as soon as the page is ready, unless the letter was already filed. */
  async #runWhenReady(): Promise<void> {
    const { controller } = this
    // Before the run has ended, `isFiled` may still change
    await controller?.running
    if (!controller || controller !== this.controller || !this.isOpen()) return
    if (controller.isFiled) return this.#showFiledStatus()
    this.#isRunDue = controller.images.length > 0
    const page = await controller.refreshState()
    if (controller !== this.controller) return
    await this.#tryAutoRun(page)
    // The poll may have started the run
    await controller.running
  }

  async #tryAutoRun(page: ReportPageRead): Promise<void> {
    const { controller } = this
    if (showsSignOut(page)) this.#isSigningOut = false
    // Signing in may be impossible inside the launcher
    if (asksToSignIn(page)) this.#offer('browser', true)
    if (!this.#isRunDue || !controller) return
    // After a submission the site opens its list by itself, even while the form for the next letter is loading
    const isAstray = this.#leftovers === 'possible' && controller.isUntried && page.success && page.onListPage
    if (isAstray) return this.#clearLeftovers(controller, page)
    if (!isReady(page)) return
    if (this.#isSigningOut) return this.#showStatus(stillSignedInStatus)
    if (controller.isInDoubt(page)) return this.#showStatus(doubtStatus)
    this.#isRunDue = false
    const isClean = controller.isUploaded || isEmptyForm(page)
    if (this.#leftovers !== 'none' && !isClean) return this.#clearLeftovers(controller, page)
    this.#leftovers = 'none'
    this.#offer('browser', false)
    this.#offer('logout', true)
    this.#showStatus({
      kind: 'info',
      text: this.autoSubmit ? '正在上传素材，随后会自动提交…' : '正在为您上传形象素材…',
    })
    const result = await controller.runAutoSequence(() => this.autoSubmit)
    if (controller !== this.controller) return
    if (result.outcome === 'submitted') this.#showSubmitted()
    else if (!controller.recorded) this.#showStatus(statusAfter(result))
  }

  async #clearLeftovers(controller: DouyinReportController, page: ReportPageRead): Promise<void> {
    if (this.#leftovers === 'cleared') {
      controller.settleOn(page)
      return this.#showStatus(leftoverStatus)
    }
    this.#leftovers = 'cleared'
    this.#poll.stop()
    await this.webview.loadAgain()
    if (controller !== this.controller || !this.isOpen()) return
    this.#poll.start()
    await this.#runWhenReady()
  }

  /** Shows that the submission was recorded. The page may confirm it some time after the click. */
  #noteReceipt(controller: DouyinReportController, by: 'assistant' | 'user'): void {
    void this.#readHistory()
    if (controller !== this.controller) return
    this.#poll.stop()
    this.#offer('retry', false)
    if (by === 'assistant') this.#showSubmitted()
    else this.#showStatus(recordedStatus)
  }

  #showSubmitted(status = statusAfter({ outcome: 'submitted' })): void {
    this.isDone = true
    this.#offer('list', true)
    this.#showStatus(status)
  }

  #showFiledStatus(): void {
    const { upload, submit } = this.controller?.steps ?? noSteps
    if (upload.status === 'pending') this.#showStatus(filedBeforeStatus)
    else if (submit.status === 'done') this.#showSubmitted(filedStatus)
    else this.#showStatus(doubtStatus)
  }

  /** Shows once that Douyin can't be reached, and offers a retry until it can. */
  #reportNetwork(page: ReportPageRead): void {
    if (isOffline(page) && !this.offers.has('retry')) this.#showStatus(networkStatus)
    this.#offer('retry', isOffline(page))
  }

  /** Shows why the page can't be used, if this takes longer than loading normally does. */
  #reportUnusablePage(page: ReportPageRead): void {
    if (!this.#isRunDue) {
      this.#unusableSince = 0
    } else if (isOffline(page) || this.webview.element?.state.trouble) {
      // A message about this is already shown. Restart the timeout, so that the page gets its full time afterwards
      this.#unusableSince = Date.now()
    } else if (unusableReason(page)) {
      this.#unusableSince ||= Date.now()
      const isLong = Date.now() - this.#unusableSince >= UNUSABLE_PAGE_TIMEOUT_MS
      const blocked = statusAfter({ outcome: 'blocked', error: unusableReason(page) })
      if (isLong) this.#showStatus(this.controller?.isInDoubt(page) ? doubtStatus : blocked)
    } else if (this.#unusableSince) {
      this.#unusableSince = 0
      this.#showSignInStatus()
    }
  }

  #handleWebviewState(problem: ViewProblem | null): void {
    if (problem && !this.controller?.isFiled) {
      this.#offer('browser', true)
      this.#showStatus(problemStatus(problem))
      // `#reportUnusablePage` replaces this message when the page works again
      this.#unusableSince ||= Date.now()
    } else {
      this.#modal?.redraw()
    }
  }

  #showSignInStatus(): void {
    const problem = this.webview.element?.state.trouble
    this.#showStatus(problem ? problemStatus(problem) : signInStatus)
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
    this.#showStatus({ kind: 'info', text: `已选好 ${picked.files.length} 张图片，扫码登录后会自动上传。` })
    await this.#runWhenReady()
  }

  async #logout(): Promise<void> {
    const answer = await this.controller?.logout()
    if (!answer?.success) return showWarning(`退出登录失败：${answer?.error}`)
    this.isDone = false
    this.#isSigningOut = true
    if (this.isOpen()) this.#poll.start()
    this.#offer('logout', false)
    this.#showStatus({ kind: 'info', text: '已退出当前抖音账号，请在下方重新扫码登录。' })
    // The page of the previous account still looks signed in
    await this.webview.loadAgain()
    await this.#runWhenReady()
  }

  /** Files the letter again, after the user hasn't found it in the site's list. */
  async #fileAgain(): Promise<void> {
    this.controller?.startOver()
    this.#showStatus({ kind: 'info', text: '正在重新打开报备页…' })
    await this.webview.loadAgain()
    if (!this.isOpen()) return
    this.#poll.start()
    await this.#runWhenReady()
  }

  async #retryNetwork(): Promise<void> {
    this.#offer('retry', false)
    this.#showStatus({ kind: 'info', text: '正在重新连接抖音…' })
    await this.webview.loadAgain()
    const page = await this.controller?.refreshState()
    if (page && isOffline(page)) return this.#reportNetwork(page)
    this.#showStatus({ kind: 'info', text: '已重新连接，请在下方页面扫码登录。' })
    await this.#runWhenReady()
  }

  #offer(offer: Offer, isOffered: boolean): void {
    const others = [...this.offers].filter(other => other !== offer)
    this.offers = new Set(isOffered ? [...others, offer] : others)
    this.#modal?.redraw()
  }

  #showStatus(status: Status): void {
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
