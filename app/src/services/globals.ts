import type { LauncherBridge } from '../../bridge/table.ts'
import type { Language } from '../config/features.ts'

declare global {
  /**
   * The page's only access to the main process. Everything else is imported, although tests and the browser console
   * also find it by name.
   */
  var launcher: LauncherBridge

  interface WindowEventMap {
    /** Sent once the texts of the new language are in use. */
    languageChanged: CustomEvent<{ readonly lang: Language }>
  }
}
