import { positional } from './request.ts'

export type VtsPathValidation =
  | { readonly valid: true; readonly path: string; readonly fixed?: true }
  | {
      readonly valid: false
      readonly cancelled?: true
      /**
       * True when VTube Studio may still be in the folder, whose disk is disconnected. Without `cancelled`, the user
       * wasn't asked for another folder and doesn't know yet.
       */
      readonly mayReturn?: true
      readonly error?: string
    }

export const vtsFolderRequests = {
  /** Looks for VTube Studio if the folder doesn't contain it, and asks the user if it isn't found. */
  validateAndFixVtsPath: positional<[currentPath: string | null, globalEdition: boolean], VtsPathValidation>(),
  /** Answers null when the user cancelled. */
  selectVtsDir: positional<[globalEdition: boolean], string | null>(),
}
