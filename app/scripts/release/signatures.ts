import { execFile } from 'node:child_process'
import { rename } from 'node:fs/promises'
import { promisify } from 'node:util'
import { signingCertificate } from '../../../platform/authenticode.ts'
import { errorText } from '../../../shared/results.ts'
import { ReleaseFailure, type Signing, type Workshop } from './workshop.ts'

export interface Signature {
  /** "Valid", or Windows' name for the problem. */
  readonly status: string
  readonly statusMessage: string
  /** Owner of the certificate, such as "CN=Quorel, O=Quorel Ltd"; empty for an unsigned file. */
  readonly subject: string
}

export async function signFile(file: string, description: string, signing: Signing): Promise<void> {
  const signed = `${file}.signed`
  const certificate = ['-certs', signing.certificate, '-key', signing.key, '-h', 'sha256']
  const timestamp = signing.timestamp ? ['-ts', signing.timestamp] : []
  const items = ['sign', ...certificate, ...timestamp, '-n', description, '-in', file, '-out', signed]
  await promisify(execFile)('osslsigncode', items)
  await rename(signed, file)
}

/** Reads a file's signature. Treats an unreadable one as missing, and never throws. */
export async function signatureInfo(file: string, authorities: string): Promise<Signature> {
  const items = ['verify', '-CAfile', authorities, '-TSA-CAfile', authorities, '-in', file]
  return new Promise(resolve => {
    execFile('osslsigncode', items, { maxBuffer: 16 * 1024 * 1024 }, (error, output, note) => {
      const report = `${output}\n${note}`
      const subject = subjectIn(report)
      if (!error) return resolve({ status: 'Valid', statusMessage: 'Signature verified.', subject })
      const status = typeof error.code !== 'number' ? 'Unknown' : subject === '' ? 'NotSigned' : problemIn(report)
      resolve({ status, statusMessage: lastLineOf(note) || errorText(error), subject })
    })
  })
}

export function signatureIsValid({ status, subject }: Signature): boolean {
  return subject !== '' && status.toLowerCase() === 'valid'
}

/** Throws unless the file has a valid RSA signature: new versions of Windows 11 accept no other keys. */
export async function requireSignature(label: string, file: string, workshop: Workshop): Promise<Signature> {
  const signature = await signatureInfo(file, workshop.authorities)
  if (!signatureIsValid(signature)) {
    throw new ReleaseFailure(`${label} 的 Authenticode 签名无效（${signature.status || 'Unknown'}）：${file}`)
  }
  const certificate = await signingCertificate(file)
  if (certificate?.publicKey.asymmetricKeyType === 'rsa') return signature
  throw new ReleaseFailure(`${label} 的签名证书不是 RSA 证书，Windows 11 智能应用控制会拦截：${file}`)
}

function problemIn(report: string): string {
  const digest = (kind: string) => new RegExp(`${kind} message digest\\s*: (\\w+)`).exec(report)?.[1]
  return digest('Current') === digest('Calculated') ? 'NotTrusted' : 'HashMismatch'
}

/**
 * Converts a subject such as "/C=FR/O=Name, Ltd/CN=Name" to Windows' notation. Non-ASCII characters come as escaped
 * bytes.
 */
function subjectIn(report: string): string {
  const line = /Signer's certificate:[\s\S]*?Subject: *(.*)/.exec(report)?.[1]?.trim() ?? ''
  const bytes = line.replace(/\\x([0-9A-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
  const components = Buffer.from(bytes, 'latin1')
    .toString('utf8')
    .split(/\/(?=[\w.]+=)/)
  return components.filter(Boolean).reverse().join(', ')
}

function lastLineOf(text: string): string {
  return text.trim().split('\n').at(-1)?.trim() ?? ''
}
