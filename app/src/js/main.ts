// Style sheets apply in this order too: the shared ones come before those of the pages
import '../styles/main.css'
// The order counts: utilities, configuration, services and pages publish themselves before the shell looks for them
import '../utils/format.ts'
import '../utils/validators.ts'
import '../utils/vts-keys.ts'
import '../utils/progress-texts.ts'
import '../utils/toast.ts'
import '../utils/empty-state.ts'
import '../utils/loading-overlay.ts'
import '../utils/dialog-manager.ts'
import '../config/features.ts'
import '../config/download-sources.ts'
import '../services/config-service.ts'
import '../services/i18n.ts'
import '../services/api-service.ts'
import '../services/control-panel-api.ts'
import '../services/letters-api.ts'
import '../services/live-presets-api.ts'
import '../services/web-services-api.ts'
import '../services/cp-state-store.ts'
import '../services/saving-notice.ts'
import '../work-notice/work-notice.ts'
import '../pages/models/models-page.ts'
import '../pages/control-panel/control-panel-page.ts'
import '../pages/live-presets/view/launcher-page.ts'
import '../pages/onboarding/global-model-onboarding.ts'
import '../pages/artwork/artwork-page.ts'
import '../pages/tutorial/tutorial-page.ts'
import '../pages/global-shop/global-shop-page.ts'
import '../pages/free-models/free-models-page.ts'
import '../pages/account/account-page.ts'
import '../pages/shop/shop-page.ts'
import '../pages/letters/letters-page.ts'
import { App } from './app.ts'

const app = new App()
Object.assign(globalThis, { App, app })
afterFirstFrame(() => void app.init())

/** The browser's first frame takes long. With the empty shell on screen before the work begins, the models come sooner. */
function afterFirstFrame(start: () => void): void {
  const frame = requestAnimationFrame(() => {
    clearTimeout(hiddenWindow)
    setTimeout(start)
  })
  // a window that is out of sight may get no frame
  const hiddenWindow = setTimeout(() => {
    cancelAnimationFrame(frame)
    start()
  }, 200)
}
