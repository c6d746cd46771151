/** What the shell asks of a page object. Each page publishes its own on the global object. */
export interface PageObject {
  /** Runs on every switch to the page. */
  init?(): unknown
}

interface PageObjects {
  readonly modelsPage: PageObject
  readonly livePresetsPage: PageObject & { warmupLauncherRuntime?(): Promise<unknown>; refreshLanguage?(): void }
  readonly accountPage: PageObject
  readonly controlPanelPage: { enterControlPanel(): Promise<void> }
  readonly globalModelOnboarding: {
    setRuntimeAutostart(enabled: boolean): Promise<unknown>
    maybeShowRuntimeAutostartOnStartup(): Promise<void>
  }
}

/** Page objects by name, looked up at the moment of use. A missing one makes the shell leave out its step. */
export const pageObjects = globalThis as unknown as Partial<PageObjects>
