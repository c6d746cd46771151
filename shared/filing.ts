import type { Answer, Refused } from './results.ts'

/** State of the filing page and of the user's sign-in there. */
export interface ReportPageState {
  /** True when the page could be read. */
  readonly ok: boolean
  readonly error: string | null
  readonly url: string
  readonly title: string
  /** Time at which the page was loaded, which identifies one load of it. 0 when it couldn't be read. */
  readonly loadedAt: number
  readonly pageReady: boolean
  readonly loginModalVisible: boolean
  /** True when the page's header shows a sign-in button. */
  readonly headerLoginVisible: boolean
  readonly loggedIn: boolean
  readonly loginSignal: 'cookie' | 'page' | 'none'
  /** Names of the sign-in cookies, never their values. */
  readonly sessionCookies: readonly string[]
  readonly uploadInputReady: boolean
  readonly fileInputCount: number
  /** Images added since the upload began. Samples that the page contains don't count. */
  readonly uploadedImages: number
  readonly uploadErrorText: string
  /** Result of the network check. Null unless the page looks broken. */
  readonly network: Reachability | null
  /** Null when the page has no checkbox, undefined when it couldn't be read. */
  readonly commitmentChecked?: boolean | null
  readonly submitFound: boolean
  readonly submitDisabled?: boolean | null
  /** Text on the page, or in its list of filings, that proves the submission. */
  readonly submitSuccessText: string
  readonly onListPage: boolean
  /** True when the site shows that the letter was submitted. Null when it may have been, but isn't shown. */
  readonly submitted: boolean | null
}

export type Reachability =
  { readonly reachable: true; readonly status: number } | { readonly reachable: false; readonly error: string }

export type ReportPageRead = (ReportPageState & { readonly success: true }) | Refused

/** An image that may be uploaded to the filing page. */
export interface ReportImageFile {
  readonly path: string
  readonly name: string
  readonly size: number
  readonly mtimeMs: number
}

export type ReportImages = Answer<{
  /** Empty for images that the user has picked. */
  readonly folder: string
  readonly files: readonly ReportImageFile[]
}> & { readonly canceled?: true }

export type ImagesUploaded =
  | { readonly success: true; readonly uploaded: number; readonly total: number; readonly files: readonly string[] }
  | (Refused & { readonly uploaded?: number; readonly total?: number })

export type CommitmentChecked = Answer<{ readonly checked: true; readonly alreadyChecked?: true }>

export type SubmitMarked = Answer<{ readonly disabled: boolean }>

export type SubmitClicked = Answer<
  | { readonly alreadySubmitted: true; readonly evidence: string }
  | { readonly submitted: boolean; readonly evidence: string; readonly uploadedImages: number }
>

/** Receipt of a submitted letter. */
export interface ReportHistoryEntry {
  /** Time of the submission in ISO 8601 format, in UTC. */
  readonly time: string
  readonly characterName: string
  readonly orderId: string
  readonly images: readonly string[]
  readonly status: 'submitted'
  /** The page's confirmation. */
  readonly note: string
}

export type ReportReceipt = Partial<Pick<ReportHistoryEntry, 'characterName' | 'orderId' | 'images' | 'note'>>

export type ReportRecorded = Answer<{ readonly entry: ReportHistoryEntry }>

export type ReportHistory = Answer & { readonly entries: readonly ReportHistoryEntry[] }
