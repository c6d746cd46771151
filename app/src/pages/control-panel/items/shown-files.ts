import { noChange } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive, type ElementPart } from 'lit-html/directive.js'
import { inView } from '../../../utils/in-view.ts'
import { playableAddress } from '../workflow/audio/file-address.ts'

/** Addresses by the property of a picture or film that takes them. */
type Files = Readonly<Partial<Record<'src' | 'poster', string>>>

/** Opens local files once their element comes into view, and lets go of them with the element. */
class ShownFiles extends AsyncDirective {
  #version: unknown
  #element: Element | undefined
  #opened: readonly string[] = []

  override render(_files: Files, _version: unknown) {
    return noChange
  }

  override update({ element }: ElementPart, [files, version]: [Files, unknown]) {
    if (version === this.#version) return noChange
    this.disconnected()
    this.#version = version
    this.#element = element
    inView.watch(element, () => void this.#open(element, files))
    return noChange
  }

  override disconnected(): void {
    if (this.#element) inView.forget(this.#element)
    for (const address of this.#opened) URL.revokeObjectURL(address)
    this.#opened = []
    this.#version = undefined
  }

  async #open(element: Element, files: Files): Promise<void> {
    const version = this.#version
    const names = Object.keys(files) as (keyof Files)[]
    const addresses = await Promise.all(names.map(name => playableAddress(files[name] ?? '')))
    if (version === this.#version) {
      this.#opened = addresses
      Object.assign(element, Object.fromEntries(names.map((name, index) => [name, addresses[index]])))
    } else for (const address of addresses) URL.revokeObjectURL(address)
  }
}

/** The files are opened anew when the version is another one. */
export const showsFiles = directive(ShownFiles)
