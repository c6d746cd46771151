import { html, render } from 'lit-html'
import { delay } from '../../../shared/async/time-limit.ts'
import { recordOf } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import { emptyState } from '../components/empty-state.ts'
import { features } from '../config/features.ts'
import { settingsAtStart } from '../services/settings-file.ts'
import { forgetStaleCopies } from '../services/stored-json.ts'

/**
 * The first that the page does. While another program holds the settings file, as virus scanners and backups do, nothing
 * else of the page may begin: without its user's settings it would store its own over them.
 */
const trouble = readSettings()
if (trouble !== null) {
  void waitForSettings(trouble)
  throw new Error(`The page begins when the settings can be read: ${trouble}`)
}
forgetStaleCopies()

/** Gives what keeps it from that. */
function readSettings(): string | null {
  try {
    for (const [key, value] of Object.entries(launcher.readSettingsSync())) settingsAtStart.set(key, value)
    return null
  } catch (error) {
    return errorText(error)
  }
}

async function waitForSettings(reason: string): Promise<void> {
  // Most are there again at once
  const notice = setTimeout(() => showNotice(reason), 1000)
  while (readSettings() !== null) await delay(300)
  clearTimeout(notice)
  location.reload()
}

/** The user's own language stands in the settings. */
async function showNotice(reason: string): Promise<void> {
  // Whoever watches over the start need not say anything more
  void launcher.reportPageStart()
  const { defaultLanguage, supportedLanguages } = features.getFeatures()
  const own = navigator.languages.map(code => supportedLanguages.find(one => one.startsWith(code.slice(0, 2))))
  const texts = await fetch(`i18n/${own.find(Boolean) ?? defaultLanguage}.json`).then(answer => answer.json())
  const { waitsTitle, waits } = recordOf(recordOf(texts).saving)
  const page = document.querySelector<HTMLElement>('.page-content')
  const action = html`<small>${reason}</small>`
  const notice = emptyState({ icon: 'hourglass', title: String(waitsTitle), message: String(waits), action })
  if (page) render(html`<section class="page active">${notice}</section>`, page)
}
