/*
 * Tests the parsing of proxy lists and exceptions with plain texts, then sends requests through a
 * local proxy. That proxy leads every tunnel to one local site and records in `asked` which host
 * was wanted, so the test can tell proxied requests from direct ones.
 */
import { createServer, type IncomingMessage } from 'node:http'
import https from 'node:https'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { byUsersProxy, fetchFromWeb } from './proxy.ts'
import { isExcepted, proxyIn } from './proxy-lists.ts'

test.each([
  ['127.0.0.1:7890', 'https://a.example', 'http://127.0.0.1:7890'],
  ['http=one:80;https=two:81', 'https://a.example', 'http://two:81'],
  ['http=one:80 https=two:81', 'http://a.example', 'http://one:80'],
  ['https=https://safe:443/', 'https://a.example', 'https://safe:443'],
  ['first:80;second:80', 'https://a.example', 'http://first:80'],
  ['socks=127.0.0.1:1080', 'https://a.example', null],
  ['', 'https://a.example', null],
])('with the proxies "%s", a request to %s goes through %s', (list, address, proxy) => {
  expect(proxyIn(list, address)).toBe(proxy)
})

test.each([
  ['shop.example', 'localhost;*.Example', true],
  ['example', '*.example;<local>', true],
  ['shop.example.com', '*.example;<local>;https://other.example:443', false],
  ['other.example', 'https://other.example:443', true],
  ['192.168.7.1', '10.*;192.168.*', true],
  ['shop.example', '', false],
])('the host %s is among the exceptions "%s": %s', (host, list, is) => {
  expect(isExcepted(host, list)).toBe(is)
})

/** Hosts that the proxy was asked for. They have no address, so only the proxy can reach them. */
const asked: string[] = []
/**
 * Answers with the host that was asked for, which shows that the name survived the way through the
 * proxy.
 */
const site = createServer((request, response) => response.end(request.headers.host))
const proxy = createServer()
proxy.on('connect', (request: IncomingMessage, client: Socket) => {
  asked.push(request.url ?? '')
  // The client sends its request as soon as it reads this 200, so the connection to the site has
  // to be open first.
  const server = connect((site.address() as AddressInfo).port, '127.0.0.1', () =>
    client.write('HTTP/1.1 200 OK\r\n\r\n'),
  )
  server.pipe(client).pipe(server)
})
beforeAll(async () => {
  for (const server of [site, proxy]) await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => vi.unstubAllEnvs())
afterAll(() => {
  for (const server of [site, proxy]) server.close()
})

test('requests follow the settings of the moment, and never leave for this computer', async () => {
  const fetchText = (address: string) =>
    fetchFromWeb(new URL(address), {}).then(
      answer => answer.text(),
      () => 'unreachable',
    )
  const here = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  expect(await fetchText('http://shop.invalid/')).toBe('unreachable')
  vi.stubEnv('http_proxy', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  vi.stubEnv('no_proxy', 'other.invalid')
  expect(await Promise.all(['http://shop.invalid/', 'http://other.invalid/', here].map(fetchText))).toEqual([
    'shop.invalid',
    'unreachable',
    new URL(here).host,
  ])
  vi.stubEnv('https_proxy', process.env.http_proxy)
  const download = new URL('https://files.invalid')
  // The site speaks no TLS, so this download fails. The error resolves the promise too, since only
  // the proxy's record matters here.
  await byUsersProxy(download, () => new Promise(resolve => https.get(download, resolve).on('error', resolve)))
  expect(asked).toEqual(['shop.invalid:80', 'files.invalid:443'])
})
