import { errorText } from '../../../shared/results.ts'
import { isSecure } from '../../../shared/secure-address.ts'
import { addresses } from '../config/addresses.ts'
import { type ApiService, apiService } from './api-service.ts'
import { i18n } from './i18n.ts'

export interface WebsiteSignIn {
  /** What the signed-in page is for. */
  readonly purpose: string
  readonly locale?: string
}

const signInPath = '/api/v1/auth/webview-login/consume'

/** Lets the marketplace's pages know the launcher's account. */
export class WebsiteAuthService {
  readonly apiService: Pick<ApiService, 'accountWebviewTicket'>

  constructor(api: Pick<ApiService, 'accountWebviewTicket'>) {
    this.apiService = api
  }

  /** An address that signs the user in, once, and leads on to the target; the target itself when there is none. */
  async resolveAuthenticatedWebsiteUrl(targetUrl: string, { purpose, locale }: WebsiteSignIn): Promise<string> {
    if (!targetUrl) return targetUrl
    try {
      const request = { targetUrl, purpose, locale: locale ?? i18n.getLanguage() }
      const ticket = await this.apiService.accountWebviewTicket(request)
      if (ticket.success && ticket.redirect_url) return this.normalizeRedirectUrl(ticket.redirect_url)
    } catch (error) {
      console.warn('[WebsiteAuth] webview SSO fallback:', errorText(error))
    }
    return targetUrl
  }

  /** A ticket signs in whoever has it, so an address with one is not for the user's screen, which others may see. */
  holdsTicket(url: string): boolean {
    return url.includes(signInPath)
  }

  /** The ticket is good on the marketplace's own host only, and never goes over an open line. */
  normalizeRedirectUrl(url: string): string {
    const address = URL.parse(url)
    if (!address) return url
    const marketplace = new URL(addresses.shopWebOrigin)
    if (this.holdsTicket(address.pathname) && address.hostname !== marketplace.hostname) {
      return `${marketplace.origin}${address.pathname}${address.search}`
    }
    return isSecure(address) ? url : url.replace(/^http:/i, 'https:')
  }
}

export const websiteAuthService = new WebsiteAuthService(apiService)
Object.assign(globalThis, { WebsiteAuthService, websiteAuthService })
