import type { ViewPlace, ViewState } from '../../platform/shell/types.ts'
import type { Result } from '../../shared/results.ts'
import { positional } from './request.ts'

export type { Rectangle, ViewPlace, ViewProblem, ViewState } from '../../platform/shell/types.ts'

/** A web site that a page of the launcher shows. */
export interface WebSite {
  /** `persist:` and the name of the store that keeps the site's cookies and data between starts. */
  readonly partition: string
  readonly address: string
  /** Whether the site may ask for new windows. */
  readonly popups: boolean
}

export type WebViewEvent = { readonly id: number } & (
  | { readonly state: ViewState }
  | { /** Address for which the site wants a new window. */ readonly popup: string }
)

export const webViewRequests = {
  /** Opens a view, or answers the existing view of this `partition`. */
  webViewOpen: positional<[site: WebSite], Result & { readonly id?: number; readonly state?: ViewState }>(),
  webViewLoad: positional<[id: number, address: string], Result>(),
  webViewGo: positional<[id: number, where: 'back' | 'forward' | 'reload'], Result>(),
  /** Signs the user out of the site that this store belongs to, also while it is closed. */
  webViewDeleteCookies: positional<[partition: string], Result>(),
  /** Moves the site over this part of the page; null hides it. */
  webViewPlace: positional<[id: number, place: ViewPlace | null], Result>(),
  /** Takes a screenshot of the site, as a `data:` address. */
  webViewPicture: positional<[id: number], Result & { readonly picture?: string }>(),
  /** Repeats a click on the screenshot in the site itself, which comes to the front. */
  webViewClick: positional<[id: number, x: number, y: number], Result>(),
}
