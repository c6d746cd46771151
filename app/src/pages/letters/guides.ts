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

/** Beside the launcher, for whoever files by hand. */
export async function openGuideWindow(): Promise<void> {
  await openGuide(DOUYIN_TUTORIAL_URL)
}

Object.assign(globalThis, { DOUYIN_TUTORIAL_URL })
