import type { NavigationRules } from '../types.ts'
import { refusesNavigation } from './navigation-rules.ts'

/** The first script of every page and frame of a foreign site. It gives the site no way to the launcher. */
export function siteScript(rules: NavigationRules, popups: boolean): string {
  return `(${runInSite})(${JSON.stringify(rules)}, ${popups}, ${refusesNavigation})`
}

/** Runs as text: it may use nothing from outside itself but types. */
function runInSite(rules: NavigationRules, popups: boolean, refuses: typeof refusesNavigation): void {
  const openWindow = window.open
  refuseAddresses()
  keepWindowsInside()
  keepBrowserKeysAway()

  /** Refused in time, or the browser asks the user which program should open an unknown scheme. */
  function refuseAddresses(): void {
    navigation.addEventListener('navigate', event => {
      const outermost = location.ancestorOrigins[location.ancestorOrigins.length - 1] ?? location.href
      if (event.cancelable && refuses(rules, outermost, event.destination.url)) event.preventDefault()
    })
  }

  function keepWindowsInside(): void {
    const standIn = windowStandIn()
    window.open = (address, target, features) => {
      if (!isNewWindow(target ?? '_blank')) return openWindow.call(window, address, target, features)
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

  /** In a sandbox no window opens, not even for a moment, yet the browser reports the address to the main process. */
  function askForWindow(address: string | URL | undefined): void {
    if (!popups || !address || String(address) === 'about:blank') return
    const sandbox = document.createElement('iframe')
    sandbox.hidden = true
    sandbox.sandbox.value = 'allow-same-origin'
    document.documentElement.append(sandbox)
    openWindow.call(sandbox.contentWindow, new URL(address, document.baseURI).href)
    sandbox.remove()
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
