import type { NavigationRules } from '../../platform/shell/types.ts'
import { refusesNavigation } from '../../platform/shell/views/navigation-rules.ts'
import { mainAddress } from './addresses.ts'

/** Where Douyin's filing page stands. */
const reportSite = new URL(mainAddress('filingOrigin') ?? 'https://filing.invalid')

export const REPORT_URL = new URL('/v/copyright', reportSite).href

export const ALLOWED_HOSTS: ReadonlySet<string> = new Set([reportSite.host])

/** The filing page leads hidden frames there again and again; Windows would ask the user for a program each time. */
export const REPORT_BLOCKED_SCHEMES: ReadonlySet<string> = new Set(['bytedance:'])

/** In force in every view from its first page on. */
export const navigationRules: NavigationRules = {
  refusedSchemes: [...REPORT_BLOCKED_SCHEMES],
  strictSites: [...ALLOWED_HOSTS].map(host => `${reportSite.protocol}//${host}`),
}

/** Whether a view that shows the first address must not follow the second. */
export function shouldBlockReportNavigation(shown: string, address: string): boolean {
  return refusesNavigation(navigationRules, shown, address)
}

/** Any page of the filing site. */
export function isStrictlyAllowedReportUrl(address: string): boolean {
  const url = URL.parse(address.trim())
  return url !== null && url.protocol === reportSite.protocol && ALLOWED_HOSTS.has(url.host)
}

/** Also for a view that has shown nothing yet. */
export function isAllowedReportUrl(address: string): boolean {
  return ['', 'about:blank'].includes(address.trim()) || isStrictlyAllowedReportUrl(address)
}
