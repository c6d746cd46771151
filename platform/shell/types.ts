/**
 * What the launcher needs of a desktop window system. Everything that is specific to the browser stays in this folder,
 * so that another runtime could replace it.
 */
export interface Shell {
  /**
   * Opens the launcher's one window. It stays hidden until `show`, as far as the system allows. The page starts only
   * after the promise has settled, so that the caller can't miss an event. Rejects when no browser can be started.
   */
  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Shows a foreign website inside the launcher's window, in a browser of its own. */
  openView(options: ViewOptions): Promise<WebView>
  /**
   * Shows a foreign website in a window of its own. Each store has one window; a second call shows the new address in
   * it.
   */
  openSiteWindow(options: ViewOptions): Promise<void>
  /** Deletes the cookies of a website that has no open view. Its other data stay, such as the user's drafts. */
  deleteCookies(store: string): Promise<void>
  readonly dialogs: Dialogs
  /**
   * Opens an address with the program that the user has chosen for its scheme. The caller must check the scheme first.
   */
  openExternal(address: string): Promise<void>
  /** Opens a folder or file in the system's file manager. */
  openPath(path: string): Promise<void>
  /** Ends the browser and everything that the shell started. */
  close(): Promise<void>
}

export interface WindowOptions {
  /** Title of the window, for a page that has none. */
  readonly title: string
  /** Path of an image that becomes the window's icon, for a page that names none. */
  readonly icon: string
  readonly width: number
  readonly height: number
  /** Colour of the window before the first paint, such as `#0F172A`. */
  readonly backgroundColor: string
  /** Folder whose files the page may read. It is served at a virtual origin of its own. */
  readonly pageFolder: string
  /** Name of the page's HTML file in `pageFolder`. */
  readonly page: string
  /** Content-Security-Policy of the page. It must allow `connect-src 'self'`, and `blob:` for shared files. */
  readonly contentPolicy: string
  readonly bridge: BridgeEnd
  /** Called when a link or script of the page opens a new window. The scheme of the address is not checked. */
  onExternalLink(address: string): void
}

/** The main process's end of the bridge. Only the page itself reaches it, never a frame or a foreign page. */
export interface BridgeEnd {
  /**
   * Called for each message of the page. The answer reaches only the page that asked, not one that was loaded since.
   */
  onMessage(text: string, answer: (text: string) => void): void
  /** Blocks the page until it returns, so it must not wait for the page. */
  onSynchronousRequest(text: string): string
}

export interface ShellWindow {
  readonly destroyed: boolean
  /**
   * True when the window is gone although nobody has closed it: its browser has crashed, or another program has ended
   * it.
   */
  readonly isLost: boolean
  /** Sends a text to the page. Texts of any length arrive whole and in order. False when there is no page. */
  post(text: string): boolean
  /** Restores a minimised window and shows it. */
  show(): Promise<void>
  focus(): Promise<void>
  isFocused(): Promise<boolean>
  focusContent(): Promise<void>
  setTopmost(topmost: boolean): Promise<void>
  setFlashing(flashing: boolean): Promise<void>
  /** From now on, a page that hangs for some seconds is ended and loaded again. Call it when the page has started. */
  watchForHangs(): void
  /** Ends a page that hangs at once, and loads it again. */
  endIfHanging(): Promise<void>
  /** Closes the window as the user would, even when its page hangs. */
  close(): Promise<void>
  /**
   * Returns an address under which the page can show a local image, unless the image is so large that the page could
   * crash. Other files stay out of the page's reach. An animation stands still, unless the page adds `moving` to the
   * query of the address.
   */
  imageAddress(path: string): string
  /**
   * Returns an address under which the page can load or play a local file of any length, until the page is loaded
   * again. Rejects for an image that is so large that the page could crash.
   */
  shareFile(path: string): Promise<string>
  /** Returns the path of the first file that the user has put into a file input. Empty when there is none. */
  chosenFilePath(selector: string): Promise<string>
  /** Each event happens once, and also calls listeners that are added later. A killed browser counts as closed. */
  on(event: 'first-paint' | 'loaded' | 'closed', listener: () => void): void
  /** Runs an expression in the page and returns its awaited value as plain data. For tests and diagnosis. */
  evaluate(expression: string): Promise<unknown>
  /** Returns a PNG image of the page. */
  screenshot(): Promise<Uint8Array>
  /**
   * Moves the mouse and clicks, for tests. The browser counts several clicks as a double click; 0 clicks only move the
   * mouse.
   */
  click(x: number, y: number, times?: number, msBetween?: number): Promise<void>
  dropFiles(x: number, y: number, files: readonly string[]): Promise<void>
  type(text: string): Promise<void>
  /** Presses a key with its modifiers, such as `Enter` or `Control+Shift+K`. */
  press(key: string): Promise<void>
  /** Makes the page run as on a computer that is so many times slower. */
  slowDown(times: number): Promise<void>
}

/** A foreign website, isolated from the launcher's page and its bridge. */
export interface ViewOptions {
  readonly address: string
  /** Folder name of the store that keeps the site's cookies and data between starts. One view at a time can use it. */
  readonly store: string
  /** True when the site may request new windows. None opens: the view reports the address, and its owner decides. */
  readonly popups: boolean
  readonly rules: NavigationRules
}

/** Rules for where the pages of foreign websites may lead. */
export interface NavigationRules {
  /** Schemes that no program handles, such as `bytedance:`. */
  readonly refusedSchemes: readonly string[]
  /** Origins whose pages may only open `https:` addresses and those of their own site. */
  readonly strictSites: readonly string[]
}

export interface ViewState {
  /** The address that is shown or, after a failure, could not be shown. */
  readonly address: string
  /** Title of the shown page when it had loaded. */
  readonly title: string
  readonly isLoading: boolean
  /** True when the site shows a page. */
  readonly hasPage: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  readonly trouble: ViewProblem | null
}

/**
 * `failed`: the page could not be loaded. `silent`: there is nothing to see, and no answer for a long time.
 * `unresponsive`: the page hangs. `closed`: the view is gone.
 */
export type ViewProblem = 'failed' | 'silent' | 'crashed' | 'unresponsive' | 'closed'

/** A foreign website inside the launcher's window. Its methods have no time limit: a page that hangs never answers. */
export interface WebView {
  /** Number of the view. Starts at 2, since 1 stands for the launcher's own page. */
  readonly id: number
  readonly state: ViewState
  /**
   * Opens an address in the view. Accepts `http:` and `https:` addresses and an empty page, and throws for all others.
   */
  load(address: string): void
  /** Loads the page again, or retries an address that could not be shown. */
  reload(): void
  goBack(): Promise<void>
  goForward(): Promise<void>
  /** Puts the site over a part of the launcher's page. Null hides the site, which keeps running. */
  place(place: ViewPlace | null): Promise<void>
  /** Brings the site to the front and gives it the keyboard focus. */
  focus(): Promise<void>
  /** Returns a JPEG image of what the site shows. */
  screenshot(): Promise<Uint8Array>
  /** Runs an expression in the site's page as if the user had clicked, and returns its awaited value as plain data. */
  evaluate(expression: string): Promise<unknown>
  /**
   * Clicks as slowly as a human, at a position in pixels of the site's page. False when the page was replaced before
   * the click.
   */
  click(x: number, y: number): Promise<boolean>
  /** Puts files into a file input. False when the selector finds none. */
  setFiles(selector: string, files: readonly string[]): Promise<boolean>
  /** Returns all cookies of the store. */
  cookies(): Promise<readonly Cookie[]>
  clearCookies(): Promise<void>
  close(): Promise<void>
  on(event: 'changed', listener: (state: ViewState) => void): unknown
  /** `navigated` is also emitted when the address changes within a page. */
  on(event: 'navigated' | 'popup', listener: (address: string) => void): unknown
  on(event: 'closed', listener: () => void): unknown
}

/** Part of the launcher's page, in its pixels. */
export interface Rectangle {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

export interface ViewPlace extends Rectangle {
  /** Radius of the site's rounded corners. */
  readonly radius: number
  /** Parts of the launcher's page that lie above the site, such as a message. */
  readonly covers: readonly Rectangle[]
}

export interface Cookie {
  readonly name: string
  readonly value: string
  readonly domain: string
}

export interface MessageBox {
  readonly kind: 'information' | 'question' | 'warning' | 'error'
  readonly title: string
  readonly message: string
  readonly detail?: string
  /** Texts of the buttons, from left to right. The answer is the index of the pressed one. */
  readonly buttons: readonly string[]
  /** The answer when the user closes the box without pressing a button. */
  readonly cancel: number
}

export interface FileFilter {
  readonly name: string
  /** File extensions without a dot, such as `png`. */
  readonly extensions: readonly string[]
}

/** Native dialogs. Those that choose a file or folder return null when the user cancels. */
export interface Dialogs {
  showMessage(box: MessageBox): Promise<number>
  chooseFolder(options: { readonly title: string; readonly startIn?: string }): Promise<string | null>
  chooseFiles(options: {
    readonly title: string
    readonly filters: readonly FileFilter[]
    readonly several: boolean
  }): Promise<readonly string[] | null>
  chooseSaveFile(options: {
    readonly title: string
    readonly suggestedName: string
    readonly filters: readonly FileFilter[]
  }): Promise<string | null>
}
