import { createRequire } from 'node:module'
import type koffi from 'koffi'

type Koffi = typeof koffi

let loaded: Koffi | undefined

/** Calls into Windows' own libraries. Loaded at the first use: most commands never need it. */
export function loadKoffi(): Koffi {
  // A packed program has no module address; there the package lies in `node_modules` beside the program.
  loaded ??= createRequire(import.meta.url || process.execPath)('koffi') as Koffi
  return loaded
}
