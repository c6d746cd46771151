import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { ReportImageFile, ReportPageRead, ReportPageState } from '../../../../shared/filing.ts'
import { failure, type Result } from '../../../../shared/results.ts'
import { apiService } from '../../services/api-service.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import { type FiledLetter, isSameLetter, lastFilingOf, noteFiling, SUBMIT_WATCH_MAX_MS } from './filed-letters.ts'
import { noSteps, type Step, type StepId, type Steps, stepsOnPage } from './steps.ts'

export interface FilingSurroundings {
  /** Of the view with the filing page. Fails when there is none. */
  getWebContentsId(): Promise<number>
  onStep(): void
  /** There is a receipt, for the assistant's own click or for the user's. */
  onRecorded(by: 'assistant' | 'user'): void
}

/** `marked`: the rest is the user's. `clicked`: the page has not said yet what came of it. */
export type RunResult =
  | { readonly outcome: 'submitted' | 'clicked' | 'marked' }
  | { readonly outcome: 'blocked'; readonly error: string }
  | { readonly outcome: 'stopped'; readonly stage: StepId; readonly error: string }

/** Takes one letter through the steps on the filing page, and stops at the first that fails. Nothing here rejects. */
export class DouyinReportController {
  steps: Steps = noSteps
  images: readonly ReportImageFile[] = []
  /** Where the pictures lie; empty when that is not known. */
  folder = ''
  recorded = false
  /** The page, or who is signed in there, has changed since the run began: it may have to go on. */
  isInterrupted = false
  /** The page of the last run. */
  #ranOn: number | null = null
  /** Somebody could submit, so that a submission that the site shows is this letter's. */
  #isHandedOver = false
  /** When it was first known that the letter is submitted; 0 before. */
  #filedAt: number
  #hasClicked = false
  #watchedUntil = 0
  readonly letter: FiledLetter
  readonly #surroundings: FilingSurroundings
  readonly #running = new SingleFlight<RunResult>()
  readonly #recording = new SingleFlight<void>()

  constructor(letter: FiledLetter, surroundings: FilingSurroundings) {
    this.letter = letter
    this.#filedAt = lastFilingOf(letter)
    this.#surroundings = surroundings
  }

  /** The run that is on its way. */
  get running(): Promise<RunResult> | undefined {
    return this.#running.current
  }

  /** Submitted, by whomever. Another run would file the letter twice. */
  get isFiled(): boolean {
    return this.#filedAt > 0
  }

  /** No page has been worked on for this letter yet. */
  get isUntried(): boolean {
    return this.#ranOn === null
  }

  get isUploaded(): boolean {
    return this.steps.upload.status === 'done'
  }

  /** Being filed, or filed just now: whoever asks for this letter again wants to see what came of it. */
  isAtWorkOn(letter: FiledLetter): boolean {
    const isBusy = this.running !== undefined || Date.now() < this.#filedAt + SUBMIT_WATCH_MAX_MS
    return isBusy && isSameLetter(this.letter, letter)
  }

  setImages(files: readonly ReportImageFile[], folder: string): void {
    this.images = files
    this.folder = folder || this.folder
    this.#setStep('images', 'done', `已准备 ${files.length} 张图`)
  }

  async loadImages(folder: string): Promise<Result> {
    this.#setStep('images', 'active', '正在查找授权书图片…')
    const { characterName } = this.letter
    const found = await apiService.douyinReportListImages({ folder, characterName })
    if (found.success && found.files.length > 0) {
      this.setImages(found.files, found.folder)
      return { success: true }
    }
    const error = found.error || '没有找到可上传的图片'
    this.#setStep('images', 'failed', error)
    return { success: false, error }
  }

  /** Also notes the receipt, once the page shows what came of the submission. */
  async refreshState(): Promise<ReportPageRead> {
    const page = await this.#onPage(id => apiService.douyinReportState(id))
    if (!page.success) return { success: false, error: page.error || '读取页面状态失败' }
    if (page.submitted && this.#isHandedOver) {
      if (this.steps.submit.status !== 'done') this.#setStep('submit', 'done', '页面已显示提交结果')
      this.#noteFiled()
      if (Date.now() < this.#watchedUntil) await this.recordSubmission(page.submitSuccessText)
    } else if (page.ok && !this.isFiled) {
      const isSame = page.pageReady && page.loggedIn && !page.loginModalVisible && page.loadedAt === this.#ranOn
      this.isInterrupted ||= this.#ranOn !== null && !isSame
      if (this.running) return page
      this.steps = stepsOnPage(this.steps, this.images.length, page)
      this.#surroundings.onStep()
    }
    return page
  }

  /** What this page shows is known: only another one is news. */
  settleOn(page: ReportPageRead): void {
    this.isInterrupted = false
    this.#ranOn = page.success ? page.loadedAt : 0
  }

  /** The user may have submitted the letter, and nobody can tell. */
  isInDoubt(page: ReportPageRead): boolean {
    return this.#isHandedOver && page.success && page.submitted === null
  }

  /** The user may change their mind about the last click until it comes. */
  runAutoSequence(autoSubmit: () => boolean): Promise<RunResult> {
    return this.#running.run(async () => {
      const error = await this.#findObstacle()
      if (error) {
        this.#setStep('upload', 'active', error)
        return { outcome: 'blocked', error }
      }
      return (
        (this.isUploaded ? null : await this.#upload()) ??
        (await this.#checkCommitment()) ??
        (autoSubmit() ? this.#clickSubmit() : this.#leaveSubmitToUser())
      )
    })
  }

  /** Signs out whoever uses the page now. The letter can then be filed for somebody else. */
  async logout(): Promise<Result> {
    const answer = await this.#onPage(id => apiService.douyinReportLogout(id))
    if (!answer.success) return answer
    this.#setStep('login', 'active', '已退出，请重新扫码登录')
    // it still speaks of the account before
    await this.running
    this.startOver()
    return answer
  }

  /** The letter was not submitted, or for somebody else. */
  startOver(): void {
    this.recorded = false
    this.#filedAt = 0
    noteFiling(this.letter, 0)
    this.#hasClicked = false
    this.#isHandedOver = false
    this.#watchedUntil = 0
    this.#setStep('upload', 'pending', '')
    this.#setStep('commitment', 'pending', '')
    this.#setStep('submit', 'pending', '')
  }

  /** Once for each filing. Where it could not be written, the next look at the page tries again. */
  recordSubmission(note: string): Promise<void> {
    return this.#recording.run(async () => {
      if (this.recorded) return
      const images = this.images.map(({ name }) => name)
      const answer = await apiService.douyinReportRecord({ ...this.letter, images, note })
      if (!answer.success) return console.warn('[DouyinReport] 记录失败:', answer.error)
      const by = this.#hasClicked ? 'assistant' : 'user'
      this.recorded = true
      this.#noteFiled()
      this.#setStep('submit', 'done', '报备已提交 ✅')
      showSuccess('抖音报备已提交，等平台审核通过就可以开播了 ✅')
      this.#surroundings.onRecorded(by)
    })
  }

  #noteFiled(): void {
    if (this.isFiled) return
    this.#filedAt = Date.now()
    noteFiling(this.letter, this.#filedAt)
  }

  async #findObstacle(): Promise<string> {
    if (!this.isUploaded) this.#setStep('upload', 'active', '正在检查页面…')
    const page = await this.refreshState()
    this.settleOn(page)
    return page.success ? uploadBlockReason(page) : (page.error ?? '')
  }

  async #upload(): Promise<RunResult | null> {
    this.#setStep('upload', 'active', `正在上传 ${this.images.length} 张图…`)
    const files = this.images.map(({ path }) => path)
    const answer = await this.#onPage(id => apiService.douyinReportUploadImages({ webContentsId: id, files }))
    if (!answer.success) {
      await this.refreshState()
      return this.#stop('upload', answer.error || '上传失败')
    }
    this.#setStep('upload', 'done', `已上传 ${answer.uploaded}/${answer.total} 张`)
    return null
  }

  async #checkCommitment(): Promise<RunResult | null> {
    this.#setStep('commitment', 'active', '正在勾选承诺…')
    const answer = await this.#onPage(id => apiService.douyinReportCheckCommitment(id))
    if (answer.success) {
      this.#setStep('commitment', 'done', answer.alreadyChecked ? '已是勾选状态' : '已勾选')
      return null
    }
    const error = answer.error || '勾选承诺失败'
    await this.refreshState()
    if (this.isInterrupted) return this.#stop('commitment', error)
    showWarning(`自动勾选承诺失败：${error}，请手动勾选后提交`)
    await this.#highlightSubmit()
    return this.#stop('commitment', error)
  }

  async #clickSubmit(): Promise<RunResult> {
    this.#setStep('submit', 'active', '正在提交…')
    // before the click, for the launcher may be closed before its answer
    noteFiling(this.letter, Date.now())
    this.#isHandedOver = true
    const answer = await this.#onPage(id => apiService.douyinReportClickSubmit(id))
    if (answer.success) {
      this.#noteFiled()
      this.#hasClicked = true
      this.#watchedUntil = Date.now() + SUBMIT_WATCH_MAX_MS
      const isDone = 'alreadySubmitted' in answer || answer.submitted
      this.#setStep('submit', isDone ? 'done' : 'active', isDone ? '已提交 ✅' : '已点击「提交」，等待页面结果…')
      if (isDone) await this.recordSubmission(answer.evidence)
      return { outcome: isDone ? 'submitted' : 'clicked' }
    }
    const page = await this.refreshState()
    if (page.success && page.submitted) {
      // the user was faster
      await this.recordSubmission(page.submitSuccessText)
      return { outcome: 'submitted' }
    }
    if (!this.isFiled) noteFiling(this.letter, 0)
    const error = answer.error || '自动提交失败'
    if (this.isInterrupted) return this.#stop('submit', error)
    const isMarked = (await this.#highlightSubmit()) === ''
    showWarning(
      isMarked
        ? `自动提交没成功：${error}，已把「提交」按钮标出来，请您点击一下`
        : `自动提交没成功：${error}，请手动找到「提交」按钮点击`,
    )
    return { outcome: 'stopped', stage: 'submit', error }
  }

  async #leaveSubmitToUser(): Promise<RunResult> {
    const error = await this.#highlightSubmit()
    if (!error) {
      this.#watchedUntil = Date.now() + SUBMIT_WATCH_MAX_MS
      return { outcome: 'marked' }
    }
    showWarning('没能自动标记提交按钮，请手动找到「提交」按钮点击')
    return { outcome: 'stopped', stage: 'submit', error }
  }

  /** Gives the reason when the button could not be marked. */
  async #highlightSubmit(): Promise<string> {
    const answer = await this.#onPage(id => apiService.douyinReportHighlightSubmit(id))
    const error = answer.success ? '' : answer.error || '高亮提交按钮失败'
    this.#isHandedOver = true
    const isIncomplete = answer.success && answer.disabled
    const advice = isIncomplete
      ? '页面还有必填项没满足，请补齐后自行点击「提交」'
      : '红框按钮就是「提交」，请您自行点击'
    this.#setStep('submit', 'active', error || advice)
    return error
  }

  #stop(stage: StepId, error: string): RunResult {
    this.#setStep(stage, 'failed', error)
    return { outcome: 'stopped', stage, error }
  }

  #setStep(id: StepId, status: Step['status'], detail: string): void {
    this.steps = { ...this.steps, [id]: { status, detail } }
    this.#surroundings.onStep()
  }

  async #onPage<Answer>(work: (webContentsId: number) => Promise<Answer>) {
    try {
      return await work(await this.#surroundings.getWebContentsId())
    } catch (error) {
      return failure(error)
    }
  }
}

/** Why nothing can be uploaded now. The network comes first: without it the page looks as if it had been rebuilt. */
export function uploadBlockReason(page: ReportPageState): string {
  if (page.network?.reachable === false) {
    return '连不上抖音服务器，网页没能正常打开。如果您看到过「是否允许Tavrin启动器访问网络」的提示，请选择「允许访问」；也可以检查杀毒软件 / Windows 防火墙有没有拦截启动器联网，放行后点「网络已放行，重试」'
  }
  if (page.onListPage) return '现在显示的是历史报备记录，返回报备页面后会自动继续'
  if (!page.pageReady) return '报备页面还没加载完成，请稍后再试'
  if (page.loginModalVisible || !page.loggedIn) return '还没登录抖音，请先扫码登录'
  return page.uploadInputReady ? '' : '页面上找不到上传控件（抖音可能已改版），请手动上传'
}
