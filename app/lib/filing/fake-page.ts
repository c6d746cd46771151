import path from 'node:path'
import type { Cookie } from '../../../platform/shell/types.ts'
import type { PageReading } from './page-scripts.ts'

export const signedIn: readonly Cookie[] = [{ name: 'sessionid', value: 'x', domain: '.douyin.example' }]

/** A form with a ticked box and one picture, ready to be submitted. */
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

/** The filing page in a view, for tests. */
export class FakePage {
  readonly id = 7
  reading: PageReading = completeForm
  cookieJar = signedIn
  /** The site's list, as a frame in the page shows it. */
  filings: readonly string[] | null = ['春樱 2026-11-08 审核中', '夏柠 2026-06-21 审核通过']
  /** It goes away while the mouse is on its way. */
  isLeaving = false
  /** What was done to the page. */
  acts: string[] = []
  /** What the page does when it gets a file, or a click. */
  onAct = (_act: string): void => {}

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
    this.#act(`click ${x} ${y}`)
    return true
  }

  async setFiles(_selector: string, [file = '']: readonly string[]): Promise<boolean> {
    this.#act(`file ${path.basename(file)}`)
    return true
  }

  #act(act: string): void {
    this.acts.push(act)
    this.onAct(act)
  }
}
