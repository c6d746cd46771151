import { failure } from '../../../../shared/results.ts'
import { addresses } from '../../config/addresses.ts'
import { openOutside } from '../../utils/open-outside.ts'

/** How to file a letter by hand. */
export const DOUYIN_TUTORIAL_URL = addresses.filingGuide

/** Beside the launcher, for whoever files by hand. Where that cannot be, the user's browser has to do. */
export async function openGuideWindow(): Promise<void> {
  const { success } = await launcher.douyinOpenGuide().catch(failure)
  if (!success) await openOutside(DOUYIN_TUTORIAL_URL)
}

Object.assign(globalThis, { DOUYIN_TUTORIAL_URL })
