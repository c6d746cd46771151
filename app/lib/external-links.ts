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
    await state.shell?.openExternal(url.href)
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}
