import { LivePresetLoadNotice } from './readiness/load-notice.ts'
import { livePresetsPage } from './view/launcher-page.ts'

/** Names under which other pages, journeys and the browser console reach the live presets. */
Object.assign(globalThis, { LivePresetLoadNotice, livePresetsPage })
