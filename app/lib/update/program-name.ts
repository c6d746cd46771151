import { open } from 'node:fs/promises'

/**
 * Reads the product name and version of a Windows program, such as "Quorel Launcher" and "2.5.0". Empty texts when it
 * has none.
 */
export async function readProgramInfo(file: string): Promise<{ readonly product: string; readonly version: string }> {
  const resources = await resourcesOf(file)
  return { product: textIn(resources, 'ProductName'), version: textIn(resources, 'ProductVersion') }
}

async function resourcesOf(file: string): Promise<Buffer> {
  const handle = await open(file)
  try {
    const { buffer: start } = await handle.read(Buffer.alloc(4096), 0, 4096, 0)
    const header = start.readUInt32LE(60)
    if (start.toString('latin1', 0, 2) !== 'MZ' || header > 2048) return Buffer.alloc(0)
    const sections = header + 24 + start.readUInt16LE(header + 20)
    const section = start.indexOf('.rsrc\0', sections, 'latin1')
    if (section < 0) return Buffer.alloc(0)
    const [length, position] = [start.readUInt32LE(section + 16), start.readUInt32LE(section + 20)]
    return (await handle.read(Buffer.alloc(length), 0, length, position)).buffer
  } finally {
    await handle.close()
  }
}

/**
 * Finds the value of `key`. It follows the key, aligned to four bytes; its length in characters stands four bytes
 * before the key.
 */
function textIn(resources: Buffer, key: string): string {
  const name = Buffer.from(`${key}\0`, 'utf16le')
  const at = resources.indexOf(name)
  if (at < 4) return ''
  const value = Math.ceil((at + name.length) / 4) * 4
  const text = resources.toString('utf16le', value, value + 2 * resources.readUInt16LE(at - 4))
  return text.split('\0')[0]?.trim() ?? ''
}
