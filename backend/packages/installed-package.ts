import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { insidePackage, type PackageManifest, parseManifest } from './manifest.ts'
import { folderOf, type PackageStore, type StoredPackage } from './store.ts'

/** An installed package with what lies in it. */
export class InstalledPackage {
  readonly stored: StoredPackage
  readonly manifest: PackageManifest
  readonly folder: string
  readonly #files: ReadonlySet<string>

  private constructor(stored: StoredPackage, folder: string, manifest: PackageManifest, files: ReadonlySet<string>) {
    this.stored = stored
    this.manifest = manifest
    this.folder = folder
    this.#files = files
  }

  /** Throws when its files are no longer there. */
  static async open(store: PackageStore, stored: StoredPackage): Promise<InstalledPackage> {
    const folder = folderOf(store, stored)
    const [manifest, entries] = await Promise.all([
      readFile(path.join(folder, 'manifest.json'), 'utf8').then(parseManifest),
      readdir(folder, { recursive: true, withFileTypes: true }),
    ])
    const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
    return new InstalledPackage(stored, folder, manifest, new Set(files))
  }

  /** Whether a file of this name lies beside the manifest. */
  has(name: string): boolean {
    return this.#files.has(path.join(this.folder, name))
  }

  /** The full path of a file that the manifest names; undefined when the package does not bring it. */
  resolve(relative: string): string | undefined {
    const file = insidePackage(this.folder, relative)
    return file && this.#files.has(file) ? file : undefined
  }
}
