import { renderSVG } from 'uqr'
import type { PaymentInfo } from '../../../../shared/shop.ts'
import { addresses } from '../../config/addresses.ts'

/**
 * Address of the picture that the buyer's phone reads; empty without one. Alipay's is drawn here: whoever draws a
 * payment code decides where the money goes.
 */
export function paymentCode({ payment_method, pay_url, qrcode_url = '' }: PaymentInfo): string {
  if (payment_method === 'alipay') return pay_url ? drawnCode(pay_url) : ''
  return qrcode_url && !qrcode_url.startsWith('http') ? addresses.shopWebOrigin + qrcode_url : qrcode_url
}

function drawnCode(address: string): string {
  try {
    return `data:image/svg+xml,${encodeURIComponent(renderSVG(address, { border: 0 }))}`
  } catch {
    // Longer than any code can be
    return ''
  }
}
