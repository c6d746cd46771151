import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import { cpUserData } from '../user-data.ts'

/** Returns the key by which item names are compared: the file name without folders, in lower case. */
export function itemKey(name: string): string {
  return name.trim().replaceAll('\\', '/').split('/').at(-1)?.toLowerCase() ?? ''
}

/** Returns the name that stands on the item's card: the user's own, or that of the file. */
export function cardName(fileName: string): string {
  return cpUserData.getAlias('items', fileName) || readableName(fileName)
}

/** Removes the 45 characters that the launcher puts before the names of files from live presets. */
export function readableName(fileName: string): string {
  return nameInPreset(fileName) ?? fileName
}

/** Whether the item comes from a live preset. The user may have an item of their own with the same name. */
export function isOfPreset(fileName: string): boolean {
  return nameInPreset(fileName) !== undefined
}

function nameInPreset(fileName: string): string | undefined {
  return /^TVR_SCENE_.{34}_(.+)$/.exec(fileName)?.[1]
}

/** Whether the item is a video. VTube Studio only shows videos inside a web page, which an item scene loads. */
export function isVideo({ itemClass, type }: Pick<ItemRecord, 'itemClass' | 'type'>): boolean {
  return itemClass === 'video' || /^(mp4|webm)$/i.test(type)
}
