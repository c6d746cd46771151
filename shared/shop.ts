import type { Answer } from './results.ts'

/** A product as the shop describes it; the list knows less than the details. Only what is there is known. */
export interface ShopProduct extends ProductPrices, ProductVideo {
  readonly product_id: string | number
  readonly product_name?: string
  readonly character_name?: string
  /** A ready text, shown in place of the price. */
  readonly price_display?: string
  /** The number 1: sold to one buyer only. */
  readonly stock?: string | number
  /** Made to order, and bought by talking to its makers. */
  readonly is_custom?: boolean
  readonly cover_url?: string
  readonly cover_small_url?: string
  readonly product_desc?: string
  readonly detail_images?: readonly string[]
}

/** In yuan, as numbers or as texts of numbers. */
export interface ProductPrices {
  readonly product_price?: string | number
  readonly price?: string | number
  readonly authorization_price_mode?: string
  readonly authorization_platform_price?: string | number
  readonly authorization_price?: string | number
  readonly authorization_included_by_default?: string | number | boolean
}

/** Several generations of the shop have named the same things differently. */
export interface ProductVideo {
  readonly video_url?: string
  readonly videoUrl?: string
  readonly video?: string
  readonly preview_video_url?: string
  readonly previewVideoUrl?: string
  readonly video_path?: string
  readonly videoPath?: string
  readonly showcase_video_embed_url?: string
  readonly showcaseVideoEmbedUrl?: string
  readonly showcase_video_url?: string
  readonly showcaseVideoUrl?: string
  readonly showcase_video_bvid?: string
  readonly showcaseVideoBvid?: string
  readonly showcase_video?: {
    readonly embed_url?: string
    readonly embedUrl?: string
    /** Markup of a player, or its address. */
    readonly raw?: string
    readonly bvid?: string
  }
}

/** A paid order as the shop remembers it. */
export interface ShopPurchase {
  readonly product_id?: string | number
  readonly order_id?: string
  readonly out_trade_no?: string
  readonly character_name?: string
  readonly product_name?: string
  readonly paid_at?: string
}

export type PaymentMethod = 'alipay' | 'wechatpay'

export interface ShopOrder {
  readonly productId: string | number
  readonly paymentMethod: PaymentMethod
  /** `other`, `抖音` or `TT语音`. */
  readonly platform: string
  readonly userEmail: string
  readonly streamerName: string
  readonly streamerId: string
  readonly partyName: string
}

export interface PaymentInfo {
  readonly payment_method: string
  /** In yuan. */
  readonly amount?: string | number
  readonly pay_url?: string
  /** Picture of a QR code; may begin at the shop's web site. */
  readonly qrcode_url?: string
  readonly order_id?: string
  readonly out_trade_no?: string
  /** Names this payment in every question about it. */
  readonly session_token: string
}

/** What a payment brings; the order's number opens its download. */
export interface PaidOrder {
  readonly order_id?: string
  readonly orderId?: string
  readonly out_trade_no?: string
}

/** `error`: nobody knows; ask again. Anything but `paid` and `expired` is a payment that is still open. */
export interface PaymentState {
  readonly success: boolean
  readonly status: string
  /** Absent when the shop has the money but gives no credential for the download. */
  readonly result?: PaidOrder & { readonly result?: PaidOrder }
  readonly error?: string
}

export interface ModelDownload {
  readonly productId: string | number
  readonly characterName: string
  readonly orderId: string
  readonly productName: string
  /** The order came with an authorisation letter. */
  readonly isDouyin: boolean
}

/** Where the user fetches a model by hand. */
export interface CloudDiskInfo {
  readonly download_type?: string
  readonly provider?: string
  readonly download_url?: string
  readonly file_name?: string
  readonly extract_code?: string
  readonly instructions?: string
}

/** The model lies in the VTube Studio folder, or waits on a cloud disk. */
export type ModelDelivery = Answer<CloudDiskInfo & { readonly download_info?: CloudDiskInfo }>

export type ProductList = Answer<{ readonly products: readonly ShopProduct[] }>
export type ProductDetail = Answer<{ readonly product: ShopProduct }>
export type PurchaseList = Answer<{ readonly purchases: readonly ShopPurchase[] }>
export type OrderCreated = Answer<{ readonly payment_info: PaymentInfo }>
export type OrderCodeSent = Answer<{ readonly captcha_id: string }>
