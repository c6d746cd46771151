import type { ItemRecord } from '../../../../bridge/control-panel.ts'

/** Names come with folders and in any case; this is what makes two of them the same item. */
export function itemKey(name: string): string {
  return name.trim().replaceAll('\\', '/').split('/').at(-1)?.toLowerCase() ?? ''
}

/** Files of an item scene that a live preset has brought are named for its launcher; people know what stands behind that. */
export function readableName(fileName: string): string {
  return nameInPreset(fileName) ?? fileName
}

/** The user may have an item of the same name himself. */
export function isOfPreset(fileName: string): boolean {
  return nameInPreset(fileName) !== undefined
}

function nameInPreset(fileName: string): string | undefined {
  return /^TVR_SCENE_.{34}_(.+)$/.exec(fileName)?.[1]
}

/** VTube Studio shows a film only inside a page, which comes on stage with an item scene. */
export function isVideo({ itemClass, type }: Pick<ItemRecord, 'itemClass' | 'type'>): boolean {
  return itemClass === 'video' || /^(mp4|webm)$/i.test(type)
}
