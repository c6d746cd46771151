import { promisify } from 'node:util'
import { withTimeLimit } from '../shared/async/time-limit.ts'
import { loadKoffi } from './koffi.ts'
import { isExcepted, proxyIn } from './proxy-lists.ts'

/** Set once the network has named a script, for this process and those that it starts. */
const scriptMark = 'LAUNCHER_NETWORK_PROXY'

/**
 * What Windows' settings say of an address, in the order in which browsers go by them: a script that the network names,
 * one that the user named, fixed proxies.
 */
export async function proxyFor({ href, hostname }: URL): Promise<string | null> {
  const { isNetworkAsked, script, proxies, exceptions } = readSettings()
  const fromNetwork = isNetworkAsked && process.env[scriptMark] ? await askInTime(href, '') : null
  const answer = fromNetwork ?? (script ? await askInTime(href, script) : null)
  if (answer !== null) return proxyIn(answer, href)
  return isExcepted(hostname, exceptions) ? null : proxyIn(proxies, href)
}

/** Where the network names none, as in most homes, Windows takes seconds to say so: too long for every request. */
export async function lookForNetworkScript(): Promise<void> {
  if (readSettings().isNetworkAsked && (await askScript('https://example.com/', '')) !== null) {
    process.env[scriptMark] = '1'
  }
}

/** Scripts that nobody brings, and when they may be asked again. */
const silentUntil = new Map<string, number>()

/** A company's script is out of reach at home. Windows would look for it longer than a request may take. */
async function askInTime(address: string, script: string): Promise<string | null> {
  if (Date.now() < (silentUntil.get(script) ?? 0)) return null
  const limit = { milliseconds: 5000, error: () => new Error('The proxy script does not come') }
  const answer = await withTimeLimit(askScript(address, script), limit).catch(() => null)
  if (answer === null) silentUntil.set(script, Date.now() + 120_000)
  return answer
}

function readSettings() {
  const found = { fAutoDetect: 0, lpszAutoConfigUrl: null, lpszProxy: null, lpszProxyBypass: null }
  calls().readSettings(found)
  return {
    isNetworkAsked: found.fAutoDetect !== 0,
    script: takeText(found.lpszAutoConfigUrl),
    proxies: takeText(found.lpszProxy),
    exceptions: takeText(found.lpszProxyBypass),
  }
}

/**
 * Asks the script at an address, or else the one that the network names. Empty for what is reached directly, null when
 * no script answers.
 */
async function askScript(address: string, script: string): Promise<string | null> {
  const { openSession, askScript, closeSession } = calls()
  const withoutProxy = 1
  const session = openSession(null, withoutProxy, null, null, 0)
  const [fromNetwork, named, byAllMeans] = [1, 2, 3]
  const request = script
    ? { dwFlags: named, lpszAutoConfigUrl: script }
    : { dwFlags: fromNetwork, dwAutoDetectFlags: byAllMeans }
  const answer = { dwAccessType: 0, lpszProxy: null, lpszProxyBypass: null }
  const isAnswered = await promisify(askScript.async)(session, address, request, answer)
  closeSession(session)
  const [proxies = ''] = [answer.lpszProxy, answer.lpszProxyBypass].map(takeText)
  return isAnswered ? proxies : null
}

/** Whoever gets a text from these calls has to free it. */
function takeText(text: unknown): string {
  if (!text) return ''
  const copy = loadKoffi().decode.string16(text)
  calls().free(text)
  return copy
}

function calls() {
  declared ??= declare()
  return declared
}
let declared: ReturnType<typeof declare> | undefined

function declare() {
  const koffi = loadKoffi()
  const library = koffi.load('winhttp.dll')
  const settings = koffi.struct({
    fAutoDetect: 'int32_t',
    lpszAutoConfigUrl: 'void *',
    lpszProxy: 'void *',
    lpszProxyBypass: 'void *',
  })
  const request = koffi.struct({
    dwFlags: 'uint32_t',
    dwAutoDetectFlags: 'uint32_t',
    lpszAutoConfigUrl: 'str16',
    lpvReserved: 'void *',
    dwReserved: 'uint32_t',
    fAutoLogonIfChallenged: 'int32_t',
  })
  const answer = koffi.struct({ dwAccessType: 'uint32_t', lpszProxy: 'void *', lpszProxyBypass: 'void *' })
  return {
    readSettings: library.func('__stdcall', 'WinHttpGetIEProxyConfigForCurrentUser', 'int32_t', [
      koffi.out(koffi.pointer(settings)),
    ]),
    openSession: library.func(
      'intptr_t __stdcall WinHttpOpen(str16 agent, uint32_t access, str16 proxy, str16 exceptions, uint32_t flags)',
    ),
    askScript: library.func('__stdcall', 'WinHttpGetProxyForUrl', 'int32_t', [
      'intptr_t',
      'str16',
      koffi.pointer(request),
      koffi.out(koffi.pointer(answer)),
    ]),
    closeSession: library.func('int32_t __stdcall WinHttpCloseHandle(intptr_t session)'),
    free: koffi.load('kernel32.dll').func('void * __stdcall GlobalFree(void *memory)'),
  }
}
