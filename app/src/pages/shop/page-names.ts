import { ShopPage, shopPage } from './shop-page.ts'
import { isAuthorizationPlatform, priceModeOf, pricingOf, requiresAuthorizationInfo } from './shop-pricing.ts'
import { ShopStreamerIdVerifier, ShopStreamerIdVerifyContract } from './shop-streamer-id-verify.ts'

/** Publishes these names for the browser console and for other programs. The launcher's own code uses imports. */
Object.assign(globalThis, {
  ShopAuthorizationPricing: Object.freeze({
    LEGACY_MODE: 'legacy_multiplier',
    CUSTOM_MODE: 'custom',
    UNIFIED_MODE: 'unified',
    normalizeMode: priceModeOf,
    isAuthorizationPlatform,
    resolve: pricingOf,
    requiresAuthorizationInfo,
  }),
  ShopPage,
  ShopStreamerIdVerifier,
  ShopStreamerIdVerifyContract,
  shopPage,
})
