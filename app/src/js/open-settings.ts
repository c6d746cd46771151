import { html, nothing, render } from 'lit-html'
import { delay } from '../../../shared/async/time-limit.ts'
import { RecordInPortions, type RecordPortion } from '../../../shared/record-portions.ts'
import { recordOf } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import { panelStateKey, settingsKey } from '../../../shared/stored-keys.ts'
import type { RecordsAtStart } from '../../bridge/system.ts'
import { emptyState } from '../components/empty-state.ts'
import { features } from '../config/features.ts'
import { longRecordsAtStart, settingsAtStart } from '../services/settings-file.ts'
import { deleteStaleCopies } from '../services/stored-json.ts'

/**
 * Reads the settings file. The page's other modules start only after this one: without the user's settings they would
 * store defaults over them. This module waits while another program, such as a virus scanner, locks the file, and until
 * a long file has been read.
 */
const found = readSettings()
const { records, panel } = typeof found === 'string' ? await untilReadable(found) : found
for (const [key, value] of Object.entries(records)) settingsAtStart.set(key, value)
deleteStaleCopies()
const panelRecord = new RecordInPortions()
panelRecord.add(panel)
longRecordsAtStart.set(panelStateKey, panelRecord)
if (!panel.isLast) await readRest(panelRecord)

/** Reads the settings that the page needs at its start. Returns the reason when the file can't be read. */
function readSettings(): RecordsAtStart | string {
  try {
    return launcher.readSettingsSync()
  } catch (error) {
    return errorText(error)
  }
}

function untilReadable(reason: string): Promise<RecordsAtStart> {
  return withNotice('waits', reason, async () => {
    for (;;) {
      await delay(300)
      const answer = readSettings()
      if (typeof answer !== 'string') return answer
    }
  })
}

function readRest(record: RecordInPortions): Promise<void> {
  return withNotice('reads', '', async () => {
    // Request portions in advance, so that the main process prepares them while the page reads one
    const portions = Array.from({ length: 3 }, () => launcher.readNextPanelPortion())
    for (let isLast = false; !isLast; ) {
      portions.push(launcher.readNextPanelPortion())
      const portion = (await portions.shift()) as RecordPortion
      record.add(portion)
      isLast = portion.isLast
    }
  })
}

/** Shows a notice on the page when `work` takes longer than a second. */
async function withNotice<Result>(text: string, detail: string, work: () => Promise<Result>): Promise<Result> {
  const page = document.querySelector<HTMLElement>('.page-content')
  const isOver = new AbortController()
  const showNotice = async () => {
    const texts = await textsOfNotices()
    const action = html`<small>${detail}</small>`
    const notice = { icon: 'hourglass', title: String(texts[`${text}Title`]), message: String(texts[text]), action }
    if (page && !isOver.signal.aborted) render(html`<section class="page active">${emptyState(notice)}</section>`, page)
  }
  const timer = setTimeout(showNotice, 1000)
  try {
    return await work()
  } finally {
    clearTimeout(timer)
    isOver.abort()
    // Removing the notice without lit-html would hide the next one
    if (page) render(nothing, page)
  }
}

/** Texts of the notices, in the user's language or else in that of the browser. `i18n` isn't loaded yet. */
async function textsOfNotices() {
  const { defaultLanguage, supportedLanguages } = features.getFeatures()
  const wanted = [recordOf(settingsAtStart.get(settingsKey)).language, ...navigator.languages].map(String)
  const language = wanted.map(code => supportedLanguages.find(one => one.startsWith(code.slice(0, 2)))).find(Boolean)
  const texts = await fetch(`i18n/${language ?? defaultLanguage}.json`).then(answer => answer.json())
  return recordOf(recordOf(texts).saving)
}
