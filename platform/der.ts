/**
 * One element of a certificate or signature (DER): a tag, a length and its content. Throws when the element is cut off.
 */
export class DerElement {
  readonly tag: number
  readonly content: Buffer
  /** The whole element, with its tag and length. */
  readonly bytes: Buffer

  constructor(buffer: Buffer) {
    const first = buffer.readUInt8(1)
    const lengthBytes = first < 0x80 ? 0 : first & 0x7f
    const length = lengthBytes === 0 ? first : buffer.readUIntBE(2, lengthBytes)
    const start = 2 + lengthBytes
    if (start + length > buffer.length) throw new Error('The element is cut off')
    this.tag = buffer.readUInt8(0)
    this.content = buffer.subarray(start, start + length)
    this.bytes = buffer.subarray(0, start + length)
  }

  get items(): DerElement[] {
    const items: DerElement[] = []
    for (let at = 0; at < this.content.length; ) {
      const item = new DerElement(this.content.subarray(at))
      items.push(item)
      at += item.bytes.length
    }
    return items
  }

  item(index: number): DerElement {
    const item = this.items[index]
    if (!item) throw new Error('An element is missing')
    return item
  }

  tagged(tag: number): DerElement | undefined {
    return this.items.find(item => item.tag === tag)
  }

  get objectId(): string {
    const [first = 0, ...rest] = this.content
    const numbers = [Math.floor(first / 40), first % 40]
    let number = 0
    for (const byte of rest) {
      number = number * 128 + (byte & 0x7f)
      if (byte < 0x80) {
        numbers.push(number)
        number = 0
      }
    }
    return numbers.join('.')
  }
}
