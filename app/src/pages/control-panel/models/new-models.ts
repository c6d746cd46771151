import { html, nothing, type TemplateResult } from 'lit-html'
import type { VtsModelEntry } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { askBeforeRestart } from '../live/ask-before-restart.ts'
import { restartForModels } from '../live/restart-for-models.ts'

type Models = readonly VtsModelEntry[]

/** Shows that VTube Studio must restart to find the models that were just imported. */
export class NewModels {
  readonly #redraw: () => void
  #before: ReadonlySet<string> = new Set()
  #count = 0
  #isRestarting = false

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  /** Call this after an import. `before` and `now` are VTube Studio's lists before and after it. */
  expect(count: number, before: Models, now: Models): void {
    if (count === 0) return
    this.#before = new Set(before.map(({ modelID }) => modelID))
    this.#count = count
    this.follow(now)
    this.#redraw()
  }

  follow(listed: Models): void {
    if (listed.filter(({ modelID }) => !this.#before.has(modelID)).length >= this.#count) this.#count = 0
  }

  get areMissing(): boolean {
    return this.#count > 0
  }

  async restart(): Promise<void> {
    if (this.#isRestarting) return
    this.#show(true)
    try {
      // Another restart would not find the missing models either
      if ((await askBeforeRestart('newModels')) && (await restartForModels())) this.#count = 0
    } finally {
      this.#show(false)
    }
  }

  bar(): TemplateResult | typeof nothing {
    if (!this.areMissing) return nothing
    const isBusy = this.#isRestarting
    return html`
      <div class="cp-reload-bar" role="status">
        ${icon('triangle-alert', '⚠️')}<span class="cp-reload-text">${i18n.t('cp.restart.modelsWhy')}</span>
        <button class="btn btn-primary" type="button" data-cp-action="restart-for-models"
          aria-busy=${isBusy} aria-disabled=${isBusy}>
          ${i18n.t('cp.restart.go')}
        </button>
      </div>
    `
  }

  #show(isRestarting: boolean): void {
    this.#isRestarting = isRestarting
    this.#redraw()
  }
}
