import { textOf } from '../../../../../shared/records.ts'
import type { Folder } from '../folder-store.ts'
import type { CameraRecord } from './camera-record.ts'

export interface CameraSides {
  readonly own: readonly CameraRecord[]
  readonly ownFolders: readonly Folder[]
  /** Cameras that live presets have installed, without duplicates. */
  readonly official: readonly CameraRecord[]
}

/** Separates the user's cameras from those that live presets install and remove. */
export function splitCameras(
  cameras: readonly CameraRecord[],
  folders: readonly Folder[],
  membersOf: (folderId: string) => readonly string[],
): CameraSides {
  const marked = cameras.filter(isOfficialCamera)
  const byId = new Map(cameras.map(camera => [camera.id, camera]))
  const members = folders.filter(isOfficialFolder).flatMap(({ id }) => membersOf(id))
  const official = new Set([...marked, ...members.flatMap(id => byId.get(id) ?? [])])
  return {
    own: cameras.filter(camera => !official.has(camera)),
    ownFolders: folders.filter(folder => !isOfficialFolder(folder)),
    official: [...official],
  }
}

function isOfficialCamera({ source, meta }: CameraRecord): boolean {
  const origin = (source || textOf(meta?.source)).toLowerCase()
  return ['official_live_preset', 'official_live_preset_runtime'].includes(origin)
}

/** Names of folders with official cameras. An earlier version saved the second one in the wrong encoding. */
const officialNames = ['官方预设', '瀹樻柟棰勮\u{e195}']

function isOfficialFolder({ source, name }: Folder): boolean {
  return textOf(source).includes('official') || officialNames.some(official => name.trim().startsWith(official))
}
