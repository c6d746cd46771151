import { pageContainer } from '../../../js/page-containers.ts'
import { PresetsPage } from './presets-page.ts'

const place = () => pageContainer('live-presets')

/** The page of the launcher. Other pages ask it which packages are installed. */
export const livePresetsPage = new PresetsPage({
  isEmbedded: false,
  panel: null,
  place,
  // Also behind the control panel, which the user may have opened from here
  hasKeys: () => place().offsetWidth > 0,
})
Object.assign(globalThis, { livePresetsPage })
