import { noChange } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive, type ElementPart } from 'lit-html/directive.js'
import { inView } from '../../../utils/in-view.ts'
import { playableAddress } from '../workflow/audio/file-address.ts'

/** Addresses by the property of the `img` or `video` that they are set on. */
type Files = Readonly<Partial<Record<'src' | 'poster', string>>>

/** Sets the files of an element when it comes into view, and releases them when the element is removed. */
class ShownFiles extends AsyncDirective {
  #version: unknown
  #element: Element | undefined
  #openFiles: readonly string[] = []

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
    for (const address of this.#openFiles) URL.revokeObjectURL(address)
    this.#openFiles = []
    this.#version = undefined
  }

  async #open(element: Element, files: Files): Promise<void> {
    const version = this.#version
    const names = Object.keys(files) as (keyof Files)[]
    const addresses = await Promise.all(names.map(name => playableAddress(files[name] ?? '')))
    if (version === this.#version) {
      this.#openFiles = addresses
      Object.assign(element, Object.fromEntries(names.map((name, index) => [name, addresses[index]])))
    } else for (const address of addresses) URL.revokeObjectURL(address)
  }
}

/** Shows files in an element. They are loaded again when the version changes. */
export const showsFiles = directive(ShownFiles)
