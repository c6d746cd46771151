import type { WebView } from '../../../platform/shell/types.ts'
import { evaluateInPage, type FilingView } from './filing-view.ts'
import { type PageReading, readFilings, readPage } from './page-scripts.ts'
import { type Filings, isSamePage, keepsForm, verdictOf } from './proof.ts'

/** So long one look into the list is good for. */
const listCacheMs = 15_000

const watches = new WeakMap<WebView, SubmissionWatch>()

export function watchOf(filing: FilingView): SubmissionWatch {
  const watch = watches.get(filing.view) ?? new SubmissionWatch(filing)
  watches.set(filing.view, watch)
  return watch
}

/** What the site showed before a letter was submitted, and what it has shown since. */
class SubmissionWatch {
  readonly #filing: FilingView
  /** Those that the page brings along, such as samples. Null until it has come to rest. */
  #ownPictures: number | null = null
  #filingsBefore: Promise<Filings> | null = null
  /** The form since somebody may submit it. */
  #form: PageReading | null = null
  #isClicked = false
  #said = ''
  #lastLook: { readonly page: PageReading; readonly until: number; readonly filings: Promise<Filings> } | null = null

  constructor(filing: FilingView) {
    this.#filing = filing
  }

  /** Before the first picture goes to the form. What was submitted earlier is forgotten. */
  async begin(): Promise<void> {
    this.#ownPictures = (await evaluateInPage(this.#filing, readPage)).uploadedImages
    this.#filingsBefore = this.#readFilings()
    this.#form = null
    this.#isClicked = false
    this.#said = ''
    this.#lastLook = null
  }

  /** Somebody may submit from now on. */
  async expectClick(): Promise<void> {
    this.#form = await evaluateInPage(this.#filing, readPage)
    this.#filingsBefore ??= this.#readFilings()
    await this.#filingsBefore
  }

  /** The site gets a moment to take the filing. */
  noteClick(): void {
    this.#isClicked = true
    if (this.#form) this.#lastLook = { page: this.#form, until: Date.now() + 3000, filings: Promise.resolve(null) }
  }

  async judge(now: PageReading) {
    if (now.isLoaded && now.isSettled) this.#ownPictures ??= now.uploadedImages
    const uploadedImages = Math.max(0, now.uploadedImages - (this.#ownPictures ?? now.uploadedImages))
    const before = this.#form
    if (!before) return { uploadedImages }
    const [filingsBefore, filingsNow] = [await this.#filingsBefore, await this.#filingsNow(before, now)]
    const { isSubmitted, said, proof } = verdictOf({ before, now, said: this.#said, filingsBefore, filingsNow })
    this.#said ||= said
    return { uploadedImages, submitted: isSubmitted, submitSuccessText: proof }
  }

  /** Asks the site only when the form itself can't tell. */
  async #filingsNow(form: PageReading, now: PageReading): Promise<Filings> {
    if (now.onListPage) return now.filings
    const isClicked = this.#isClicked || now.isSubmitPressed
    if (now.loginModalVisible || (keepsForm(form, now) && !isClicked)) return null
    const last = this.#lastLook
    if (last && isSamePage(last.page, now) && Date.now() < last.until) return last.filings
    this.#lastLook = { page: now, until: Date.now() + listCacheMs, filings: this.#readFilings() }
    return this.#lastLook.filings
  }

  #readFilings(): Promise<Filings> {
    return evaluateInPage(this.#filing, readFilings).catch(() => null)
  }
}
