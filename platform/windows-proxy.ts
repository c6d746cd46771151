import { promisify } from 'node:util'
import { withTimeLimit } from '../shared/async/time-limit.ts'
import { loadKoffi, onFirstUse } from './koffi.ts'
import { isExcepted, proxyIn } from './proxy-lists.ts'

/**
 * Environment variable that is set when the network announces a proxy script. The processes that this one starts
 * inherit it.
 */
const networkScriptVariable = 'LAUNCHER_NETWORK_PROXY'

/** Environment variable with the address of the user's proxy script, if that script could not be reached. */
const unreachableScriptVariable = 'LAUNCHER_SILENT_PROXY_SCRIPT'

/**
 * Returns the proxy for an address from the settings of Windows. As in browsers, a script that the network announces
 * comes first, then the user's own script, then fixed proxies.
 */
export async function proxyFor({ href, hostname }: URL): Promise<string | null> {
  const { isNetworkAsked, script, proxies, exceptions } = readSettings()
  const fromNetwork = isNetworkAsked && process.env[networkScriptVariable] ? await askScript(href, '') : null
  const answer = fromNetwork ?? (await askUsersScript(href, script))
  if (answer !== null) return proxyIn(answer, href)
  return isExcepted(hostname, exceptions) ? null : proxyIn(proxies, href)
}

/**
 * Finds out in advance whether the network announces a proxy script. Where it doesn't, as in most homes, Windows needs
 * seconds to say so, too long for every request. Asks the user's script too, since a short command could not end while
 * Windows waits for it.
 */
export async function lookForNetworkScript(): Promise<void> {
  const { isNetworkAsked, script } = readSettings()
  const address = 'https://example.com/'
  await askUsersScript(address, script)
  if (isNetworkAsked && (await askScript(address, '')) !== null) process.env[networkScriptVariable] = '1'
}

/**
 * Asks the proxy script from the user's settings, for at most 5 s: a company's script can't be reached from home, and
 * Windows would wait longer than a request may take.
 */
async function askUsersScript(address: string, script: string): Promise<string | null> {
  if (script === '' || script === process.env[unreachableScriptVariable]) return null
  const limit = {
    milliseconds: 5000,
    error: () => new Error('The proxy script does not come'),
    end() {
      process.env[unreachableScriptVariable] = script
    },
  }
  return withTimeLimit(askScript(address, script), limit).catch(() => null)
}

function readSettings() {
  const found = { fAutoDetect: 0, lpszAutoConfigUrl: null, lpszProxy: null, lpszProxyBypass: null }
  calls().readSettings(found)
  return {
    isNetworkAsked: found.fAutoDetect !== 0,
    script: readAndFree(found.lpszAutoConfigUrl),
    proxies: readAndFree(found.lpszProxy),
    exceptions: readAndFree(found.lpszProxyBypass),
  }
}

/**
 * Asks the proxy script at the address `script`, or the one that the network announces if that is empty. Returns an
 * empty text when no proxy is needed, and null when no script answers.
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
  const [proxies = ''] = [answer.lpszProxy, answer.lpszProxyBypass].map(readAndFree)
  return isAnswered ? proxies : null
}

/** Copies a text that Windows has allocated, and frees it. */
function readAndFree(text: unknown): string {
  if (!text) return ''
  const copy = loadKoffi().decode.string16(text)
  calls().free(text)
  return copy
}

const calls = onFirstUse(declare)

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
