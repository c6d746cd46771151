/**
 * What the launcher asks of a desktop window system. Everything that is particular to the browser behind it stays in
 * this folder, so that another runtime could take its place.
 */
export interface Shell {
  /**
   * Opens the launcher's one window; it stays hidden until `show`, as far as the system allows. The page starts only
   * after the promise has settled, so that nothing of it can be missed. Fails when no browser can be started.
   */
  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Shows a foreign site in the launcher's window, in a browser of its own. */
  openView(options: ViewOptions): Promise<WebView>
  /** Shows a foreign site in a window of its own. A store has one; asked again, it shows the other address there. */
  openSiteWindow(options: ViewOptions): Promise<void>
  readonly dialogs: Dialogs
  /** Hands an address to the program that the user chose for its scheme. The caller has checked the scheme. */
  openExternal(address: string): Promise<void>
  /** Opens a folder or file in the system's file manager. */
  openPath(path: string): Promise<void>
  /** Ends the browser and everything that the shell started. */
  close(): Promise<void>
}

export interface WindowOptions {
  /** For a page that has no title of its own. */
  readonly title: string
  /** Path of a picture, for a page that names no icon. */
  readonly icon: string
  readonly width: number
  readonly height: number
  /** Shown before the first paint: `#0F172A`. */
  readonly backgroundColor: string
  /** Folder whose files the page may read, served at a virtual origin of its own. */
  readonly pageFolder: string
  /** File inside the page folder. */
  readonly page: string
  /** Content-Security-Policy of the page. It must allow `connect-src 'self'`, and `blob:` for shared files. */
  readonly contentPolicy: string
  readonly bridge: BridgeEnd
  /** A link or script of the page wants a window of its own. The scheme is not checked. */
  onExternalLink(address: string): void
}

/** The main process's end of the bridge. Only the page itself reaches it, never a frame or a foreign page. */
export interface BridgeEnd {
  /** One message of the page. The answer reaches only the page that asked, not one that was loaded since. */
  onMessage(text: string, answer: (text: string) => void): void
  /** The page stands still until this returns; it must not wait for the page. */
  onSynchronousRequest(text: string): string
}

export interface ShellWindow {
  readonly destroyed: boolean
  /** Nobody has closed it: its browser has crashed, or another program has ended it. */
  readonly isLost: boolean
  /** Sends one text to the page; texts of any length arrive whole and in order. False when there is no page. */
  post(text: string): boolean
  /** Restores a minimised window and shows it. */
  show(): Promise<void>
  focus(): Promise<void>
  isFocused(): Promise<boolean>
  focusContent(): Promise<void>
  setTopmost(topmost: boolean): Promise<void>
  setFlashing(flashing: boolean): Promise<void>
  /** Ends a page that hangs, and loads it again. */
  hurry(): Promise<void>
  /** Closes the window as its user would. One whose page hangs closes all the same. */
  close(): Promise<void>
  /**
   * An address under which the page can show a local picture. Other files stay out of its reach. An animation stands still,
   * unless `moving` is among what the page adds behind a question mark.
   */
  pictureAddress(path: string): string
  /** An address under which the page can load or play a local file of any size, until it is loaded anew. */
  shareFile(path: string): Promise<string>
  /** Path of the first file that the user has put into a file input; empty when there is none. */
  chosenFilePath(selector: string): Promise<string>
  /** Each event comes once. A killed browser counts as closed. */
  on(event: 'first-paint' | 'loaded' | 'closed', listener: () => void): void
  /** Runs an expression in the page and gives its awaited value as plain data. For tests and diagnosis. */
  evaluate(expression: string): Promise<unknown>
  /** A PNG picture of the page. */
  screenshot(): Promise<Uint8Array>
  /** Real input, for tests. Several times as quickly as in a double click. */
  click(x: number, y: number, times?: number): Promise<void>
  dropFiles(x: number, y: number, files: readonly string[]): Promise<void>
  type(text: string): Promise<void>
  /** A key by its name, with modifiers before it: `Enter`, `Control+Shift+K`. */
  press(key: string): Promise<void>
  /** Lets the page run as on a computer that is so many times slower. */
  slowDown(times: number): Promise<void>
}

/** A foreign site, kept away from the page and its bridge. */
export interface ViewOptions {
  readonly address: string
  /** Folder name of the store that keeps the site's cookies and data between starts. One view at a time can use it. */
  readonly store: string
  /** Whether the site may ask for new windows. None opens: the view tells the address, and its owner decides. */
  readonly popups: boolean
  readonly rules: NavigationRules
}

/** Where the pages of foreign sites may lead. */
export interface NavigationRules {
  /** Schemes that no program takes, such as `bytedance:`. */
  readonly refusedSchemes: readonly string[]
  /** Origins whose pages follow only `https:` addresses and those of their own site. */
  readonly strictSites: readonly string[]
}

export interface ViewState {
  /** After a failure, the address that could not be shown. */
  readonly address: string
  /** As it was when the page had loaded. */
  readonly title: string
  readonly isLoading: boolean
  /** There is something to see. */
  readonly hasPage: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  readonly trouble: ViewTrouble | null
}

/**
 * `failed`: could not be loaded. `silent`: nothing to see and no answer for a long time. `unresponsive`: the page hangs.
 * `closed`: the view is gone.
 */
export type ViewTrouble = 'failed' | 'silent' | 'crashed' | 'unresponsive' | 'closed'

/** No call has a time limit: a page that hangs never answers. */
export interface WebView {
  /** From 2 on; 1 stands for the launcher's own page. */
  readonly id: number
  readonly state: ViewState
  /** For `http:` and `https:` addresses and an empty page; throws at others. */
  load(address: string): void
  /** Also tries again what could not be shown. */
  reload(): void
  goBack(): Promise<void>
  goForward(): Promise<void>
  /** Lays the site over a part of the launcher's page; null takes it away, and the site goes on unseen. */
  place(place: ViewPlace | null): Promise<void>
  /** Brings the site to the front and gives it the keyboard. */
  focus(): Promise<void>
  /** A JPEG picture of what the site shows. */
  picture(): Promise<Uint8Array>
  /** Runs an expression in the site's page, as from a click of the user, and gives its awaited value as plain data. */
  evaluate(expression: string): Promise<unknown>
  /** A click as a hand makes it, in pixels of the site's page. False when the page went away before the press. */
  click(x: number, y: number): Promise<boolean>
  /** Puts files into a file input. False when the selector finds none. */
  setFiles(selector: string, files: readonly string[]): Promise<boolean>
  /** All cookies of the store. */
  cookies(): Promise<readonly Cookie[]>
  clearCookies(): Promise<void>
  close(): Promise<void>
  on(event: 'changed', listener: (state: ViewState) => void): unknown
  /** `navigated` comes for a change of address within a page, too. */
  on(event: 'navigated' | 'popup', listener: (address: string) => void): unknown
  on(event: 'closed', listener: () => void): unknown
}

/** In pixels of the launcher's page. */
export interface Rectangle {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

export interface ViewPlace extends Rectangle {
  /** Of its corners. */
  readonly radius: number
  /** What of the launcher's page lies above the site, such as a message. */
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
  /** From left to right; the answer is the index of the chosen one. */
  readonly buttons: readonly string[]
  /** The answer when the box is closed without a choice. */
  readonly cancel: number
}

export interface FileFilter {
  readonly name: string
  /** Without a dot: `png`. */
  readonly extensions: readonly string[]
}

/** Native dialogs. A cancelled choice gives null. */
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
