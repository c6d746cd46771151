/** Objects of the shell and of other pages, looked up at the moment of use. */
interface Neighbours {
  readonly app: {
    checkForUpdates(options: { readonly manual: boolean }): Promise<void>
    renderLauncherNav(): void
  }
  readonly updateGlobalShopNavVisibility: () => void
}

export const neighbours = globalThis as unknown as Partial<Neighbours>
