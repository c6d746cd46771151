import type { ViewPlace, ViewState } from '../../platform/shell/types.ts'
import type { Result } from '../../shared/results.ts'
import { positional } from './request.ts'

export type { Rectangle, ViewPlace, ViewState, ViewTrouble } from '../../platform/shell/types.ts'

/** A foreign site that a page of the launcher shows. */
export interface WebSite {
  /** `persist:` and the name of the store that keeps its cookies and data between starts. */
  readonly partition: string
  readonly address: string
  /** Whether it may ask for new windows. */
  readonly popups: boolean
}

export type WebViewNews = { readonly id: number } & (
  | { readonly state: ViewState }
  | { /** The site wants a new window for this address. */ readonly popup: string }
)

export const webViewRequests = {
  /** A store has one view; asked again, it answers the one that is there. */
  webViewOpen: positional<[site: WebSite], Result & { readonly id?: number; readonly state?: ViewState }>(),
  webViewLoad: positional<[id: number, address: string], Result>(),
  webViewGo: positional<[id: number, where: 'back' | 'forward' | 'reload'], Result>(),
  /** Lays the site over this part of the page; null takes it away. */
  webViewPlace: positional<[id: number, place: ViewPlace | null], Result>(),
  /** What the site shows, as a `data:` address. */
  webViewPicture: positional<[id: number], Result & { readonly picture?: string }>(),
  /** A click that fell on the picture; the site comes to the front and gets it. */
  webViewClick: positional<[id: number, x: number, y: number], Result>(),
}
