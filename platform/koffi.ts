import { createRequire } from 'node:module'
import { isSea } from 'node:sea'
import type koffi from 'koffi'

type Koffi = typeof koffi

/**
 * Path from which native modules are looked up. A packed program has them in a `node_modules` folder beside it or
 * further up.
 */
export const nativeModuleBase = isSea() ? process.execPath : import.meta.filename

/**
 * Happens when Smart App Control refuses an unknown library, for example. The error's `cause` has the system's own
 * message.
 */
export const koffiProblem = 'The system does not load a part of this program (koffi)'

let loaded: Koffi | undefined

/** Declares functions of Windows when the first of them is needed. */
export function onFirstUse<Calls>(declare: () => Calls): () => Calls {
  let declared: Calls | undefined
  return () => {
    declared ??= declare()
    return declared
  }
}

/** Loads koffi, which calls functions in Windows' own libraries. Most commands never need it. */
export function loadKoffi(): Koffi {
  try {
    loaded ??= createRequire(nativeModuleBase)('koffi') as Koffi
    return loaded
  } catch (cause) {
    throw new Error(koffiProblem, { cause })
  }
}
