import type { Answer, Refused } from './results.ts'

/** What the filing page shows, and whether somebody is signed in there. */
export interface ReportPageState {
  /** Its scripts could read the page. */
  readonly ok: boolean
  readonly error: string | null
  readonly url: string
  readonly title: string
  /** Another number is another page, also at the same address; 0 when it could not be read. */
  readonly loadedAt: number
  readonly pageReady: boolean
  readonly loginModalVisible: boolean
  /** The page's head offers to sign in. */
  readonly headerLoginVisible: boolean
  readonly loggedIn: boolean
  readonly loginSignal: 'cookie' | 'page' | 'none'
  /** Their names, never their values. */
  readonly sessionCookies: readonly string[]
  readonly uploadInputReady: boolean
  readonly fileInputCount: number
  /** Since the assistant has begun. */
  readonly uploadedImages: number
  readonly uploadErrorText: string
  /** Asked only when the page looks broken. */
  readonly network: Reachability | null
  /** Null when there is no box; missing when the page could not be read. */
  readonly commitmentChecked?: boolean | null
  readonly submitFound: boolean
  readonly submitDisabled?: boolean | null
  /** What proves the submission. */
  readonly submitSuccessText: string
  readonly onListPage: boolean
  /** The site shows that the letter was submitted. Null when it may have been, and nobody can tell. */
  readonly submitted: boolean | null
}

export type Reachability =
  { readonly reachable: true; readonly status: number } | { readonly reachable: false; readonly error: string }

export type ReportPageRead = (ReportPageState & { readonly success: true }) | Refused

/** A picture that may go to the filing page. */
export interface ReportImageFile {
  readonly path: string
  readonly name: string
  readonly size: number
  readonly mtimeMs: number
}

export type ReportImages = Answer<{
  /** Empty for pictures that the user has picked. */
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

/** One letter that was filed. */
export interface ReportHistoryEntry {
  /** ISO 8601, in UTC. */
  readonly time: string
  readonly characterName: string
  readonly orderId: string
  readonly images: readonly string[]
  readonly status: 'submitted'
  /** What the page said. */
  readonly note: string
}

export type ReportReceipt = Partial<Pick<ReportHistoryEntry, 'characterName' | 'orderId' | 'images' | 'note'>>

export type ReportRecorded = Answer<{ readonly entry: ReportHistoryEntry }>

export type ReportHistory = Answer & { readonly entries: readonly ReportHistoryEntry[] }
