import { openOutside } from '../../platform/shell/index.ts'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import { errorText } from '../../shared/results.ts'
import { outsideAddresses } from './addresses.ts'
import { isChineseEdition } from './page-language.ts'
import { log } from './shared.ts'

/** Page with all versions of this edition. Null when the build has no address for it. */
export function releasePage(): string | null {
  const { cnReleasePages, globalReleasePages } = outsideAddresses()
  const page = URL.parse(`${isChineseEdition() ? cnReleasePages : globalReleasePages}/releases`)
  return page?.href ?? null
}

/** Repeated errors share one message box, and all of them react to its button. The page must open only once. */
const opening = new SingleFlight<void>()

/** Opens the release page in the user's browser, even when the launcher's own window doesn't work. */
export function openReleasePage(): Promise<void> {
  return opening.run(() =>
    openOutside(releasePage() ?? '').catch(error => log().error('[Update] 无法打开发布页面:', errorText(error))),
  )
}
