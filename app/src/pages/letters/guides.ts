import { failure } from '../../../../shared/results.ts'
import { addresses, isSet } from '../../config/addresses.ts'
import { i18n } from '../../services/i18n.ts'
import { openOutside } from '../../utils/open-outside.ts'
import { showWarning } from '../../utils/toast.ts'

/** How to file a letter by hand. */
export const DOUYIN_TUTORIAL_URL = addresses.filingGuide

/** Opens one of the maker's guides in the user's browser. */
export async function openGuide(address: string): Promise<void> {
  if (isSet(address)) await openOutside(address)
  else showWarning(i18n.t('browser.unset'))
}

/** Beside the launcher, for whoever files by hand. Where that cannot be, the user's browser has to do. */
export async function openGuideWindow(): Promise<void> {
  const { success } = await launcher.douyinOpenGuide().catch(failure)
  if (!success) await openGuide(DOUYIN_TUTORIAL_URL)
}

Object.assign(globalThis, { DOUYIN_TUTORIAL_URL })
