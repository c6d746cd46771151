/*
 * Runs the launcher's page from its start through every page switch. init draws the shell, loads
 * the texts, binds the controls and then starts the services; switchPage and initCurrentPage take
 * over from there. The current page and theme are shared state, set before anything is drawn from
 * them. Background steps go through runStep, which only logs a failure, while a page that fails to
 * open is reported to the user in a toast.
 */
import { SingleFlight } from '../../../shared/async/single-flight.ts'
import { errorText } from '../../../shared/results.ts'
import { leaveTimeForTimers } from '../components/lazy-list.ts'
import { features, type Language } from '../config/features.ts'
import { accountPage } from '../pages/account/account-page.ts'
import { artworkPage } from '../pages/artwork/artwork-page.ts'
import { controlPanelPage } from '../pages/control-panel/control-panel-page.ts'
import '../pages/control-panel/page-names.ts'
import { offerUnfinishedImport } from '../pages/control-panel/share/unfinished-import.ts'
import { freeModelsPage } from '../pages/free-models/free-models-page.ts'
import { globalShopPage } from '../pages/global-shop/global-shop-page.ts'
import { douyinPage } from '../pages/letters/letters-page.ts'
import '../pages/letters/page-names.ts'
import { livePresetsPage } from '../pages/live-presets/view/launcher-page.ts'
import '../pages/live-presets/page-names.ts'
import { modelsPage } from '../pages/models/models-page.ts'
import '../pages/models/page-names.ts'
import { globalModelOnboarding } from '../pages/onboarding/global-model-onboarding.ts'
import { drawSettingsPage, initSettingsPage } from '../pages/settings/settings-page.ts'
import { renewWindowsStartup } from '../pages/settings/windows-startup.ts'
import '../pages/shop/page-names.ts'
import { shopPage } from '../pages/shop/shop-page.ts'
import { tutorialPage } from '../pages/tutorial/tutorial-page.ts'
import { apiService } from '../services/api-service.ts'
import { configService } from '../services/config-service.ts'
import { i18n } from '../services/i18n.ts'
import { stage } from '../stage/stage.ts'
import { checkForUpdates } from '../updates/update-flow.ts'
import { showError, showWarning } from '../utils/toast.ts'
import { Navigation } from './navigation.ts'
import { pageContainer } from './page-containers.ts'
import type { PageId } from './page-definitions.ts'
import { cancelSlowMode, openLogFolder, type SlowMode, switchSlowMode } from './support-tools.ts'
import { showStoredTheme, storeTheme } from './theme.ts'

interface PageObject {
  /** Called on each switch to this page. */
  init(): unknown
}

/** The application shell: starts the launcher's page and switches between its parts. */
export class App extends Navigation {
  currentTheme = 'light'
  /**
   * Settings is left out because it has functions in place of a page object, and initCurrentPage
   * treats it apart. The type makes any other missing page a compile error.
   */
  readonly pages: Readonly<Record<Exclude<PageId, 'settings'>, PageObject>> = {
    models: modelsPage,
    'live-presets': livePresetsPage,
    store: shopPage,
    'free-models': freeModelsPage,
    tutorial: tutorialPage,
    douyin: douyinPage,
    artwork: artworkPage,
    'global-shop': globalShopPage,
  }
  #hotkeysBound = false
  readonly #slowModeDialog = new SingleFlight<void>()
  /**
   * Made with the object and not in init, so started can be awaited before init is called.
   */
  readonly #started = Promise.withResolvers<void>()

  /** Resolves when the start sequence has ended. Tests and benchmarks wait for it. */
  get started(): Promise<void> {
    return this.#started.promise
  }

  readonly checkForUpdates = checkForUpdates

  readonly initSettingsPage = initSettingsPage

  /**
   * The order matters. The theme comes before the first drawing, and the navigation is drawn once
   * without texts and again when they have loaded. Controls are bound before the pages load, so
   * the user can act during a slow start. Steps marked void run beside the rest; after the
   * bindings, only the models page and the current page are awaited.
   */
  async init(): Promise<void> {
    this.initTheme()
    this.renderLauncherNav()
    features.initFeatureVisibility()
    await i18n.init()
    this.textsLoaded = true
    this.renderLauncherNav()
    i18n.updatePageTexts()
    drawSettingsPage()
    document.documentElement.classList.remove('is-starting')

    this.bindNavigation()
    this.bindLanguageChange()
    this.bindThemeChange()
    this.bindEnterControlPanel()
    this.initLauncherSidebarResize()
    // Bind the hotkeys before the models load: the one that opens the log matters most when they don't
    this.bindHotkeys()
    leaveTimeForTimers(() => stage.show?.isPlaying === true)

    void this.displayVersion()
    void runStep('updates', checkForUpdates)
    void apiService.reportPageStart()
    void runStep('account', () => accountPage.init())
    void runStep('live presets', () => livePresetsPage.warmupLauncherRuntime())
    await runStep('models page', () => modelsPage.init())
    // Opens whichever page is current by now, since the user may have switched while the models
    // loaded.
    await this.initCurrentPage()

    void runStep('unfinished import', () => offerUnfinishedImport(controlPanelPage))
    void runStep('settings', () => this.#pushSettings())
    void renewWindowsStartup()
    if (features.isGlobal()) setTimeout(() => this.#offerRuntimeAutostart(), 900)
    this.initBackendLogListener()
    // Steps started with void may still be running at this point.
    this.#started.resolve()
  }

  /** Switches to another page. Resolves when the `init` of that page has ended. */
  async switchPage(pageId: PageId): Promise<void> {
    const groupOpened = this._expandNavGroupForPage(pageId)
    const isNew = pageId !== this.currentPage
    // initCurrentPage reads this field, so it must be set first. isNew is worked out before, as it
    // would otherwise be false every time.
    this.currentPage = pageId
    if (groupOpened) this.renderLauncherNav()
    else this._syncPageVisibility()
    if (isNew) await this.initCurrentPage()
  }

  async initCurrentPage(): Promise<void> {
    // Kept in a constant, because the user may switch during the await and the log must name the
    // page that failed.
    const pageId = this.currentPage
    try {
      if (pageId === 'settings') await initSettingsPage()
      else await this.pages[pageId].init()
    } catch (error) {
      console.error('[App]', pageId, error)
      showError(i18n.t('error.pageFailed', { reason: errorText(error) }))
    }
  }

  async enterControlPanel(): Promise<void> {
    try {
      await controlPanelPage.enterControlPanel()
    } catch (error) {
      console.error('[App] control center:', error)
      showError(errorText(error) || i18n.t('cp.enterFailed'))
    }
  }

  /** Listens on the whole models page, which draws the button. */
  bindEnterControlPanel(): void {
    pageContainer('models').addEventListener('click', event => {
      if ((event.target as Element).closest('#btn-enter-cp')) void this.enterControlPanel()
    })
  }

  initTheme(): void {
    this.currentTheme = showStoredTheme()
  }

  bindThemeChange(): void {
    const buttons = document.querySelectorAll<HTMLElement>('[data-theme-choice]')
    const showPressed = () => {
      for (const button of buttons) button.ariaPressed = String(button.dataset.themeChoice === this.currentTheme)
    }
    showPressed()
    for (const button of buttons) {
      button.addEventListener('click', () => {
        const theme = button.dataset.themeChoice
        // A click on the current theme changes nothing, so there is nothing to store.
        if (!theme || theme === this.currentTheme) return
        storeTheme(theme)
        this.initTheme()
        showPressed()
      })
    }
  }

  bindLanguageChange(): void {
    const selects = document.querySelectorAll<HTMLSelectElement>('[data-language-select]')
    const show = (language: Language) => {
      document.documentElement.lang = language
      for (const select of selects) select.value = language
    }
    show(i18n.getLanguage())
    // Only sets the language. The listener for languageChanged below does the redrawing, so a
    // change made elsewhere reaches every select too.
    for (const select of selects) select.addEventListener('change', () => i18n.setLanguage(select.value))
    window.addEventListener('languageChanged', ({ detail }) => {
      i18n.updatePageTexts()
      show(detail?.lang ?? i18n.getLanguage())
      this.renderLauncherNav()
      livePresetsPage.refreshLanguage()
    })
  }

  bindHotkeys(): void {
    // A second listener would run each shortcut twice.
    if (this.#hotkeysBound) return
    this.#hotkeysBound = true
    const handleKey = (event: KeyboardEvent) => {
      if (!event.ctrlKey || !event.shiftKey || event.repeat) return
      if (event.key === 'D') void openLogFolder()
      // S and C count only with Alt: Ctrl+Shift+Alt+S gives 's', while Ctrl+Shift+S gives '' and
      // ends at the next check. The log shortcut above compares with a capital D because Shift is
      // held.
      const key = event.altKey ? event.key.toLowerCase() : ''
      if (key !== 's' && key !== 'c') return
      event.preventDefault()
      if (key === 's') void this.showSlowModeDialog()
      else cancelSlowMode()
    }
    // Capture the keys before an open dialog can stop their events
    document.addEventListener('keydown', handleKey, { capture: true })
  }

  showSlowModeDialog(): Promise<void> {
    // The status is read inside the run, so the switch starts from the state at that moment.
    return this.#slowModeDialog.run(async () => switchSlowMode(await this.checkSlowModeStatus()))
  }

  async checkSlowModeStatus(): Promise<SlowMode> {
    const { success, enabled = false, active_models = [] } = await apiService.checkSlowModeStatus()
    // An answer without success counts as slow mode off with no active models. The defaults above
    // fill in what a successful answer leaves out.
    return success ? { enabled, active_models } : { enabled: false, active_models: [] }
  }

  async displayVersion(): Promise<void> {
    try {
      const version = `v${await apiService.getAppVersion()}`
      for (const label of document.querySelectorAll<HTMLElement>('#version-info, .sidebar-brand .version')) {
        // Without its text key the label no longer counts as translatable, so a change of language
        // leaves the version in place.
        delete label.dataset.i18n
        label.textContent = version
      }
      const button = document.querySelector<HTMLButtonElement>('#version-info')
      button?.toggleAttribute('disabled', false)
      // The manual flag sets this call apart from the one at the start, which passes nothing.
      button?.addEventListener('click', () => void checkForUpdates({ manual: true }))
    } catch (error) {
      console.error('[App] version:', error)
    }
  }

  initBackendLogListener(): void {
    apiService.onBackendLog(text => console.log('[Backend]', text))
  }

  async #pushSettings(): Promise<void> {
    // The three calls run at once. The first failure rejects the whole, and runStep logs it, but
    // the other calls are not stopped.
    await Promise.all([
      apiService.setStopModelOnLauncherExit(configService.shouldStopModelOnLauncherExit()),
      apiService.setPlainTextureFiles(configService.shouldUsePlainTextureFiles()),
      apiService.checkSettings(),
    ])
  }

  async #offerRuntimeAutostart(): Promise<void> {
    try {
      await globalModelOnboarding.maybeShowRuntimeAutostartOnStartup()
    } catch (error) {
      console.error('[App] Windows startup:', error)
      showWarning(errorText(error) || i18n.t('globalOnboarding.autostartFailed'))
    }
  }
}

/** Runs one step of the start. A step that fails is logged, and the others still run. */
async function runStep(step: string, run: () => unknown): Promise<void> {
  try {
    // Calling run inside the try also catches a step that throws before it returns a promise.
    await run()
  } catch (error) {
    console.warn(`[App] ${step}:`, error)
  }
}
