import { isExcepted, proxyIn } from './proxy-lists.ts'

declare module 'node:http' {
  /** Not in the types yet. Gives back what puts the former settings in force again. */
  function setGlobalProxyFromEnv(settings: { readonly http_proxy: string; readonly https_proxy: string }): () => void
}

/** `fetch` for everything on the web: by the way that the user's browser takes there. */
export function fetchFromWeb(address: URL, options: RequestInit): Promise<Response> {
  return byUsersProxy(address, () => fetch(address, options))
}

/**
 * In companies, dormitories and some countries there is no way to the web but by a proxy. `send` must begin its request at
 * once. The settings are read each time, since the user may change them.
 */
export async function byUsersProxy<Answer>(address: URL, send: () => Promise<Answer>): Promise<Answer> {
  const proxy = isThisComputer(address) ? null : await proxyFor(address).catch(() => null)
  if (!proxy) return send()
  // An `import` would bring a megabyte of code along, which a process that never gets here keeps for nothing
  const http = process.getBuiltinModule('node:http')
  const putBack = http.setGlobalProxyFromEnv({ http_proxy: proxy, https_proxy: proxy })
  try {
    return send()
  } finally {
    putBack()
  }
}

/** In some companies the network itself names the proxy. For a program that stays, soon after its start. */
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

/** As browsers on Linux read it. There a name stands for all that end with it. */
function proxyOfEnvironment({ href, protocol, hostname }: URL, environment: NodeJS.ProcessEnv): string | null {
  const setting = (name: string) => environment[name] || environment[name.toUpperCase()] || ''
  const exceptions = setting('no_proxy').replace(/[^\s,]+/g, '*$&')
  return isExcepted(hostname, exceptions) ? null : proxyIn(setting(`${protocol.slice(0, -1)}_proxy`), href)
}
