/** Where the pages of foreign sites may lead. */
export interface NavigationRules {
  /** Schemes that no program takes, such as `bytedance:`. */
  readonly refusedSchemes: readonly string[]
  /** Origins whose pages follow only `https:` addresses and those of their own site. */
  readonly strictSites: readonly string[]
}

/**
 * `from` is the address that the view shows. The text of this function also runs inside the site's pages, so it may use
 * nothing from outside itself.
 */
export function refusesNavigation(rules: NavigationRules, from: string, to: string): boolean {
  if (to === '' || to === 'about:blank' || /^https:/i.test(to)) return false
  const target = URL.parse(to)
  if (!target || rules.refusedSchemes.includes(target.protocol)) return true
  const site = URL.parse(from.trim())
  if (!site || !rules.strictSites.includes(site.origin)) return false
  return target.protocol !== site.protocol || target.host !== site.host
}
