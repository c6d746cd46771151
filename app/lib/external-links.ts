import { errorText, type Result } from '../../shared/results.ts'
import { state } from './shared.ts'

const allowedSchemes = ['http:', 'https:', 'mailto:', 'alipay:', 'alipays:', 'weixin:', 'wechat:']

/** Hands an address to the user's browser, mail or payment program. Other schemes could start anything. */
export async function openInSystem(address: unknown): Promise<Result> {
  try {
    const url = new URL(String(address ?? '').trim())
    if (!allowedSchemes.includes(url.protocol)) {
      return { success: false, error: `Unsupported external URL: ${url.protocol}` }
    }
    // The system's own reason may quote the address, and some open a payment to whoever reads them
    await state.shell?.openExternal(url.href).catch(() => {
      throw new Error('没有可以打开此链接的程序')
    })
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}
