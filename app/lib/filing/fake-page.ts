import path from 'node:path'
import type { Cookie } from '../../../platform/shell/types.ts'
import type { PageReading } from './page-scripts.ts'

export const signedIn: readonly Cookie[] = [{ name: 'sessionid', value: 'x', domain: '.douyin.example' }]

/** A form with a ticked box and one image, ready to be submitted. */
export const completeForm: PageReading = {
  url: 'https://creator.douyin.example/v/copyright',
  title: '创作者服务',
  loadedAt: 1,
  isLoaded: true,
  isSettled: true,
  loginModalVisible: false,
  headerLoginVisible: false,
  fileInputCount: 1,
  uploadedImages: 1,
  uploadErrorText: '',
  commitmentChecked: true,
  submitFound: true,
  submitDisabled: false,
  isSubmitPressed: false,
  results: ['审核通过后即可开播'],
  onListPage: false,
  filings: null,
}

/** Simulates the web view with the filing page. */
export class FakePage {
  readonly id = 7
  reading: PageReading = completeForm
  cookieJar = signedIn
  /** Entries in the site's list of filings. */
  filings: readonly string[] | null = ['春樱 2026-11-08 审核中', '夏柠 2026-06-21 审核通过']
  /** True when the page is left before a click reaches it. */
  isLeaving = false
  /** Clicks and files that the page has received. */
  events: string[] = []
  /** Simulates the page's reaction to a click or a file. */
  onEvent = (_act: string): void => {}

  get state() {
    return { address: this.reading.url }
  }

  change(change: Partial<PageReading>): void {
    this.reading = { ...this.reading, ...change }
  }

  async evaluate(source: string): Promise<unknown> {
    const { url } = this.reading
    if (source.includes('function readFilings')) return { ok: true, url, found: this.filings }
    if (source.includes('function readPage')) return { ok: true, url, found: this.reading }
    if (source.includes('function markSubmit')) return { ok: true, url, found: { disabled: false } }
    return { ok: true, url, found: { x: 10, y: 20 } }
  }

  async cookies(): Promise<readonly Cookie[]> {
    return this.cookieJar
  }

  async click(x: number, y: number): Promise<boolean> {
    if (this.isLeaving) return false
    this.#record(`click ${x} ${y}`)
    return true
  }

  async setFiles(_selector: string, [file = '']: readonly string[]): Promise<boolean> {
    this.#record(`file ${path.basename(file)}`)
    return true
  }

  #record(event: string): void {
    this.events.push(event)
    this.onEvent(event)
  }
}
