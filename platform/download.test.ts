import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { delay } from '../shared/async/time-limit.ts'
import { type DownloadRules, downloadFile } from './download.ts'

const rules: DownloadRules = {
  addressOf: address => new URL(address),
  redirectStatuses: [302],
  maxRedirects: 2,
  timeoutMs: 300,
  messages: {
    tooManyRedirects: 'too many',
    withoutLocation: status => `${status} leads nowhere`,
    noData: 'no data',
  },
}

async function serve(answer: RequestListener) {
  const server = createServer(answer)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-download-'))
  onTestFinished(async () => {
    server.closeAllConnections()
    server.close()
    await rm(folder, { recursive: true })
  })
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { address, folder, file: path.join(folder, 'setup.exe') }
}

test('a download follows redirects, checks each address and reports its progress', async () => {
  const asked: string[] = []
  const { address, file } = await serve(({ url = '' }, response) => {
    const hop = Number(url.slice(1))
    if (hop < 2) response.writeHead(302, { location: `/${hop + 1}` }).end('elsewhere')
    else response.end('installer')
  })
  const told: number[][] = []
  await downloadFile(file, `${address}/0`, {
    ...rules,
    addressOf: next => new URL(asked[asked.push(next) - 1] ?? ''),
    onProgress: (received, length) => void told.push([received, length]),
  })
  expect(await readFile(file, 'utf8')).toBe('installer')
  expect(asked).toEqual([`${address}/0`, `${address}/1`, `${address}/2`])
  expect([told[0], told.at(-1)]).toEqual([
    [0, 9],
    [9, 9],
  ])
})

test.each<[string, RequestListener, Partial<DownloadRules>, string]>([
  ['a circle', (_, response) => response.writeHead(302, { location: '/' }).end(), {}, 'too many'],
  ['a redirect to nowhere', (_, response) => response.writeHead(302).end(), {}, '302 leads nowhere'],
  ['a redirect of another kind', (_, response) => response.writeHead(303, { location: '/' }).end(), {}, 'HTTP 303'],
  ['a refusal', (_, response) => response.writeHead(404).end(), {}, 'HTTP 404'],
  ['a server that never answers', () => {}, { hasAlternatives: true }, 'aborted'],
  ['a transfer that stops', (_, response) => void response.write('inst'), {}, 'no data'],
  [
    'a connection that breaks for good, where other servers have the file',
    (_, response) => void response.writeHead(200, { 'content-length': 9 }).write('inst', () => response.destroy()),
    { hasAlternatives: true },
    'aborted',
  ],
  [
    'a listener that never ends',
    (_, response) => response.end('installer'),
    { onProgress: () => new Promise(() => {}) },
    'no data',
  ],
  [
    'a listener that refuses more',
    (_, response) => response.end('installer'),
    {
      onProgress() {
        throw new Error('enough')
      },
    },
    'enough',
  ],
])('a download deletes its incomplete file after %s', async (_case, answer, more, reason) => {
  const { address, file, folder } = await serve(answer)
  await expect(downloadFile(file, address, { ...rules, ...more })).rejects.toThrow(reason)
  expect(await readdir(folder)).toEqual([])
})

test.each([
  ['continues where the connection broke', ['"1"', '"1"'], [undefined, 'bytes=4-']],
  ['begins again when the server has another version by now', ['"1"', '"2"'], [undefined, 'bytes=4-']],
  ['begins again when the server names no version', ['', ''], [undefined, undefined]],
])('a download %s', async (_case, etags, ranges) => {
  const asked: unknown[] = []
  const { address, file, folder } = await serve(({ headers }, response) => {
    const etag = etags[asked.length]
    asked.push(headers.range)
    const isRest = headers.range !== undefined && headers['if-range'] === etag
    const content = isRest ? 'aller' : 'installer'
    const range = isRest ? { 'content-range': 'bytes 4-8/9' } : {}
    response.writeHead(isRest ? 206 : 200, { 'content-length': content.length, ...(etag && { etag }), ...range })
    if (asked.length > 1) response.end(content)
    else response.write('inst', () => setTimeout(() => response.destroy(), 50))
  })
  await downloadFile(file, address, { ...rules, timeoutMs: 5000, hasAlternatives: etags[0] !== '' })
  expect([await readFile(file, 'utf8'), asked]).toEqual(['installer', ranges])
  expect(await readdir(folder)).toEqual(['setup.exe'])
})

test('a long download keeps its connection while data arrives', async () => {
  let connections = 0
  const { address, file } = await serve(async (_, response) => {
    connections += 1
    for (let part = 0; part < 15; part += 1) {
      response.write(Buffer.alloc(32 * 1024))
      await delay(50)
    }
    response.end()
  })
  await downloadFile(file, address, { ...rules, timeoutMs: 1000 })
  expect([connections, (await stat(file)).size]).toEqual([1, 15 * 32 * 1024])
})

test('a download of a new file never replaces another one', async () => {
  const { address, file } = await serve((_, response) => response.end('new'))
  await writeFile(file, 'old')
  await expect(downloadFile(file, address, { ...rules, isNewFile: true })).rejects.toThrow('EEXIST')
  expect(await readFile(file, 'utf8')).toBe('old')
})
