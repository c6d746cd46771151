/*
 * Checks the shop's answers at run time and gives them the types shared with the rest of the
 * program. An annotated schema must produce its shared type, so the compiler reports one that no
 * longer fits. The loose schemas keep unlisted members, while the plain ones used for offers drop
 * them. Different spellings of a member are passed on side by side, not merged.
 */
import * as v from 'valibot'
import type { FreeCampaign } from '../../shared/free-models.ts'
import { listOf } from '../../shared/outside-records.ts'
import type { CloudDiskInfo, PaidOrder, PaymentInfo, ShopProduct, ShopPurchase } from '../../shared/shop.ts'
import { optional, orderNumber, text, textOrNumber } from '../services/shapes.ts'

/** Schemas for the shop's answers. Members that are not listed here are passed on unchanged. */

const maybeText = optional(v.string())
/**
 * Serves for stock counts and campaign ids as well as money: a member that may be text, a number
 * or absent.
 */
const price = optional(textOrNumber)

/**
 * `product_id` is the one member that isn't optional, so a product without it is refused.
 */
export const product: v.GenericSchema<unknown, ShopProduct> = v.looseObject({
  product_id: textOrNumber,
  product_name: maybeText,
  character_name: maybeText,
  price_display: maybeText,
  stock: price,
  is_custom: optional(v.boolean()),
  cover_url: maybeText,
  cover_small_url: maybeText,
  product_desc: maybeText,
  detail_images: optional(v.array(v.string())),
  product_price: price,
  price,
  authorization_price_mode: maybeText,
  authorization_platform_price: price,
  authorization_price: price,
  authorization_included_by_default: optional(v.union([textOrNumber, v.boolean()])),
  video_url: maybeText,
  videoUrl: maybeText,
  video: maybeText,
  preview_video_url: maybeText,
  previewVideoUrl: maybeText,
  video_path: maybeText,
  videoPath: maybeText,
  showcase_video_embed_url: maybeText,
  showcaseVideoEmbedUrl: maybeText,
  showcase_video_url: maybeText,
  showcaseVideoUrl: maybeText,
  showcase_video_bvid: maybeText,
  showcaseVideoBvid: maybeText,
  showcase_video: optional(
    v.looseObject({ embed_url: maybeText, embedUrl: maybeText, raw: maybeText, bvid: maybeText }),
  ),
})

export const purchase: v.GenericSchema<unknown, ShopPurchase> = v.looseObject({
  product_id: optional(textOrNumber),
  order_id: orderNumber,
  out_trade_no: orderNumber,
  character_name: maybeText,
  product_name: maybeText,
  paid_at: maybeText,
})

export const paymentInfo: v.GenericSchema<unknown, PaymentInfo> = v.looseObject({
  payment_method: text,
  amount: price,
  pay_url: maybeText,
  qrcode_url: maybeText,
  order_id: orderNumber,
  out_trade_no: orderNumber,
  session_token: text,
})

export const paidOrder: v.GenericSchema<unknown, PaidOrder> = v.looseObject({
  order_id: orderNumber,
  orderId: orderNumber,
  out_trade_no: orderNumber,
})

export const campaign: v.GenericSchema<unknown, FreeCampaign> = v.looseObject({
  campaign_id: price,
  id: price,
  character_name: maybeText,
  product_name: maybeText,
  product_id: price,
  free_until: maybeText,
  free_end_date: maybeText,
  cover_url: maybeText,
  cover_small_path: maybeText,
  file_size: optional(v.number()),
  lock_expressions: optional(v.boolean()),
  activation_price: price,
})

/**
 * A size of 0 is refused: `deliverModel` divides by the size to get a percentage. The hash may be
 * in upper case, since `isInstalled` lowers it before comparing.
 */
const file = v.object({
  url: text,
  size: v.pipe(v.number(), v.integer(), v.minValue(1)),
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/i)),
  file_name: text,
})

/**
 * `offer` tries `file` first: an answer with both members yields the file, and one with an
 * unusable `file` can still yield the cloud disk. Even an empty object passes here, so the link
 * may be missing.
 */
const cloudDisk: v.GenericSchema<unknown, CloudDiskInfo> = v.object({
  provider: maybeText,
  download_url: maybeText,
  file_name: maybeText,
  extract_code: maybeText,
  instructions: maybeText,
})

/** The shop offers a model as a file with its SHA-256, or as a link to a cloud disk. */
export const offer = v.union([v.object({ file }), v.object({ cloud_disk: cloudDisk })])

/** Drops entries that don't fit the schema, but refuses an answer without a list. */
export function list<Entry>(entry: v.GenericSchema<unknown, Entry>) {
  // Entries are first taken as unknown, because `v.array(entry)` would refuse the whole answer for
  // a single bad one.
  return v.pipe(v.array(v.unknown()), listOf(entry))
}
