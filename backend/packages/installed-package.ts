import path from 'node:path'
import { entriesBelow, readIfThere } from '../../platform/file-lookup.ts'
import { insidePackage, type PackageManifest, parseManifest } from './manifest.ts'
import { folderOf, type PackageStore, type StoredPackage } from './store.ts'

/** An installed package with its manifest and the names of its files. */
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

  /** Throws if the package's files are gone. */
  static async open(store: PackageStore, stored: StoredPackage): Promise<InstalledPackage> {
    const folder = folderOf(store, stored)
    const [manifest, entries] = await Promise.all([
      readIfThere(path.join(folder, 'manifest.json')).then(parseManifest),
      entriesBelow(folder),
    ])
    const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
    return new InstalledPackage(stored, folder, manifest, new Set(files))
  }

  /** Returns true if a file of this name is in the package's folder, beside the manifest. */
  has(name: string): boolean {
    return this.#files.has(path.join(this.folder, name))
  }

  /** Returns the full path of a file that the manifest names. Undefined if the package doesn't have the file. */
  resolve(relative: string): string | undefined {
    const file = insidePackage(this.folder, relative)
    return file && this.#files.has(file) ? file : undefined
  }
}
