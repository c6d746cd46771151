import type { LauncherBridge } from '../../bridge/table.ts'
import type { Language } from '../config/features.ts'

declare global {
  /** The page's only way out. All else is imported, though journeys and the browser console find it by name, too. */
  var launcher: LauncherBridge

  interface WindowEventMap {
    /** Sent once the texts of the new language are in use. */
    languageChanged: CustomEvent<{ readonly lang: Language }>
  }
}
