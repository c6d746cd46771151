import { isExcepted, proxyIn } from './proxy-lists.ts'

declare module 'node:http' {
  /** Missing in the types so far. Returns a function that restores the former settings. */
  function setGlobalProxyFromEnv(settings: { readonly http_proxy: string; readonly https_proxy: string }): () => void
}

/** Like `fetch`, but uses the same proxy as the user's browser. */
export function fetchFromWeb(address: URL, options: RequestInit): Promise<Response> {
  return byUsersProxy(address, () => fetch(address, options))
}

/**
 * Sends a request through the proxy of the user's browser: some companies, dormitories and countries have no other way
 * to the web. `send` must begin its request synchronously. The settings are read each time, since the user may change
 * them.
 */
export async function byUsersProxy<Answer>(address: URL, send: () => Promise<Answer>): Promise<Answer> {
  const proxy = isThisComputer(address) ? null : await proxyFor(address).catch(() => null)
  if (!proxy) return send()
  // An `import` would load a megabyte of code, even into a process that never gets here
  const http = process.getBuiltinModule('node:http')
  const restore = http.setGlobalProxyFromEnv({ http_proxy: proxy, https_proxy: proxy })
  try {
    return send()
  } finally {
    restore()
  }
}

/**
 * Looks for a proxy that the network itself announces, as in some companies. Call it soon after the start of a program
 * that keeps running.
 */
export async function lookForNetworkProxy(): Promise<void> {
  if (process.platform === 'win32') await (await import('./windows-proxy.ts')).lookForNetworkScript()
}

function isThisComputer({ hostname }: URL): boolean {
  return /^(127\.[\d.]+|\[::1\]|(.+\.)?localhost)$/.test(hostname)
}

async function proxyFor(address: URL): Promise<string | null> {
  if (process.platform === 'win32') return (await import('./windows-proxy.ts')).proxyFor(address)
  return proxyOfEnvironment(address, process.env)
}

/**
 * Reads the proxy from the environment, as browsers on Linux do. A name in `no_proxy` covers all hosts that end with
 * it.
 */
function proxyOfEnvironment({ href, protocol, hostname }: URL, environment: NodeJS.ProcessEnv): string | null {
  const setting = (name: string) => environment[name] || environment[name.toUpperCase()] || ''
  const exceptions = setting('no_proxy').replace(/[^\s,]+/g, '*$&')
  return isExcepted(hostname, exceptions) ? null : proxyIn(setting(`${protocol.slice(0, -1)}_proxy`), href)
}
