import path from 'node:path'

/**
 * Returns the proxy for an address from a list in the format of Windows: `host:port` for all addresses, or
 * `http=host:port;https=…`. Null when the list has none that we can use.
 */
export function proxyIn(list: string, address: string): string | null {
  const entries = list.split(/[;\s]+/).map(entry => /^(?:(\w+)=)?(?:(https?):\/\/)?([^=/]+)\/?$/.exec(entry))
  const isFor = (kind: string | undefined) => kind === undefined || address.startsWith(`${kind}:`)
  const [, , protocol = 'http', host] = entries.find(entry => entry && isFor(entry[1])) ?? []
  return host ? `${protocol}://${host}` : null
}

/**
 * True when a host is reached without a proxy. The list has patterns such as `*.example`, `192.168.*` and `<local>`.
 */
export function isExcepted(host: string, list: string): boolean {
  return list.split(/[;,\s]+/).some(pattern => {
    if (pattern === '<local>') return !host.includes('.')
    const name = pattern.replace(/^\w+:\/\//, '').replace(/:\d+$/, '')
    return path.posix.matchesGlob(host, name.toLowerCase())
  })
}
