/*
 * Checks which address a user is sent to for a marketplace page, with and without a ticket. The
 * service gets its ticket request through the constructor, so each test passes in its own stub,
 * and the mocked modules supply just the marketplace's origin and the language.
 */
import { expect, it, vi } from 'vitest'

vi.mock('../config/addresses.ts', () => ({ addresses: { shopWebOrigin: 'https://market.example' } }))
vi.mock('./api-service.ts', () => ({ apiService: {} }))
vi.mock('./i18n.ts', () => ({ i18n: { getLanguage: () => 'zh-CN' } }))
/**
 * Imported after the mocks, because the module builds a service from `apiService` as it loads.
 */
const { WebsiteAuthService } = await import('./website-auth.ts')

const ticketPath = '/api/v1/auth/webview-login/consume?ticket=1'

// A ticket on another host keeps only its path and query, so user, port and hash are dropped. A
// page on the marketplace's own host changes only its scheme and keeps port 8080.
it.each([
  [
    'moves a ticket to the marketplace',
    `http://user:x@10.0.0.7:8080${ticketPath}#x`,
    `https://market.example${ticketPath}`,
  ],
  ['closes an open line', 'http://market.example:8080/ai/?a=1#b', 'https://market.example:8080/ai/?a=1#b'],
  ['leaves this computer alone', 'http://localhost:3000/ai/', 'http://localhost:3000/ai/'],
  ['leaves alone what is no address', 'market', 'market'],
])('the address of a web site with sign-in: %s', (_case, redirect, expected) => {
  expect(new WebsiteAuthService({ accountWebviewTicket: vi.fn() }).normalizeRedirectUrl(redirect)).toBe(expected)
})

it('recognises an address that signs the user in', () => {
  const service = new WebsiteAuthService({ accountWebviewTicket: vi.fn() })
  expect(
    [`https://market.example${ticketPath}`, 'https://market.example/ai/'].map(url => service.holdsTicket(url)),
  ).toEqual([true, false])
})

it.each([
  ['a refusal', async () => ({ success: false, error: 'signed out' })],
  ['a ticket without an address', async () => ({ success: true, redirect_url: '' })],
  [
    'a failure',
    async () => {
      throw new Error('no service')
    },
  ],
])('a web site opens for a guest when the sign-in ends with %s', async (_case, accountWebviewTicket) => {
  const service = new WebsiteAuthService({ accountWebviewTicket } as never)
  const target = 'https://market.example/ai/'
  // Whatever goes wrong, the call resolves to the target itself and never rejects.
  expect(await service.resolveAuthenticatedWebsiteUrl(target, { purpose: 'webview_sso' })).toBe(target)
})
