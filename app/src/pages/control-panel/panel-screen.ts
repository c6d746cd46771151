/** What the parts of the panel ask to be drawn. */
export interface PanelScreen {
  /** Top bar, navigation, lock, and what lies over the tab. */
  drawFrame(): void
  /** Draws the current tab and uncovers it. */
  drawTab(): void
  setLoading(isLoading: boolean): void
  /** The panel goes on trying by itself. */
  showError(message: string): void
}
