import { pageOrigin } from './browser-settings.ts'

const folder = '/__pictures/'

/** Local pictures that the page may show: only those that the main process has named to it. */
export class SharedPictures {
  readonly #files: string[] = []
  readonly #numbers = new Map<string, number>()

  addressOf(file: string): string {
    let number = this.#numbers.get(file)
    if (number === undefined) {
      number = this.#files.push(file) - 1
      this.#numbers.set(file, number)
    }
    return `${pageOrigin}${folder}${number}`
  }

  fileFor(pathname: string): string | undefined {
    return pathname.startsWith(folder) ? this.#files[Number(pathname.slice(folder.length))] : undefined
  }
}
