import { PresetsPage } from '../../live-presets/view/presets-page.ts'
import type { Panel } from '../panel.ts'
import { CPTabBase } from '../tab-base.ts'

declare module '../panel.ts' {
  interface PanelTabs {
    livePresets: CPLivePresetsTab
  }
}

/** What the launcher's own page has changed meanwhile is to be seen here at once. */
const freshFor = 3000

/** The live presets as a tab of the control panel. */
export class CPLivePresetsTab extends CPTabBase {
  readonly #page: PresetsPage
  #isDrawn = false

  constructor(cp: Panel) {
    super(cp)
    const isChosen = () => cp.currentTab === 'livePresets'
    this.#page = new PresetsPage({
      isEmbedded: true,
      panel: cp,
      place: () => (isChosen() ? this.getContainer() : null),
      hasKeys: isChosen,
    })
  }

  render(): void {
    if (this.#isDrawn) this.#page.view.render()
    else void this.#page.init()
    this.#isDrawn = true
  }

  override onActivate(): void {
    void this.#page.catalogue.refreshIfStale({ maxAgeMs: freshFor, nonBlocking: true })
  }

  override onDataRefreshed(): void {
    this.#page.view.render()
  }

  override onModelChanged(): void {
    this.#page.view.render()
  }

  override destroy(): void {
    this.#page.destroy()
  }
}
