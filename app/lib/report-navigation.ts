import type { NavigationRules } from '../../platform/shell/types.ts'
import { refusesNavigation } from '../../platform/shell/views/navigation-rules.ts'
import { mainAddress } from './addresses.ts'

/** Site with Douyin's filing page. */
const reportSite = new URL(mainAddress('filingOrigin') ?? 'https://filing.invalid')

export const REPORT_URL = new URL('/v/copyright', reportSite).href

export const ALLOWED_HOSTS: ReadonlySet<string> = new Set([reportSite.host])

/** Schemes that the filing page opens in hidden frames. Windows would ask the user for a program each time. */
export const REPORT_BLOCKED_SCHEMES: ReadonlySet<string> = new Set(['bytedance:'])

/** Navigation rules for all web views. They apply from the first page on. */
export const navigationRules: NavigationRules = {
  refusedSchemes: [...REPORT_BLOCKED_SCHEMES],
  strictSites: [...ALLOWED_HOSTS].map(host => `${reportSite.protocol}//${host}`),
}

/** True when a web view that shows `shown` must not open `address`. */
export function shouldBlockReportNavigation(shown: string, address: string): boolean {
  return refusesNavigation(navigationRules, shown, address)
}

/** True for every page of the filing site. */
export function isStrictlyAllowedReportUrl(address: string): boolean {
  const url = URL.parse(address.trim())
  return url !== null && url.protocol === reportSite.protocol && ALLOWED_HOSTS.has(url.host)
}

/** True for the filing site, and for a web view that hasn't shown a page yet. */
export function isAllowedReportUrl(address: string): boolean {
  return ['', 'about:blank'].includes(address.trim()) || isStrictlyAllowedReportUrl(address)
}
