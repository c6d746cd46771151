import { createRequire } from 'node:module'
import { isSea } from 'node:sea'
import type koffi from 'koffi'

type Koffi = typeof koffi

/** From here native modules are looked up: a packed program has them in `node_modules` beside it or further up. */
export const nativeModuleBase = isSea() ? process.execPath : import.meta.filename

let loaded: Koffi | undefined

/** Calls into Windows' own libraries. Loaded at the first use: most commands never need it. */
export function loadKoffi(): Koffi {
  loaded ??= createRequire(nativeModuleBase)('koffi') as Koffi
  return loaded
}
