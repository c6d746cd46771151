import type { NavigationRules } from '../types.ts'
import { refusesNavigation } from './navigation-rules.ts'

/** Returns the first script of every page and frame of a foreign site. It gives the site no access to the launcher. */
export function siteScript(rules: NavigationRules, popups: boolean): string {
  return `(${runInSite})(${JSON.stringify(rules)}, ${popups}, ${refusesNavigation})`
}

/** Runs as text inside the site, so it may use nothing from outside itself but types. */
function runInSite(rules: NavigationRules, popups: boolean, refuses: typeof refusesNavigation): void {
  const openWindow = window.open
  refuseAddresses()
  redirectNewWindows()
  disableBrowserShortcuts()

  /** Refuses forbidden addresses before the browser asks the user which program should open an unknown scheme. */
  function refuseAddresses(): void {
    navigation.addEventListener('navigate', event => {
      const outermost = location.ancestorOrigins[location.ancestorOrigins.length - 1] ?? location.href
      if (event.cancelable && refuses(rules, outermost, event.destination.url)) event.preventDefault()
    })
  }

  function redirectNewWindows(): void {
    const replacement = fakeWindow()
    window.open = (address, target, features) => {
      if (!isNewWindow(target ?? '_blank')) return openWindow.call(window, address, target, features)
      askForWindow(address)
      return popups ? replacement : null
    }
    addEventListener('click', followLink)
    addEventListener('auxclick', followLink)
    addEventListener('submit', ({ target, submitter }) => {
      const form = target as HTMLFormElement
      if (isNewWindow(submitter?.getAttribute('formtarget') ?? form.target)) form.target = '_self'
    })
  }

  /**
   * Requests a new window from a sandboxed frame. None opens, not even for a moment, but the browser reports its
   * address to the main process.
   */
  function askForWindow(address: string | URL | undefined): void {
    if (!popups || !address || String(address) === 'about:blank') return
    const sandbox = document.createElement('iframe')
    sandbox.hidden = true
    sandbox.sandbox.value = 'allow-same-origin'
    document.documentElement.append(sandbox)
    openWindow.call(sandbox.contentWindow, new URL(address, document.baseURI).href)
    sandbox.remove()
  }

  /** Returns a fake window for sites that first open an empty window and set its address later. */
  function fakeWindow(): Window {
    const location = { assign: askForWindow, replace: askForWindow, toString: () => 'about:blank' }
    Object.defineProperty(location, 'href', { get: () => 'about:blank', set: askForWindow })
    const nothing = () => {}
    const replacement = {
      closed: false,
      opener: null,
      focus: nothing,
      blur: nothing,
      close: nothing,
      postMessage: nothing,
    }
    Object.defineProperty(replacement, 'location', { get: () => location, set: askForWindow })
    return replacement as unknown as Window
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

  /**
   * Disables the browser's shortcuts for new windows, its developer tools and its lists, which have no place in the
   * launcher.
   */
  function disableBrowserShortcuts(): void {
    addEventListener('keydown', event => {
      const keys = event.shiftKey ? /^[cijntow]$/i : /^[hjnotuw]$/i
      const isWithControl = (event.ctrlKey || event.metaKey) && !event.altKey
      if (event.key === 'F12' || (isWithControl && keys.test(event.key))) event.preventDefault()
    })
  }
}
