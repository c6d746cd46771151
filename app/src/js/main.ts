// The shared style sheets come before those of the pages, which may refine them
import '../styles/main.css'
import './open-settings.ts'
import '../services/saving-notice.ts'
import '../utils/page-names.ts'
import '../work-notice/work-notice.ts'
import { takeDoubleClicksForOne } from '../components/double-click.ts'
import { App } from './app.ts'

takeDoubleClicksForOne()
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
