import { handleAfterLaunch } from './expression-guide.ts'
import { maybeShowRuntimeAutostartOnStartup } from './light-mode-prompt.ts'
import { enableRuntimeAndLaunchModel, setRuntimeAutostart } from './runtime-autostart.ts'
import './onboarding.css'

/** What the owner of encrypted models should know: the shortcuts of each, and how to do without the launcher. */
export const globalModelOnboarding = {
  handleAfterLaunch,
  setRuntimeAutostart,
  enableRuntimeAndLaunchModel,
  maybeShowRuntimeAutostartOnStartup,
}

Object.assign(globalThis, { globalModelOnboarding })
