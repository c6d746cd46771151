import type { LauncherBridge } from '../../bridge/table.ts'
import type { Language } from '../config/features.ts'

/** Names under which these modules are reached from other pages, journeys and the browser console. */
declare global {
  var launcher: LauncherBridge
  var features: typeof import('../config/features.ts').features
  var featureConfig: typeof import('../config/features.ts').featureConfig
  var DownloadSources: typeof import('../config/download-sources.ts').DownloadSources
  var ConfigService: typeof import('./config-service.ts').ConfigService
  var configService: typeof import('./config-service.ts').configService
  var i18n: typeof import('./i18n.ts').i18n
  var ApiService: typeof import('./api-service.ts').ApiService
  var apiService: typeof import('./api-service.ts').apiService
  var CPStateStore: typeof import('./cp-state-store.ts').CPStateStore
  var CP_STATE_KEY: typeof import('./cp-state-store.ts').CP_STATE_KEY
  var cpStateStore: typeof import('./cp-state-store.ts').cpStateStore

  interface WindowEventMap {
    /** Sent once the texts of the new language are in use. */
    languageChanged: CustomEvent<{ readonly lang: Language }>
  }
}
