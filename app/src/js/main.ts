// The order counts: utilities, configuration, services and pages publish themselves before the shell looks for them
import '../utils/toast.ts'
import '../utils/empty-state.ts'
import '../utils/loading-overlay.ts'
import '../utils/dialog-manager.ts'
import '../config/features.ts'
import '../config/download-sources.ts'
import '../services/config-service.ts'
import '../services/i18n.ts'
import '../services/api-service.ts'
import { App } from './app.ts'

const app = new App()
Object.assign(globalThis, { App, app })
void app.init()
