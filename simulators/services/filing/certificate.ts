/*
 * Builds an X.509 certificate by nesting ASN.1 elements as buffers, from the inside out. The
 * content is signed with a key pair made anew on each call, then wrapped with its signature and
 * written as PEM text.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'

export interface Certificate {
  readonly cert: string
  readonly key: string
  /** Digest by which a browser can accept the certificate. */
  readonly fingerprint: string
}

/** Creates a self-signed certificate for `127.0.0.1` that is valid from a day before `now` until a day after. */
export function makeCertificate(now = Date.now()): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const owner = publicKey.export({ type: 'spki', format: 'der' })
  // Used below as both issuer and subject, which makes the certificate self-signed.
  const name = sequence(element(0x31, sequence(commonName, element(0x0c, Buffer.from('127.0.0.1')))))
  const day = 24 * 60 * 60 * 1000
  const validity = sequence(time(now - day), time(now + day))
  const address = element(0x87, Buffer.from([127, 0, 0, 1]))
  const names = sequence(alternativeName, element(0x04, sequence(address)))
  const serial = element(0x02, Buffer.from([1]))
  const version = element(0xa0, element(0x02, Buffer.from([2])))
  const extensions = element(0xa3, sequence(names))
  const content = sequence(version, serial, ecdsa, name, validity, name, owner, extensions)
  // Signs the very bytes that go into the certificate below. Any change to `content` after this
  // would invalidate the signature.
  const signature = element(0x03, Buffer.from([0]), sign('sha256', content, privateKey))
  const text =
    sequence(content, ecdsa, signature)
      .toString('base64')
      .match(/.{1,64}/g) ?? []
  // The fingerprint is the digest of the public key, not of the certificate, so it differs on each
  // call.
  return {
    cert: ['-----BEGIN CERTIFICATE-----', ...text, '-----END CERTIFICATE-----', ''].join('\n'),
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    fingerprint: createHash('sha256').update(owner).digest('base64'),
  }
}

const commonName = objectId('550403')
const alternativeName = objectId('551d11')
const ecdsa = sequence(objectId('2a8648ce3d040302'))

function objectId(hexadecimal: string): Buffer {
  return element(0x06, Buffer.from(hexadecimal, 'hex'))
}

function time(milliseconds: number): Buffer {
  // The ISO text has 17 digits. The slice drops the first two of the year and the three of the
  // milliseconds, which leaves 12.
  const text = new Date(milliseconds).toISOString().replace(/\D/g, '').slice(2, 14)
  return element(0x17, Buffer.from(`${text}Z`))
}

function sequence(...parts: readonly Buffer[]): Buffer {
  return element(0x30, ...parts)
}

/** Returns an ASN.1 element: tag, length and content. */
function element(tag: number, ...parts: readonly Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const { length } = content
  // Lengths below 128 take one byte. 200 becomes 0x81, 200 and 300 becomes 0x82, 1, 44. Two length
  // bytes reach up to 65535.
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255]
  return Buffer.concat([Buffer.from([tag, ...size]), content])
}
