/** Objects of other pages, looked up at the moment of use. What needs a missing one is left out. */
interface Neighbours {
  readonly app: {
    enterControlPanel?(): Promise<void>
    switchPage?(pageId: string): Promise<void>
    /** Switches Slow Mode, which does without the virtual drive. */
    showSlowModeDialog?(): Promise<void>
  }
  readonly controlPanelPage: { currentTab: string; isActive?(): boolean; enterControlPanel?(): Promise<void> }
  readonly modelStyleRuntime: { syncSaved(options: { readonly force: boolean }): Promise<unknown> }
  readonly globalModelOnboarding: {
    handleAfterLaunch(launch: { readonly modelName: string; readonly sourceType: string }): Promise<unknown>
  }
}

export const neighbours = globalThis as unknown as Partial<Neighbours>
