import type { TemplateResult } from 'lit-html'

/** Presses a key in the open dialog. */
export const dialog = { press: (_key: string): void => {} }

/** Takes the place of `components/modal.ts` for a dialog whose only listener is for keys. */
export class Modal {
  close: (answer?: string) => void = () => {}
  readonly #content: (modal: unknown) => TemplateResult

  constructor({ content }: { readonly content: (modal: unknown) => TemplateResult }) {
    this.#content = content
  }

  open(): Promise<string | undefined> {
    const [listener] = this.#content(this).values as [(event: object) => void]
    dialog.press = key => listener({ key, target: null, preventDefault() {} })
    return new Promise(resolve => (this.close = resolve))
  }
}
