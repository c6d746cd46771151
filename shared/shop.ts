import type { Answer } from './results.ts'

/** A product as the shop describes it. The list of products contains fewer members than the details. */
export interface ShopProduct extends ProductPrices, ProductVideo {
  readonly product_id: string | number
  readonly product_name?: string
  readonly character_name?: string
  /** Text that is shown instead of the price. */
  readonly price_display?: string
  /** 1 when the model is sold to one buyer only. */
  readonly stock?: string | number
  /** True for models that are made to order. The user buys them from the makers directly. */
  readonly is_custom?: boolean
  readonly cover_url?: string
  readonly cover_small_url?: string
  readonly product_desc?: string
  readonly detail_images?: readonly string[]
}

/** Prices in yuan, as numbers or as texts. */
export interface ProductPrices {
  readonly product_price?: string | number
  readonly price?: string | number
  readonly authorization_price_mode?: string
  readonly authorization_platform_price?: string | number
  readonly authorization_price?: string | number
  readonly authorization_included_by_default?: string | number | boolean
}

/** Video of a product. Versions of the shop use different members for it. */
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
    /** HTML of a player, or its address. */
    readonly raw?: string
    readonly bvid?: string
  }
}

/** A paid order in the shop's list of purchases. */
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
  /** Platform for which the model is ordered: `other`, `抖音` or `TT语音`. */
  readonly platform: string
  readonly userEmail: string
  readonly streamerName: string
  readonly streamerId: string
  readonly partyName: string
}

export interface PaymentInfo {
  /** Platform that the order is for, if known. */
  readonly platform?: string
  /** Price in yuan that the order form has shown, if known. */
  readonly shownPrice?: number | null
  readonly payment_method: string
  /** Sum to pay, in yuan. */
  readonly amount?: string | number
  readonly pay_url?: string
  /** Address of a QR code image. May be a path on the shop's website. */
  readonly qrcode_url?: string
  readonly order_id?: string
  readonly out_trade_no?: string
  /** Identifies the payment when its state is requested. */
  readonly session_token: string
}

/** A paid order. Its number is needed to download the model. */
export interface PaidOrder {
  readonly order_id?: string
  readonly orderId?: string
  readonly out_trade_no?: string
}

/** `error`: the shop couldn't be asked. Any status except `paid` and `expired` counts as an open payment. */
export interface PaymentState {
  readonly success: boolean
  readonly status: string
  /** Missing when the order is paid but the shop gives no order number for the download. */
  readonly result?: PaidOrder & { readonly result?: PaidOrder }
  readonly error?: string
}

export interface ModelDownload {
  readonly productId: string | number
  readonly characterName: string
  readonly orderId: string
  readonly productName: string
  /** True when the order includes an authorisation letter. */
  readonly isDouyin: boolean
}

/** Cloud disk from which the user downloads a model themselves. */
export interface CloudDiskInfo {
  readonly download_type?: string
  readonly provider?: string
  readonly download_url?: string
  readonly file_name?: string
  readonly extract_code?: string
  readonly instructions?: string
}

/** Result of a download. With `download_info`, the user has to download the model from a cloud disk. */
export type ModelDelivery = Answer<CloudDiskInfo & { readonly download_info?: CloudDiskInfo }>

export type ProductList = Answer<{ readonly products: readonly ShopProduct[] }>
export type ProductDetail = Answer<{ readonly product: ShopProduct }>
export type PurchaseList = Answer<{ readonly purchases: readonly ShopPurchase[] }>
export type OrderCreated = Answer<{ readonly payment_info: PaymentInfo }>
export type OrderCodeSent = Answer<{ readonly captcha_id: string }>
