import { createHash, type Hash, verify, X509Certificate } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { DerElement } from './der.ts'
import { isTrusted } from './windows-signatures.ts'

/**
 * Returns the signer that a program's certificate names. Null when the program is unsigned, was changed after signing,
 * or isn't trusted by Windows. Other systems can't judge the trust, so compare the result with a known signer.
 */
export async function signerOf(file: string): Promise<string | null> {
  try {
    const signer = await signingCertificate(file)
    return signer && (process.platform !== 'win32' || (await isTrusted(file))) ? signer.subject : null
  } catch {
    return null
  }
}

const contentHash = '1.2.840.113549.1.9.4'
const hashNames: Readonly<Record<string, string>> = {
  '1.3.14.3.2.26': 'sha1',
  '2.16.840.1.101.3.4.2.1': 'sha256',
  '2.16.840.1.101.3.4.2.2': 'sha384',
  '2.16.840.1.101.3.4.2.3': 'sha512',
}

/**
 * Returns the certificate whose key has signed the program's hash. Null when the signature doesn't match the program.
 */
export async function signingCertificate(file: string): Promise<X509Certificate | null> {
  const image = await readImage(file)
  if (!image) return null
  const signed = new DerElement(image.signature).item(1).item(0)
  const [content, certificates, signers] = [signed.item(2), signed.tagged(0xa0), signed.items.at(-1)]
  const signer = signers?.item(0)
  if (!certificates || !signer) return null
  const indirect = content.item(1).item(0)
  const [algorithm, fileHash] = indirect.item(1).items
  if (!algorithm || !fileHash) return null
  if (!(await hashOfImage(file, image, nameOf(algorithm.item(0)))).equals(fileHash.content)) return null

  const attributes = signer.tagged(0xa0)
  const attribute = attributes?.items.find(entry => entry.item(0).objectId === contentHash)
  const hashName = nameOf(signer.item(2).item(0))
  const hash = createHash(hashName).update(indirect.content).digest()
  if (!attributes || !attribute?.item(1).item(0).content.equals(hash)) return null

  const certificate = certificateOf(signer, certificates.items)
  const signature = signer.items.findLast(part => part.tag === 0x04)
  if (!certificate || !signature) return null
  // The signature covers the attributes with the tag of a set (0x31), not with the tag that they have in the file.
  const signedBytes = Buffer.concat([Buffer.of(0x31), attributes.bytes.subarray(1)])
  return verify(hashName, signedBytes, certificate.publicKey, signature.content) ? certificate : null
}

/**
 * Finds the certificate by issuer and serial number. Null when two different ones match: Windows might trust one, while
 * the other is a forgery with our name.
 */
function certificateOf(signer: DerElement, certificates: readonly DerElement[]): X509Certificate | null {
  const [issuer, serial] = [signer.item(1).item(0), signer.item(1).item(1)]
  const [found, ...others] = certificates.filter(entry => {
    const parts = entry.item(0).items
    // an optional version may precede the serial number
    const at = parts.findIndex(({ tag }) => tag === 0x02)
    return parts[at]?.bytes.equals(serial.bytes) && parts[at + 2]?.bytes.equals(issuer.bytes)
  })
  const isOnlyOne = found && others.every(other => other.bytes.equals(found.bytes))
  return isOnlyOne ? new X509Certificate(found.bytes) : null
}

function nameOf(algorithm: DerElement): string {
  const name = hashNames[algorithm.objectId]
  if (!name) throw new Error(`Unknown hash ${algorithm.objectId}`)
  return name
}

interface Image {
  readonly checksumAt: number
  readonly directoryAt: number
  readonly signatureAt: number
  readonly signature: Buffer
}

/** Finds the signature in a program file. Null when there is none, or when it isn't at the end of the file. */
async function readImage(file: string): Promise<Image | null> {
  const handle = await open(file)
  try {
    const { size } = await handle.stat()
    const read = async (position: number, length: number) => {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position)
      if (bytesRead < length) throw new Error('The program ends too early')
      return buffer
    }
    const start = await read(0, 64)
    const header = start.readUInt32LE(60)
    const optional = header + 24
    const fields = await read(header, 24 + 176)
    if (start.toString('latin1', 0, 2) !== 'MZ' || fields.toString('latin1', 0, 4) !== 'PE\0\0') return null
    const isWide = fields.readUInt16LE(24) === 0x20b
    const directoryAt = optional + (isWide ? 112 : 96) + 32
    const signatureAt = fields.readUInt32LE(directoryAt - header)
    const length = fields.readUInt32LE(directoryAt - header + 4)
    if (signatureAt === 0 || length < 8 || length > 16 * 1024 ** 2 || signatureAt + length !== size) return null
    const table = await read(signatureAt, length)
    if (table.readUInt16LE(6) !== 2) return null
    return { checksumAt: optional + 64, directoryAt, signatureAt, signature: table.subarray(8) }
  } finally {
    await handle.close()
  }
}

/** Hashes the program without the parts that signing itself changes. */
async function hashOfImage(
  file: string,
  { checksumAt, directoryAt, signatureAt }: Image,
  name: string,
): Promise<Buffer> {
  const hash = createHash(name)
  await addRange(hash, file, 0, checksumAt)
  await addRange(hash, file, checksumAt + 4, directoryAt)
  await addRange(hash, file, directoryAt + 8, signatureAt)
  return hash.digest()
}

async function addRange(hash: Hash, file: string, start: number, end: number): Promise<void> {
  for await (const chunk of createReadStream(file, { start, end: end - 1 })) hash.update(chunk)
}
