import { errorText } from '../../../shared/results.ts'
import { isSecure } from '../../../shared/secure-address.ts'
import { addresses } from '../config/addresses.ts'
import { type ApiService, apiService } from './api-service.ts'
import { i18n } from './i18n.ts'

export interface WebsiteSignIn {
  /** Reason for the sign-in, which the marketplace requires, such as `webview_sso`. */
  readonly purpose: string
  readonly locale?: string
}

const signInPath = '/api/v1/auth/webview-login/consume'

/** Signs the user in to pages of the marketplace. */
export class WebsiteAuthService {
  readonly apiService: Pick<ApiService, 'accountWebviewTicket'>

  constructor(api: Pick<ApiService, 'accountWebviewTicket'>) {
    this.apiService = api
  }

  /**
   * Returns an address that signs the user in once and leads to `targetUrl`. Without a ticket, returns `targetUrl`
   * itself.
   */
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

  /**
   * True for an address that signs in whoever opens it. Never show such an address: viewers may see the user's screen.
   */
  holdsTicket(url: string): boolean {
    return url.includes(signInPath)
  }

  /** Sends a ticket only to the marketplace's own host, and only over HTTPS. */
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
