import type { ImportedAssets } from '../../../backend/commands/control-panel-import.ts'
import type { ExportedShare, ImportedShare, InstalledAssets } from '../../../backend/commands/share.ts'
import { handled, handledWith } from './request.ts'

/** Files that the user brings, shares or chooses. A failure with `cancelled` means that he closed the dialog. */
export const fileRequests = {
  cpImportAssets: handledWith<AssetImport, ImportedAssets>(),
  cpInstallBundleAssets: handledWith<BundleInstallation, InstalledAssets>(),
  cpExportShare: handledWith<ShareExport, ExportedShare>(),
  cpImportShare: handledWith<ShareImport, ChosenShare>(),
  /** Whoever waits for a bundle or package then hears `cancelled`, and nothing is left of it. */
  cpStopTransfer: handled<[]>(),
  cpSelectAudioFile: handled<[title?: string], AudioFile>(),
  /** The page can play the file at this address until it is loaded anew. */
  cpPlayableFile: handled<[fileAddress: string], { readonly address: string }>(),
}

export interface AssetImport {
  /** Workflows play their music from a folder of the launcher's own. */
  readonly domain: 'models' | 'items' | 'backgrounds' | 'effects' | 'audio'
  /** Of the dialog that opens when no files are given. */
  readonly title?: string
  readonly source_paths?: readonly (string | AssetSource)[]
}

export interface AssetSource {
  readonly path: string
  /** The name that it is to get; its own when left out. */
  readonly target_name?: string
  readonly overwrite?: boolean
  readonly rename_on_conflict?: boolean
  /** The same key gives the same new name each time. */
  readonly collision_key?: string
}

export interface BundleInstallation {
  readonly assets: readonly object[]
  readonly global_edition?: boolean
}

export interface ShareExport {
  readonly title?: string
  /** The proposed file name. */
  readonly defaultName?: string
  readonly manifest?: object
  readonly include_assets?: boolean
  readonly assets?: readonly object[]
  /** True leaves out the files that VTube Studio itself ships. */
  readonly skip_builtin_assets?: boolean
}

export interface ShareImport {
  readonly title?: string
  /** One type, or several joined by a vertical bar. */
  readonly expected_type?: string
  readonly expected_tab_id?: string
  /** Asked of the user when left out. */
  readonly bundle_path?: string
  readonly global_edition?: boolean
}

/** Some answers come with all their members once more in `data`. */
export type ShareImportReply = ImportedShare & { readonly data?: unknown }

/** A file that is a manifest alone is read by the page itself. */
export type ChosenShare =
  | (ShareImportReply & { readonly jsonOnly?: false; readonly selectedFilePath: string })
  | {
      readonly jsonOnly: true
      readonly filePath: string
      readonly bundleType?: undefined
      readonly expectedType?: undefined
    }

export interface AudioFile {
  readonly path: string
  readonly url: string
  readonly name: string
  /** In bytes. */
  readonly size: number
}
