import type { WebView } from '../../../platform/shell/types.ts'
import { evaluateInPage, type FilingView } from './filing-view.ts'
import { type PageReading, readFilings, readPage } from './page-scripts.ts'
import { type Filings, isSamePage, keepsForm, verdictOf } from './proof.ts'

/** Time for which the site's list is reused after it was read. */
const listCacheMs = 15_000

const watches = new WeakMap<WebView, SubmissionWatch>()

export function watchOf(filing: FilingView): SubmissionWatch {
  const watch = watches.get(filing.view) ?? new SubmissionWatch(filing)
  watches.set(filing.view, watch)
  return watch
}

/** Compares what the site shows before and after a submission, to find out whether the letter was submitted. */
class SubmissionWatch {
  readonly #filing: FilingView
  /** Number of images that the page itself contains, such as samples. Null until the page has settled. */
  #ownImages: number | null = null
  #filingsBefore: Promise<Filings> | null = null
  /** The page when the form was ready to be submitted. */
  #form: PageReading | null = null
  #isClicked = false
  #confirmation = ''
  #lastListRead: { readonly page: PageReading; readonly until: number; readonly filings: Promise<Filings> } | null =
    null

  constructor(filing: FilingView) {
    this.#filing = filing
  }

  /** Begins with a new letter and forgets earlier submissions. Call it before the first image is uploaded. */
  async begin(): Promise<void> {
    this.#ownImages = (await evaluateInPage(this.#filing, readPage)).uploadedImages
    this.#filingsBefore = this.#readFilings()
    this.#form = null
    this.#isClicked = false
    this.#confirmation = ''
    this.#lastListRead = null
  }

  /** Remembers the form with its images. From the last image on, the user can submit it. */
  async rememberForm(): Promise<void> {
    const page = await evaluateInPage(this.#filing, readPage)
    // The user may have submitted the form already, and the page shows the result instead
    if (!this.#form || keepsForm(this.#form, page)) this.#form = page
  }

  /** Prepares the proof of a submission. Call it before the assistant clicks, or asks the user to. */
  async expectClick(): Promise<void> {
    await this.rememberForm()
    this.#filingsBefore ??= this.#readFilings()
    await this.#filingsBefore
  }

  /** Records the assistant's click. The site's list is read 3 seconds later at the earliest. */
  noteClick(): void {
    this.#isClicked = true
    if (this.#form) this.#lastListRead = { page: this.#form, until: Date.now() + 3000, filings: Promise.resolve(null) }
  }

  /** Returns whether the letter has been submitted, as far as this and earlier readings of the page show it. */
  async checkSubmission(reading: PageReading) {
    const now = { ...reading, isSubmitPressed: reading.isSubmitPressed || this.#isClicked }
    if (now.isLoaded && now.isSettled) this.#ownImages ??= now.uploadedImages
    const uploadedImages = Math.max(0, now.uploadedImages - (this.#ownImages ?? now.uploadedImages))
    const before = this.#form
    if (!before) return { uploadedImages }
    const [filingsBefore, filingsNow] = [await this.#filingsBefore, await this.#filingsNow(before, now)]
    const {
      isSubmitted,
      confirmation: said,
      proof,
    } = verdictOf({ before, now, confirmation: this.#confirmation, filingsBefore, filingsNow })
    this.#confirmation ||= said
    return { uploadedImages, submitted: isSubmitted, submitSuccessText: proof }
  }

  /** Reads the site's list of filings, but only when the form itself doesn't show whether the letter was submitted. */
  async #filingsNow(form: PageReading, now: PageReading): Promise<Filings> {
    if (now.onListPage) return now.filings
    if (now.loginModalVisible || (keepsForm(form, now) && !now.isSubmitPressed)) return null
    const last = this.#lastListRead
    if (last && isSamePage(last.page, now) && Date.now() < last.until) return last.filings
    this.#lastListRead = { page: now, until: Date.now() + listCacheMs, filings: this.#readFilings() }
    return this.#lastListRead.filings
  }

  #readFilings(): Promise<Filings> {
    return evaluateInPage(this.#filing, readFilings).catch(() => null)
  }
}
