import { trimmedText } from '../../shared/records.ts'
import { errorText, type Result } from '../../shared/results.ts'
import { type Text, textMembers } from '../../shared/text.ts'
import { state } from './shared.ts'

const allowedSchemes = ['http:', 'https:', 'mailto:', 'alipay:', 'alipays:', 'weixin:', 'wechat:']

/** Opens an address in the user's browser, mail or payment program. Other schemes could start any program. */
export async function openInSystem(address: unknown): Promise<Result> {
  try {
    const url = new URL(trimmedText(address))
    if (!allowedSchemes.includes(url.protocol)) {
      return { success: false, error: `Unsupported external URL: ${url.protocol}` }
    }
    // Don't log the system's error message: it may contain the address, and some addresses give access to a payment
    const isOpened = await state.shell?.openExternal(url.href).then(
      () => true,
      () => false,
    )
    return isOpened === false ? { success: false, ...textMembers('error', noProgram) } : { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

const noProgram: Text = {
  zh: '没有可以打开此链接的程序',
  en: 'No program on this computer opens such links',
  ja: 'このリンクを開けるプログラムがありません',
}
