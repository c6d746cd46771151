import { createHash } from 'node:crypto'
import { pageOrigin } from './browser-settings.ts'

const folder = '/__pictures/'

/** Local images that the page may show: only those whose address the main process has given it. */
export class SharedImages {
  readonly #files = new Map<string, string>()

  /** Returns the same address in each run, so that the page can cache what it has made of an image. */
  addressOf(file: string): string {
    const name = createHash('sha256').update(file).digest('base64url')
    this.#files.set(name, file)
    return `${pageOrigin}${folder}${name}`
  }

  fileFor(pathname: string): string | undefined {
    return pathname.startsWith(folder) ? this.#files.get(pathname.slice(folder.length)) : undefined
  }
}
