import { promisify } from 'node:util'
import { withTimeLimit } from '../shared/async/time-limit.ts'
import { loadKoffi, onFirstUse } from './koffi.ts'
import { isExcepted, proxyIn } from './proxy-lists.ts'

/** Set once the network has named a script, for this process and those that it starts. */
const scriptMark = 'LAUNCHER_NETWORK_PROXY'

/** The same for the user's script once nobody has brought it. */
const silenceMark = 'LAUNCHER_SILENT_PROXY_SCRIPT'

/**
 * What Windows' settings say of an address, in the order in which browsers go by them: a script that the network names,
 * one that the user named, fixed proxies.
 */
export async function proxyFor({ href, hostname }: URL): Promise<string | null> {
  const { isNetworkAsked, script, proxies, exceptions } = readSettings()
  const fromNetwork = isNetworkAsked && process.env[scriptMark] ? await askScript(href, '') : null
  const answer = fromNetwork ?? (await askUsersScript(href, script))
  if (answer !== null) return proxyIn(answer, href)
  return isExcepted(hostname, exceptions) ? null : proxyIn(proxies, href)
}

/**
 * Where the network names none, as in most homes, Windows takes seconds to say so: too long for every request. The user's
 * script is asked for too, since a short command could not end while Windows waits for it.
 */
export async function lookForNetworkScript(): Promise<void> {
  const { isNetworkAsked, script } = readSettings()
  const address = 'https://example.com/'
  await askUsersScript(address, script)
  if (isNetworkAsked && (await askScript(address, '')) !== null) process.env[scriptMark] = '1'
}

/** That of a company may be out of reach at home. Windows would wait for it longer than a request may take. */
async function askUsersScript(address: string, script: string): Promise<string | null> {
  if (script === '' || script === process.env[silenceMark]) return null
  const limit = {
    milliseconds: 5000,
    error: () => new Error('The proxy script does not come'),
    end() {
      process.env[silenceMark] = script
    },
  }
  return withTimeLimit(askScript(address, script), limit).catch(() => null)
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
