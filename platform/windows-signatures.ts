import { promisify } from 'node:util'
import { withTimeLimit } from '../shared/async/time-limit.ts'
import { loadKoffi, onFirstUse } from './koffi.ts'

/**
 * Asks Windows whether it trusts the signature of a program. Windows may look on the web whether the certificate was
 * revoked. If that takes too long, asks again without the web.
 */
export async function isTrusted(file: string): Promise<boolean> {
  const limit = { milliseconds: 20_000, error: () => new Error('Windows waits for the web') }
  return withTimeLimit(verify(file, 0), limit).catch(() => verify(file, withoutWeb))
}

const withoutWeb = 0x1000

/** Runs in another thread, since Windows reads the whole file. */
async function verify(file: string, options: number): Promise<boolean> {
  const { verifyTrust, requestSize, fileSize } = calls()
  const [noWindow, subjectIsFile] = [2, 1]
  // The request has no `stateAction`: Windows then frees what it has allocated for the answer
  const result = await promisify(verifyTrust.async)(0, programSignature, {
    size: requestSize,
    userInterface: noWindow,
    subjectKind: subjectIsFile,
    file: { size: fileSize, path: file },
    options,
  })
  return result === 0
}

/** Id of the check that Windows itself makes before it starts a downloaded program. */
const programSignature = Buffer.from('6bc5aa0044cdd0118cc200c04fc295ee', 'hex')

const calls = onFirstUse(declare)

function declare() {
  const koffi = loadKoffi()
  const file = koffi.struct({ size: 'uint32_t', path: 'str16', handle: 'void *', knownSubject: 'void *' })
  const request = koffi.struct({
    size: 'uint32_t',
    policyData: 'void *',
    subjectData: 'void *',
    userInterface: 'uint32_t',
    revocationChecks: 'uint32_t',
    subjectKind: 'uint32_t',
    file: koffi.pointer(file),
    stateAction: 'uint32_t',
    state: 'void *',
    reserved: 'void *',
    options: 'uint32_t',
    context: 'uint32_t',
    signatureSettings: 'void *',
  })
  return {
    requestSize: koffi.sizeof(request),
    fileSize: koffi.sizeof(file),
    verifyTrust: koffi
      .load('wintrust.dll')
      .func('__stdcall', 'WinVerifyTrust', 'int32_t', ['intptr_t', 'void *', koffi.pointer(request)]),
  }
}
