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
import '../services/cp-state-store.ts'
import '../pages/models/models-page.ts'
import { App } from './app.ts'

const app = new App()
Object.assign(globalThis, { App, app })
void app.init()
