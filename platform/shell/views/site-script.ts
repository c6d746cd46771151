import { type NavigationRules, refusesNavigation } from './navigation-rules.ts'

export interface SiteSettings {
  readonly rules: NavigationRules
  /** Whether the site may ask for new windows. */
  readonly popups: boolean
}

/** Name of a function that the first script of each page takes away, so that the site never sees it. */
export const popupBinding = '__askForWindow'

/** The first script of every page and frame of a foreign site. */
export function siteScript(settings: SiteSettings): string {
  return `(${runInSite})(${JSON.stringify(settings)}, ${JSON.stringify(popupBinding)}, ${refusesNavigation})`
}

/** Runs as text: it may use nothing from outside itself but types. */
function runInSite({ rules, popups }: SiteSettings, binding: string, refuses: typeof refusesNavigation): void {
  const scope = globalThis as unknown as Record<string, ((address: string) => void) | undefined>
  const tellLauncher = scope[binding]
  delete scope[binding]

  refuseAddresses()
  keepWindowsInside()
  keepBrowserKeysAway()

  /** Asked in time, or the browser wants to know from the user which program should open an unknown scheme. */
  function refuseAddresses(): void {
    navigation.addEventListener('navigate', event => {
      const outermost = location.ancestorOrigins[location.ancestorOrigins.length - 1] ?? location.href
      if (event.cancelable && refuses(rules, outermost, event.destination.url)) event.preventDefault()
    })
  }

  function keepWindowsInside(): void {
    const openFrame = window.open.bind(window)
    const standIn = windowStandIn()
    window.open = (address, target, features) => {
      if (!isNewWindow(target ?? '_blank')) return openFrame(address, target, features)
      askForWindow(address)
      return popups ? standIn : null
    }
    addEventListener('click', followLink)
    addEventListener('auxclick', followLink)
    addEventListener('submit', ({ target, submitter }) => {
      const form = target as HTMLFormElement
      if (isNewWindow(submitter?.getAttribute('formtarget') ?? form.target)) form.target = '_self'
    })
  }

  function askForWindow(address: string | URL | undefined): void {
    if (popups && address && String(address) !== 'about:blank') {
      tellLauncher?.(new URL(address, document.baseURI).href)
    }
  }

  /** Some sites open an empty window first and lead it somewhere afterwards. */
  function windowStandIn(): Window {
    const location = { assign: askForWindow, replace: askForWindow, toString: () => 'about:blank' }
    Object.defineProperty(location, 'href', { get: () => 'about:blank', set: askForWindow })
    const nothing = () => {}
    const standIn = { closed: false, opener: null, focus: nothing, blur: nothing, close: nothing, postMessage: nothing }
    Object.defineProperty(standIn, 'location', { get: () => location, set: askForWindow })
    return standIn as unknown as Window
  }

  function followLink(event: MouseEvent): void {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement)
    if (!link?.href || event.defaultPrevented || event.button > 1) return
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (!wantsWindow && !isNewWindow(link.target)) return
    event.preventDefault()
    askForWindow(link.href)
  }

  function isNewWindow(target: string): boolean {
    if (['', '_self', '_parent', '_top'].includes(target.toLowerCase())) return false
    return !document.querySelector(`iframe[name="${CSS.escape(target)}"]`)
  }

  /** Further windows of the browser, its developer tools and its lists have no place in the launcher. */
  function keepBrowserKeysAway(): void {
    addEventListener('keydown', event => {
      const keys = event.shiftKey ? /^[cijntow]$/i : /^[hjnotuw]$/i
      const isWithControl = (event.ctrlKey || event.metaKey) && !event.altKey
      if (event.key === 'F12' || (isWithControl && keys.test(event.key))) event.preventDefault()
    })
  }
}
