import { createHash } from 'node:crypto'
import { pageOrigin } from './browser-settings.ts'

const folder = '/__pictures/'

/** Local pictures that the page may show: only those that the main process has named to it. */
export class SharedPictures {
  readonly #files = new Map<string, string>()

  /** The same in each run, so that the page can remember what it has made of a picture. */
  addressOf(file: string): string {
    const name = createHash('sha256').update(file).digest('base64url')
    this.#files.set(name, file)
    return `${pageOrigin}${folder}${name}`
  }

  fileFor(pathname: string): string | undefined {
    return pathname.startsWith(folder) ? this.#files.get(pathname.slice(folder.length)) : undefined
  }
}
