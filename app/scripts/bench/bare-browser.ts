import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { browserFlags } from '../../../platform/shell/browser-settings.ts'
import { findBrowsers } from '../../../platform/shell/find-browser.ts'

export interface BareBrowser {
  readonly processId: number
  /** Milliseconds from the start of the browser to its first paint. */
  readonly firstPaint: number
  close(): Promise<void>
}

/** Empty page that reports when it was painted. Without a background colour the browser would not paint it. */
const emptyPage = `<!doctype html><style>html { background: #0f172a }</style><script>
  const tell = ([{ startTime }]) => fetch('/painted/' + (performance.timeOrigin + startTime))
  new PerformanceObserver(list => tell(list.getEntries())).observe({ type: 'paint', buffered: true })
</script>`

/** Opens a page in the launcher's browser with the same flags, but without the launcher. */
export async function openBareBrowser(folder: string, content = ''): Promise<BareBrowser> {
  const painted = Promise.withResolvers<number>()
  const server = createServer(({ url = '' }, answer) => {
    const [, time] = url.split('/painted/')
    if (time) painted.resolve(Number(time))
    answer.setHeader('Content-Type', 'text/html').end(url === '/' ? emptyPage + content : '')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const isRoot = process.getuid?.() === 0
  const flags = [
    ...browserFlags(folder, 'launcher'),
    ...(isRoot ? ['--no-sandbox'] : []),
    '--headless=new',
    `--app=${address}`,
  ]
  const browser = spawn(findBrowsers()[0] ?? '', flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const started = performance.timeOrigin + performance.now()
  const firstPaint = (await painted.promise) - started
  return {
    processId: browser.pid ?? 0,
    firstPaint,
    async close() {
      server.close()
      server.closeAllConnections()
      await end(browser)
    },
  }
}

async function end(browser: ChildProcess): Promise<void> {
  const ended = once(browser, 'exit')
  browser.kill()
  await ended
}
