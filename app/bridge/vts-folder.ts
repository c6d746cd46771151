import { positional } from './request.ts'

export type VtsPathValidation =
  | { readonly valid: true; readonly path: string; readonly fixed?: true }
  | { readonly valid: false; readonly cancelled?: true; readonly error?: string }

export const vtsFolderRequests = {
  /** Looks for VTube Studio when the folder is not it, and asks the user. */
  validateAndFixVtsPath: positional<[currentPath: string | null, globalEdition: boolean], VtsPathValidation>(),
  /** Null when the user cancelled. */
  selectVtsDir: positional<[globalEdition: boolean], string | null>(),
}
