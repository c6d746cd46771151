import type { ProductVideo, ShopProduct } from '../../../../shared/shop.ts'
import { addresses, isSet } from '../../config/addresses.ts'

/** Video in the product details: a video site's player, or a video file. */
export type ShowcaseMedia = { readonly type: 'embed' | 'video'; readonly url: string } | null

export function resolveProductShowcaseMedia(product: ShopProduct): ShowcaseMedia {
  const player = resolveProductVideoEmbedUrl(product)
  if (player) return { type: 'embed', url: player }
  const url = resolveProductVideoUrl(product)
  return url ? { type: 'video', url } : null
}

/** Returns the address of the product's video: the one in its record, or else the shop's default address. */
export function resolveProductVideoUrl(product: ShopProduct): string {
  const video = videoMembers.map(member => product[member]).find(Boolean) ?? ''
  const address = cleanAddress(video)
  const inShop = /^(?:webdata|uploads|static|media)\//i.test(address) ? `/${address}` : address
  return normalizeExternalUrl(inShop) || shopFile(product, 'video.mp4')
}

const videoMembers = [
  'video_url',
  'videoUrl',
  'video',
  'preview_video_url',
  'previewVideoUrl',
  'video_path',
  'videoPath',
] as const satisfies readonly (keyof ProductVideo)[]

/** Returns the address of a video site's player. Empty when the product has none, or one that isn't HTTP. */
export function resolveProductVideoEmbedUrl(product: ProductVideo): string {
  const address = URL.parse(normalizeExternalUrl(playerOf(product)))
  return address && ['http:', 'https:'].includes(address.protocol) ? address.href : ''
}

function playerOf(product: ProductVideo): string {
  const showcase = product.showcase_video ?? {}
  const address =
    product.showcase_video_embed_url || product.showcaseVideoEmbedUrl || showcase.embed_url || showcase.embedUrl
  if (address) return address
  const player = product.showcase_video_url || product.showcaseVideoUrl || showcase.raw || ''
  const source = /src=(["'])(.*?)\1/i.exec(player)?.[2] ?? player
  if (source) return source
  const id = product.showcase_video_bvid || product.showcaseVideoBvid || showcase.bvid
  return id && isSet(addresses.videoPlayer) ? `${addresses.videoPlayer}?bvid=${encodeURIComponent(id.trim())}&p=1` : ''
}

/** Returns full addresses, and completes absolute paths with the shop's address. Empty for other texts. */
export function normalizeExternalUrl(text: string): string {
  const address = cleanAddress(text)
  if (/^https?:\/\//i.test(address)) return address
  if (address.startsWith('//')) return `https:${address}`
  return address.startsWith('/') ? addresses.shopWebOrigin + address : ''
}

/** Returns the addresses at which the product's cover may be found, the best one first. */
export function coverAddresses(product: ShopProduct): readonly string[] {
  const small = shopFile(product, 'cover_small.jpg', addresses.shopWebOrigin)
  return [product.cover_url || product.cover_small_url || shopFile(product, 'cover.png'), small].filter(Boolean)
}

function shopFile({ product_id }: ShopProduct, name: string, origin = addresses.shopFileOrigin): string {
  const id = String(product_id || '').trim()
  return id && `${origin}/webdata/products/${encodeURIComponent(id)}/${name}`
}

/** Cleans up addresses from the shop, which may contain backslashes and `&amp;`. */
function cleanAddress(text: string): string {
  return text.trim().replace(/&amp;/gi, '&').replaceAll('\\', '/')
}
