import { failure } from '../../../../shared/results.ts'
import { addresses, isSet } from '../../config/addresses.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'

/** How to file a letter by hand. */
export const DOUYIN_TUTORIAL_URL = addresses.filingGuide

/** False in a build that was not given its address. Nobody is promised a guide then. */
export const hasFilingGuide = isSet(DOUYIN_TUTORIAL_URL)

/** Beside the launcher, for whoever files by hand. Where that cannot be, the user's browser has to do. */
export async function openGuideWindow(): Promise<void> {
  const { success } = await launcher.douyinOpenGuide().catch(failure)
  if (!success) await openExternalUrl(DOUYIN_TUTORIAL_URL)
}

Object.assign(globalThis, { DOUYIN_TUTORIAL_URL })
