import { createRequire } from 'node:module'
import { isSea } from 'node:sea'
import type koffi from 'koffi'

type Koffi = typeof koffi

/** From here native modules are looked up: a packed program has them in `node_modules` beside it or further up. */
export const nativeModuleBase = isSea() ? process.execPath : import.meta.filename

/** As with Smart App Control, which refuses libraries that it does not know. The cause has the system's own words. */
export const koffiTrouble = 'The system does not load a part of this program (koffi)'

let loaded: Koffi | undefined

/** Calls are declared when the first of them is needed. */
export function onFirstUse<Calls>(declare: () => Calls): () => Calls {
  let declared: Calls | undefined
  return () => {
    declared ??= declare()
    return declared
  }
}

/** Calls into Windows' own libraries. Loaded at the first use: most commands never need it. */
export function loadKoffi(): Koffi {
  try {
    loaded ??= createRequire(nativeModuleBase)('koffi') as Koffi
    return loaded
  } catch (cause) {
    throw new Error(koffiTrouble, { cause })
  }
}
