import { handleAfterLaunch } from './expression-guide.ts'
import { maybeShowRuntimeAutostartOnStartup } from './light-mode-prompt.ts'
import { enableRuntimeAndLaunchModel, setRuntimeAutostart } from './runtime-autostart.ts'
import './onboarding.css'

/**
 * Guides for owners of encrypted models: the shortcuts of a model, and Light Mode, which shows models without the
 * launcher.
 */
export const globalModelOnboarding = {
  handleAfterLaunch,
  setRuntimeAutostart,
  enableRuntimeAndLaunchModel,
  maybeShowRuntimeAutostartOnStartup,
}

Object.assign(globalThis, { globalModelOnboarding })
