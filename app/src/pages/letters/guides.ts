import { addresses, isSet } from '../../config/addresses.ts'
import { apiService } from '../../services/api-service.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'

/** How to file a letter by hand. */
export const DOUYIN_TUTORIAL_URL = addresses.filingGuide

/** False in a build that was not given its address. Nobody is promised a guide then. */
export const hasFilingGuide = isSet(DOUYIN_TUTORIAL_URL)

/** Beside the launcher, for whoever files by hand. Where that cannot be, the user's browser has to do. */
export async function openGuideWindow(): Promise<void> {
  const { success } = await apiService.douyinOpenGuide()
  if (!success) await openExternalUrl(DOUYIN_TUTORIAL_URL)
}
