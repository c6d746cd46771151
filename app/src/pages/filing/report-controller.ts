import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { ReportImageFile, ReportPageRead, ReportPageState } from '../../../../shared/filing.ts'
import { failure, type Result } from '../../../../shared/results.ts'
import { apiService } from '../../services/api-service.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import { type FiledLetter, isSameLetter, lastFilingTime, SUBMIT_WATCH_MAX_MS, storeFiling } from './filed-letters.ts'
import { noSteps, type Step, type StepId, type Steps, stepsOnPage } from './steps.ts'

export interface FilingOwner {
  /** Returns the id of the web view with the filing page. Rejects when there is none. */
  getWebContentsId(): Promise<number>
  onStep(): void
  /** Called when a submission was recorded. `by` is who has clicked the submit button. */
  onRecorded(by: 'assistant' | 'user'): void
}

/** `marked`: the submit button is highlighted for the user. `clicked`: the page hasn't confirmed the submission yet. */
export type RunResult =
  | { readonly outcome: 'submitted' | 'clicked' | 'marked' }
  | { readonly outcome: 'blocked'; readonly error: string }
  | { readonly outcome: 'stopped'; readonly stage: StepId; readonly error: string }

/** Files one letter on the filing page, step by step, and stops at the first failure. Never rejects. */
export class DouyinReportController {
  steps: Steps = noSteps
  images: readonly ReportImageFile[] = []
  /** Folder with the letter's images. Empty when unknown. */
  folder = ''
  recorded = false
  /** True when the page was reloaded or the account has changed since the last run. */
  isInterrupted = false
  /** `loadedAt` of the page on which the last run has worked. Null before the first run. */
  #lastRunPage: number | null = null
  /** True once the form could be submitted. A submission that the site shows belongs to this letter then. */
  #canBeSubmitted = false
  /** Time at which the launcher first knew that the letter was submitted; 0 before. */
  #filedAt: number
  #hasClicked = false
  #watchedUntil = 0
  readonly letter: FiledLetter
  readonly #owner: FilingOwner
  readonly #running = new SingleFlight<RunResult>()
  readonly #recording = new SingleFlight<void>()

  constructor(letter: FiledLetter, owner: FilingOwner) {
    this.letter = letter
    this.#filedAt = lastFilingTime(letter)
    this.#owner = owner
  }

  /** Promise of the run in progress, if any. */
  get running(): Promise<RunResult> | undefined {
    return this.#running.current
  }

  /** True when the assistant or the user has submitted the letter. Another run would file it twice. */
  get isFiled(): boolean {
    return this.#filedAt > 0
  }

  /** True before the assistant has run for this letter. */
  get isUntried(): boolean {
    return this.#lastRunPage === null
  }

  get isUploaded(): boolean {
    return this.steps.upload.status === 'done'
  }

  /** True while this letter is being filed, and for ten minutes afterwards. */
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

  /** Reads the page and updates the steps. Records the submission once the page confirms it. */
  async refreshState(): Promise<ReportPageRead> {
    const page = await this.#withPage(id => apiService.douyinReportState(id))
    if (!page.success) return { success: false, error: page.error || '读取页面状态失败' }
    if (page.submitted && this.#canBeSubmitted) {
      if (this.steps.submit.status !== 'done') this.#setStep('submit', 'done', '页面已显示提交结果')
      this.#storeFiled()
      if (Date.now() < this.#watchedUntil) await this.recordSubmission(page.submitSuccessText)
    } else if (page.ok && !this.isFiled) {
      const isSame = page.pageReady && page.loggedIn && !page.loginModalVisible && page.loadedAt === this.#lastRunPage
      this.isInterrupted ||= this.#lastRunPage !== null && !isSame
      if (this.running) return page
      this.steps = stepsOnPage(this.steps, this.images.length, page)
      this.#owner.onStep()
    }
    return page
  }

  /** Takes the current page as known, so that only another page or account counts as an interruption. */
  settleOn(page: ReportPageRead): void {
    this.isInterrupted = false
    this.#lastRunPage = page.success ? page.loadedAt : 0
  }

  /** True when the user may have submitted the letter and the page doesn't show whether they have. */
  isInDoubt(page: ReportPageRead): boolean {
    return this.#canBeSubmitted && page.success && page.submitted === null
  }

  /** Runs all steps. Reads `autoSubmit` right before the last click, so that the user can change it until then. */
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

  /** Signs the current account out of the site, so that the letter can be filed for another one. */
  async logout(): Promise<Result> {
    const answer = await this.#withPage(id => apiService.douyinReportLogout(id))
    if (!answer.success) return answer
    this.#setStep('login', 'active', '已退出，请重新扫码登录')
    // The running steps still belong to the previous account
    await this.running
    this.startOver()
    return answer
  }

  /** Resets the filing, because the letter wasn't submitted, or was for another account. */
  startOver(): void {
    this.recorded = false
    this.#filedAt = 0
    storeFiling(this.letter, 0)
    this.#hasClicked = false
    this.#canBeSubmitted = false
    this.#watchedUntil = 0
    this.#setStep('upload', 'pending', '')
    this.#setStep('commitment', 'pending', '')
    this.#setStep('submit', 'pending', '')
  }

  /** Records the submission once. If that fails, the next `refreshState` tries again. */
  recordSubmission(note: string): Promise<void> {
    return this.#recording.run(async () => {
      if (this.recorded) return
      const images = this.images.map(({ name }) => name)
      const answer = await apiService.douyinReportRecord({ ...this.letter, images, note })
      if (!answer.success) return console.warn('[DouyinReport] 记录失败:', answer.error)
      const by = this.#hasClicked ? 'assistant' : 'user'
      this.recorded = true
      this.#storeFiled()
      this.#setStep('submit', 'done', '报备已提交 ✅')
      showSuccess('抖音报备已提交，等平台审核通过就可以开播了 ✅')
      this.#owner.onRecorded(by)
    })
  }

  #storeFiled(): void {
    if (this.isFiled) return
    this.#filedAt = Date.now()
    storeFiling(this.letter, this.#filedAt)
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
    const answer = await this.#withPage(id => apiService.douyinReportUploadImages({ webContentsId: id, files }))
    if (!answer.success) {
      await this.refreshState()
      return this.#stop('upload', answer.error || '上传失败')
    }
    this.#canBeSubmitted = true
    this.#setStep('upload', 'done', `已上传 ${answer.uploaded}/${answer.total} 张`)
    return null
  }

  async #checkCommitment(): Promise<RunResult | null> {
    this.#setStep('commitment', 'active', '正在勾选承诺…')
    const answer = await this.#withPage(id => apiService.douyinReportCheckCommitment(id))
    if (answer.success) {
      this.#setStep('commitment', 'done', answer.alreadyChecked ? '已是勾选状态' : '已勾选')
      return null
    }
    const error = answer.error || '勾选承诺失败'
    const filed = await this.#findSubmissionByUser()
    if (filed) return filed
    if (this.isInterrupted) return this.#stop('commitment', error)
    showWarning(`自动勾选承诺失败：${error}，请手动勾选后提交`)
    await this.#highlightSubmit()
    return this.#stop('commitment', error)
  }

  async #clickSubmit(): Promise<RunResult> {
    this.#setStep('submit', 'active', '正在提交…')
    // Store it before the click: the launcher may be closed before the answer comes
    storeFiling(this.letter, Date.now())
    const answer = await this.#withPage(id => apiService.douyinReportClickSubmit(id))
    if (answer.success) {
      this.#storeFiled()
      this.#hasClicked = true
      this.#watchedUntil = Date.now() + SUBMIT_WATCH_MAX_MS
      const isDone = 'alreadySubmitted' in answer || answer.submitted
      this.#setStep('submit', isDone ? 'done' : 'active', isDone ? '已提交 ✅' : '已点击「提交」，等待页面结果…')
      if (isDone) await this.recordSubmission(answer.evidence)
      return { outcome: isDone ? 'submitted' : 'clicked' }
    }
    const filed = await this.#findSubmissionByUser()
    if (filed) return filed
    if (!this.isFiled) storeFiling(this.letter, 0)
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

  /** Returns how the run ends if the user has submitted the letter before the assistant could, or may have. */
  async #findSubmissionByUser(): Promise<RunResult | null> {
    const page = await this.refreshState()
    if (page.success && page.submitted) {
      await this.recordSubmission(page.submitSuccessText)
      return { outcome: 'submitted' }
    }
    if (!this.isInDoubt(page)) return null
    // A later opening must not file the letter again
    storeFiling(this.letter, Date.now())
    this.#watchedUntil = Date.now() + SUBMIT_WATCH_MAX_MS
    this.#setStep('submit', 'active', '等待页面结果…')
    return { outcome: 'clicked' }
  }

  async #leaveSubmitToUser(): Promise<RunResult> {
    const error = await this.#highlightSubmit()
    if (!error) {
      this.#watchedUntil = Date.now() + SUBMIT_WATCH_MAX_MS
      return { outcome: 'marked' }
    }
    const filed = await this.#findSubmissionByUser()
    if (filed) return filed
    showWarning('没能自动标记提交按钮，请手动找到「提交」按钮点击')
    return { outcome: 'stopped', stage: 'submit', error }
  }

  /** Highlights the submit button. Returns why that has failed, or an empty text. */
  async #highlightSubmit(): Promise<string> {
    const answer = await this.#withPage(id => apiService.douyinReportHighlightSubmit(id))
    const error = answer.success ? '' : answer.error || '高亮提交按钮失败'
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
    this.#owner.onStep()
  }

  async #withPage<Answer>(work: (webContentsId: number) => Promise<Answer>) {
    try {
      return await work(await this.#owner.getWebContentsId())
    } catch (error) {
      return failure(error)
    }
  }
}

/** Returns why images can't be uploaded now, or an empty text. Without a network all other checks fail, too. */
export function uploadBlockReason(page: ReportPageState): string {
  if (page.network?.reachable === false) {
    return '连不上抖音服务器，网页没能正常打开。如果您看到过「是否允许Tavrin启动器访问网络」的提示，请选择「允许访问」；也可以检查杀毒软件 / Windows 防火墙有没有拦截启动器联网，放行后点「网络已放行，重试」'
  }
  if (page.onListPage) return '现在显示的是历史报备记录，返回报备页面后会自动继续'
  if (!page.pageReady) return '报备页面还没加载完成，请稍后再试'
  if (page.loginModalVisible || !page.loggedIn) return '还没登录抖音，请先扫码登录'
  return page.uploadInputReady ? '' : '页面上找不到上传控件（抖音可能已改版），请手动上传'
}
