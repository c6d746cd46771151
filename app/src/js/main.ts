// The shared style sheets are imported before those of the pages, which may refine them
import '../styles/main.css'
import './open-settings.ts'
import '../services/published-api.ts'
import '../services/saving-notice.ts'
import '../utils/page-names.ts'
import '../work-notice/work-notice.ts'
import { ignoreSecondClicks } from '../components/double-click.ts'
import { showTooltips } from '../components/tips.ts'
import { App } from './app.ts'

ignoreSecondClicks()
showTooltips()
const app = new App()
Object.assign(globalThis, { App, app })
afterFirstFrame(() => void app.init())

/**
 * Waits for the browser's first frame, which takes long. The models appear sooner when the empty page is painted before
 * the work begins.
 */
function afterFirstFrame(start: () => void): void {
  const frame = requestAnimationFrame(() => {
    clearTimeout(hiddenWindow)
    setTimeout(start)
  })
  // a covered or minimised window may get no frame
  const hiddenWindow = setTimeout(() => {
    cancelAnimationFrame(frame)
    start()
  }, 200)
}
