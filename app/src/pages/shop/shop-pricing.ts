import type { ProductPrices } from '../../../../shared/shop.ts'

export type PriceMode = 'legacy_multiplier' | 'custom' | 'unified'

export interface Pricing {
  readonly mode: PriceMode
  /** Price for platforms that need no authorisation letter. */
  readonly basePrice: number
  /** Price for platforms that need an authorisation letter. */
  readonly authorizationPrice: number
  readonly extraPrice: number
  /** True when every order includes a letter, whatever the platform. */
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

/** Calculates an order's price on each platform, for display only: the shop itself decides the price. */
export function pricingOf(product: ProductPrices = {}): Pricing {
  const mode = priceModeOf(product.authorization_price_mode)
  const basePrice = readPrice(product.product_price ?? product.price) ?? 0
  if (mode === 'unified') {
    const includesAuthorization = product.authorization_included_by_default !== false
    return { mode, basePrice, authorizationPrice: basePrice, extraPrice: 0, includesAuthorization }
  }
  // Without a valid price of its own, a letter costs as much as in the legacy mode, so that it is never free by mistake
  const ownPrice = readPrice(product.authorization_platform_price) || readPrice(product.authorization_price)
  const authorizationPrice = (mode === 'custom' && ownPrice) || 2 * basePrice
  return {
    mode,
    basePrice,
    authorizationPrice,
    extraPrice: authorizationPrice - basePrice,
    includesAuthorization: false,
  }
}

/** Returns the price on a platform. Null when the shop's price can't be read. */
export function priceOn(product: ProductPrices, platform: string): number | null {
  const { basePrice, authorizationPrice } = pricingOf(product)
  const price = isAuthorizationPlatform(platform) ? authorizationPrice : basePrice
  // 0 also stands for an unreadable price
  return price || readPrice(product.product_price ?? product.price)
}

export function requiresAuthorizationInfo(product: ProductPrices, platform: string): boolean {
  return isAuthorizationPlatform(platform) || pricingOf(product).includesAuthorization
}

/** Reads a price from the shop. Null when it is missing, isn't a number or is negative. */
function readPrice(value: unknown): number | null {
  const amount = String(value ?? '').trim() === '' ? Number.NaN : Number(value)
  return Number.isFinite(amount) && amount >= 0 ? amount : null
}

/** True for an amount of zero, which no payment app accepts. */
export function isFree(amount: unknown): boolean {
  return readPrice(amount) === 0
}

/** Formats an amount. Empty when it can't be read: a wrong amount would be worse than none. */
export function yuan(value: unknown): string {
  const amount = readPrice(value)
  return amount === null ? '' : `¥${amount.toFixed(2)}`
}

export function getPriceDisplay({ price_display, product_price }: ProductPrices & { price_display?: string }): string {
  return price_display || yuan(product_price)
}
