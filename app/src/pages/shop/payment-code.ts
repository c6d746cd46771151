import { renderSVG } from 'uqr'
import type { PaymentInfo } from '../../../../shared/shop.ts'
import { addresses } from '../../config/addresses.ts'

/** Returns the QR code for a payment. Alipay's is drawn here, since a web service could redirect the money. */
export function paymentCode({ payment_method, pay_url, qrcode_url = '' }: PaymentInfo): string {
  if (payment_method === 'alipay') return pay_url ? drawCode(pay_url) : ''
  return qrcode_url && !qrcode_url.startsWith('http') ? addresses.shopWebOrigin + qrcode_url : qrcode_url
}

function drawCode(address: string): string {
  try {
    return `data:image/svg+xml,${encodeURIComponent(renderSVG(address, { border: 0 }))}`
  } catch {
    // The address is too long for a QR code
    return ''
  }
}
