import { PresetsPage } from '../../live-presets/view/presets-page.ts'
import type { Panel } from '../panel.ts'
import { CPTabBase } from '../tab-base.ts'

declare module '../panel.ts' {
  interface PanelTabs {
    livePresets: CPLivePresetsTab
  }
}

/** Milliseconds. Changes on the launcher's own live-presets page should show here soon. */
const freshFor = 3000

/** Shows the live presets as a tab of the control panel. */
export class CPLivePresetsTab extends CPTabBase {
  readonly #page: PresetsPage
  #isDrawn = false

  constructor(cp: Panel) {
    super(cp)
    const isChosen = () => cp.currentTab === 'livePresets'
    this.#page = new PresetsPage({
      isEmbedded: true,
      panel: cp,
      container: () => (isChosen() ? this.getContainer() : null),
      acceptsShortcuts: isChosen,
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
