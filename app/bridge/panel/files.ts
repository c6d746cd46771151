import type { ImportedAssets } from '../../../backend/commands/control-panel-import.ts'
import type { ExportedBundle, ImportedBundle, InstalledAssets } from '../../../backend/commands/share.ts'
import { handled, handledWith } from './request.ts'

/** Requests for files that the user imports, exports or chooses. `cancelled` means that the user closed the dialog. */
export const fileRequests = {
  cpImportAssets: handledWith<AssetImport, ImportedAssets>(),
  cpInstallBundleAssets: handledWith<BundleInstallation, InstalledAssets>(),
  cpExportShare: handledWith<BundleExportRequest, ExportedBundle>(),
  cpImportShare: handledWith<BundleImportRequest, OpenedBundle>(),
  /** Stops the running import or export and deletes its files. The import or export then answers `cancelled`. */
  cpStopTransfer: handled<[]>(),
  cpSelectAudioFile: handled<[title?: string], AudioFile>(),
  /** Answers an address from which the page can play the file until the page is reloaded. */
  cpPlayableFile: handled<[fileAddress: string], { readonly address: string }>(),
}

export interface AssetImport {
  /** `audio` is the launcher's own folder for the music of workflows. */
  readonly domain: 'models' | 'items' | 'backgrounds' | 'effects' | 'audio'
  /** Title of the file dialog that opens when `source_paths` is missing or empty. */
  readonly title?: string
  readonly source_paths?: readonly (string | AssetToImport)[]
}

export interface AssetToImport {
  readonly path: string
  /** New name of the file. It keeps its own name if this is missing. */
  readonly target_name?: string
  readonly overwrite?: boolean
  readonly rename_on_conflict?: boolean
  /** Files with the same key always get the same new name. */
  readonly collision_key?: string
}

export interface BundleInstallation {
  readonly assets: readonly object[]
  readonly global_edition?: boolean
}

export interface BundleExportRequest {
  readonly title?: string
  /** File name that the dialog suggests. */
  readonly defaultName?: string
  readonly manifest?: object
  readonly include_assets?: boolean
  readonly assets?: readonly object[]
  /** Leaves out files that come with VTube Studio. */
  readonly skip_builtin_assets?: boolean
}

export interface BundleImportRequest {
  readonly title?: string
  /** One type, or several separated by a vertical bar. */
  readonly expected_type?: string
  readonly expected_tab_id?: string
  /** If this is missing, a dialog asks the user for the file. */
  readonly bundle_path?: string
  readonly global_edition?: boolean
}

/** In some answers `data` contains all members a second time. */
export type BundleImportReply = ImportedBundle & { readonly data?: unknown }

/** With `jsonOnly`, the user has chosen a manifest without files, which the page reads itself. */
export type OpenedBundle =
  | (BundleImportReply & { readonly jsonOnly?: false; readonly selectedFilePath: string })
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
  /** Bytes. */
  readonly size: number
}
