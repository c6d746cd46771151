import type { NavigationRules } from '../types.ts'

/** Refuses scripts (`javascript:`), which would run in the shown page with its cookies. */
export function isWebAddress(address: string): boolean {
  return /^https?:/i.test(address)
}

/**
 * True when the rules forbid a page to open `address`. `shown` is the address that the view shows. The source of this
 * function also runs inside the site's pages, so it may use nothing from outside itself.
 */
export function refusesNavigation(rules: NavigationRules, shown: string, address: string): boolean {
  if (address === '' || address === 'about:blank' || /^https:/i.test(address)) return false
  const target = URL.parse(address)
  if (!target || rules.refusedSchemes.includes(target.protocol)) return true
  const site = URL.parse(shown.trim())
  if (!site || !rules.strictSites.includes(site.origin)) return false
  return target.protocol !== site.protocol || target.host !== site.host
}
