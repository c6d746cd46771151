import { openOutside } from '../../platform/shell/index.ts'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import { errorText } from '../../shared/results.ts'
import { outsideAddresses } from './addresses.ts'
import { log } from './shared.ts'

/** Where all versions of this edition lie; null when this build was not given the address. */
export function releasePage(): string | null {
  const { cnReleasePages, globalReleasePages } = outsideAddresses()
  const page = URL.parse(`${process.env.LAUNCHER_EDITION === 'cn' ? cnReleasePages : globalReleasePages}/releases`)
  return page?.href ?? null
}

/** Errors that repeat share one box, and its button is to open one page. */
const opening = new SingleFlight<void>()

/** Needs neither the launcher's own page nor its window. */
export function openReleasePage(): Promise<void> {
  return opening.run(() =>
    openOutside(releasePage() ?? '').catch(error => log().error('[Update] 无法打开发布页面:', errorText(error))),
  )
}
