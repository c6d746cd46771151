import { failure } from '../../../../shared/results.ts'
import { showWarning } from '../../utils/toast.ts'

/** Opens an address in the user's browser or payment program. */
export async function openOutside(address: string): Promise<void> {
  const { success } = await launcher.openExternal(address).catch(failure)
  if (!success) showWarning('无法打开该链接，请检查系统的默认浏览器')
}

/** True when the text is in the clipboard. */
export async function copyText(text: string): Promise<boolean> {
  if (!text) return false
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  )
}
