import { delay } from '../../../shared/async/time-limit.ts'
import type { Result } from '../../../shared/results.ts'
import type { HotkeyRecord } from '../pages/control-panel/panel.ts'

/** Returns the hotkey of an expression that stays on, unless `more` says otherwise. */
function hotkey(hotkeyID: string, more: Partial<HotkeyRecord> = {}): HotkeyRecord {
  const triggers = { Trigger1: '', Trigger2: '', Trigger3: '' }
  const expression = { type: 'ToggleExpression', file: hotkeyID, staysOn: true, active: false }
  return { hotkeyID, name: hotkeyID, triggers, ...expression, ...more }
}

/** The hotkeys of each model. */
const models: Readonly<Record<string, readonly HotkeyRecord[] | undefined>> = {
  cat: [
    ...['smile', 'blush', 'hat', 'glasses', 'scarf'].map(id => hotkey(id)),
    hotkey('smile-too', { file: 'smile' }),
    hotkey('gasp', { staysOn: false }),
    hotkey('none', { type: 'RemoveAllExpressions', file: '', staysOn: false }),
  ],
  fox: [hotkey('fox-smile', { file: 'smile' }), hotkey('ears')],
}

const lost = { success: false, reason: 'connection', error: 'No answer' } as const
const requestTimeoutMs = 1500
const gaspMs = 1200

/** Simulates VTube Studio's models and expressions for the page's tests, on their clock. */
export class FakeVts {
  model = 'cat'
  /** Files of the expressions that are on. */
  readonly expressions = new Set<string>()
  /** Models come back with the expressions that were on when they were unloaded. */
  savesExpressions = false
  readonly #savedExpressions = new Map<string, readonly string[]>()
  isClosed = false
  /** While a window is open, VTube Studio refuses all hotkeys. */
  hasOpenWindow = false
  /** The next hotkey gets lost: it isn't executed, and there is no answer. */
  losesNextHotkey = false
  #silentUntil = 0
  /** When the next hotkey can be executed. */
  #freeAt = 0

  get hotkeys(): readonly HotkeyRecord[] {
    const isOn = ({ file }: HotkeyRecord) => this.expressions.has(file)
    return (models[this.model] ?? []).map(each => ({ ...each, active: isOn(each) }))
  }

  /** Loads a model, which takes half a second. Turns all expressions off, unless they were saved. */
  async load(model: string): Promise<void> {
    if (this.savesExpressions) this.#savedExpressions.set(this.model, [...this.expressions])
    this.expressions.clear()
    this.model = ''
    await delay(500)
    this.model = model
    for (const file of this.#savedExpressions.get(model) ?? []) this.expressions.add(file)
  }

  /** Answers and executes nothing for some time. */
  beSilent(milliseconds: number): void {
    this.#silentUntil = performance.now() + milliseconds
  }

  press(id: string): Promise<Result> {
    const isLost = this.losesNextHotkey
    this.losesNextHotkey = false
    return this.answer(async () => {
      const pressed = this.hotkeys.find(({ hotkeyID }) => hotkeyID === id)
      if (isLost) return new Promise(() => {})
      if (!pressed || this.hasOpenWindow) return { success: false, error: 'Refused' }
      // VTube Studio executes one hotkey every 5 frames
      const start = Math.max(performance.now(), this.#freeAt)
      this.#freeAt = start + 83
      await delay(start - performance.now())
      this.#execute(pressed)
      return { success: true }
    })
  }

  #execute({ type, file, staysOn }: HotkeyRecord): void {
    if (type === 'RemoveAllExpressions') this.expressions.clear()
    else if (!this.expressions.delete(file)) this.expressions.add(file)
    if (type === 'ToggleExpression' && !staysOn) setTimeout(() => this.expressions.delete(file), gaspMs)
  }

  /** Answers a request in the next frame. Fails while VTube Studio is closed, and after a timeout. */
  answer<Answer>(work: () => Answer | Promise<Answer>): Promise<Answer | typeof lost> {
    const answering = async () => {
      await delay(Math.max(16, this.#silentUntil - performance.now()))
      return this.isClosed ? lost : work()
    }
    return Promise.race([answering(), delay(requestTimeoutMs).then(() => lost)])
  }
}
