import { addresses, isSet } from '../../config/addresses.ts'
import { apiService } from '../../services/api-service.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'

/** Address of the guide to filing a letter by hand. */
export const DOUYIN_TUTORIAL_URL = addresses.filingGuide

/** False in a build without the guide's address. Texts must not promise the guide then. */
export const hasFilingGuide = isSet(DOUYIN_TUTORIAL_URL)

/** Opens the guide to filing by hand in a window of the launcher, or in the user's browser if that fails. */
export async function openGuideWindow(): Promise<void> {
  const { success } = await apiService.douyinOpenGuide()
  if (!success) await openExternalUrl(DOUYIN_TUTORIAL_URL)
}
