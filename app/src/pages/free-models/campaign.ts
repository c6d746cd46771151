import type { FreeCampaign } from '../../../../shared/free-models.ts'
import { addresses } from '../../config/addresses.ts'
import { i18n } from '../../services/i18n.ts'
import { purchaseOf } from '../shop/purchase-records.ts'

const hourMs = 60 * 60 * 1000

export function campaignId({ campaign_id, id }: FreeCampaign): string | number {
  return campaign_id ?? id ?? ''
}

export function campaignTitle({ character_name, product_name }: FreeCampaign): string {
  return character_name || product_name || ''
}

export function lastFreeDay({ free_until, free_end_date }: FreeCampaign): string {
  return free_until || free_end_date || ''
}

/** Returns whether the model is still free, until the end of the last day. An unreadable date counts as active. */
export function getCampaignStatus(campaign: FreeCampaign, now = Date.now()): 'active' | 'expired' {
  return now > endOf(campaign) ? 'expired' : 'active'
}

/** Returns how the user can get the model. A bought model isn't offered for free, since it contains more. */
export function offerOf(campaign: FreeCampaign): 'bought' | 'active' | 'expired' {
  const { product_id = '' } = campaign
  return purchaseOf(product_id) ? 'bought' : getCampaignStatus(campaign)
}

/** Describes how long the model is still free. Empty when the campaign is over or its end is unknown. */
export function getCountdown(campaign: FreeCampaign, now = Date.now()): string {
  const left = endOf(campaign) - now
  if (!(left > 0)) return ''
  const hours = Math.floor(left / hourMs)
  return hours < 24
    ? i18n.t('freeModels.hoursLeft', { hours })
    : i18n.t('freeModels.daysLeft', { days: Math.floor(hours / 24), hours: hours % 24 })
}

function endOf(campaign: FreeCampaign): number {
  return new Date(`${lastFreeDay(campaign)}T23:59:59`).getTime()
}

export function getCoverUrl({ cover_url, cover_small_path, product_id }: FreeCampaign): string {
  if (cover_url) return cover_url
  if (cover_small_path) return new URL(cover_small_path, `${addresses.shopWebOrigin}/`).href
  return `${addresses.shopFileOrigin}/webdata/products/${product_id}/cover.png`
}

export function priceText({ activation_price }: FreeCampaign): string {
  return `¥${activation_price ?? i18n.t('freeModels.usualPrice')}`
}
