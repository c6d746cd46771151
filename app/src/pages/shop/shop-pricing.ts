import type { ProductPrices } from '../../../../shared/shop.ts'

export type PriceMode = 'legacy_multiplier' | 'custom' | 'unified'

export interface Pricing {
  readonly mode: PriceMode
  /** For a platform without an authorisation letter. */
  readonly basePrice: number
  /** For a platform with one. */
  readonly authorizationPrice: number
  readonly extraPrice: number
  /** Every order comes with a letter, whatever the platform. */
  readonly includesAuthorization: boolean
}

const platformsWithLetter = ['douyin', 'ttyuyin', '抖音', 'tt语音']

export function priceModeOf(value: unknown): PriceMode {
  const mode = String(value || '')
    .trim()
    .toLowerCase()
  return mode === 'unified' || mode === 'custom' ? mode : 'legacy_multiplier'
}

export function isAuthorizationPlatform(platform: string | undefined): boolean {
  return platformsWithLetter.includes((platform ?? '').trim().toLowerCase())
}

/** What an order will cost on each platform. The shop itself sets the sum; this tells the buyer beforehand. */
export function pricingOf(product: ProductPrices = {}): Pricing {
  const mode = priceModeOf(product.authorization_price_mode)
  const basePrice = moneyIn(product.product_price ?? product.price) ?? 0
  if (mode === 'unified') {
    const includesAuthorization = product.authorization_included_by_default !== false
    return { mode, basePrice, authorizationPrice: basePrice, extraPrice: 0, includesAuthorization }
  }
  // A price that is missing or damaged never makes the letter free
  const ownPrice = moneyIn(product.authorization_platform_price) || moneyIn(product.authorization_price)
  const authorizationPrice = (mode === 'custom' && ownPrice) || 2 * basePrice
  return {
    mode,
    basePrice,
    authorizationPrice,
    extraPrice: authorizationPrice - basePrice,
    includesAuthorization: false,
  }
}

export function requiresAuthorizationInfo(product: ProductPrices, platform: string): boolean {
  return isAuthorizationPlatform(platform) || pricingOf(product).includesAuthorization
}

/** Null for what is no amount of money. */
function moneyIn(value: unknown): number | null {
  const amount = Number(value)
  return Number.isFinite(amount) && amount >= 0 ? amount : null
}

export function yuan(amount: unknown): string {
  const number = Number(amount || 0)
  return `¥${(Number.isFinite(number) ? number : 0).toFixed(2)}`
}

/** As the list and the details show it. */
export function getPriceDisplay({ price_display, product_price }: ProductPrices & { price_display?: string }): string {
  return price_display || yuan(product_price)
}
