import type { ProductVideo, ShopProduct } from '../../../../shared/shop.ts'
import { addresses, isSet } from '../../config/addresses.ts'

/** What the details of a product play: a site's own player, or the video itself. */
export type ShowcaseMedia = { readonly type: 'embed' | 'video'; readonly url: string } | null

export function resolveProductShowcaseMedia(product: ShopProduct): ShowcaseMedia {
  const player = resolveProductVideoEmbedUrl(product)
  if (player) return { type: 'embed', url: player }
  const url = resolveProductVideoUrl(product)
  return url ? { type: 'video', url } : null
}

/** Where the product names no video that can be reached, the shop keeps it under the product's number. */
export function resolveProductVideoUrl(product: ShopProduct): string {
  const video = videoMembers.map(member => product[member]).find(Boolean) ?? ''
  const address = cleaned(video)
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

/** Address of an outside player; empty when there is none that a page may show. */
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

/** Whole addresses, and those that begin at the shop. Anything else gives an empty text. */
export function normalizeExternalUrl(text: string): string {
  const address = cleaned(text)
  if (/^https?:\/\//i.test(address)) return address
  if (address.startsWith('//')) return `https:${address}`
  return address.startsWith('/') ? addresses.shopWebOrigin + address : ''
}

/** Where the product's picture may be, the best place first. */
export function coverAddresses(product: ShopProduct): readonly string[] {
  const small = shopFile(product, 'cover_small.jpg', addresses.shopWebOrigin)
  return [product.cover_url || product.cover_small_url || shopFile(product, 'cover.png'), small].filter(Boolean)
}

function shopFile({ product_id }: ShopProduct, name: string, origin = addresses.shopFileOrigin): string {
  const id = String(product_id || '').trim()
  return id && `${origin}/webdata/products/${encodeURIComponent(id)}/${name}`
}

/** Addresses come out of Windows paths and of markup. */
function cleaned(text: string): string {
  return text.trim().replace(/&amp;/gi, '&').replaceAll('\\', '/')
}
