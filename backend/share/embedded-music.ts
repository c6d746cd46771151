import { isPlainFileName } from '../../platform/files.ts'
import { isMusic } from '../../shared/media-files.ts'
import type { ListedAsset } from './asset-source.ts'

/** Returns music that an earlier version has stored in the workflow itself. Null if the music is a file. */
export function embeddedMusic({ domain, name, dataUrl }: ListedAsset) {
  const start = dataUrl.indexOf(',') + 1
  if (domain !== 'audio' || start === 0 || !dataUrl.startsWith('data:')) return null
  const header = dataUrl.slice(0, start).toLowerCase()
  const text = dataUrl.slice(start)
  const content = header.endsWith(';base64,')
    ? Buffer.from(text, 'base64')
    : Buffer.from(decodeURIComponent(text), 'latin1')
  return content.length > 0 ? { fileName: fileNameOf(name, header), content } : null
}

/** Adds the file extension by which players recognize the format. */
function fileNameOf(name: string, header: string): string {
  const [, kind = ''] = /^data:\w+\/(?:x-)?(\w+)/.exec(header) ?? []
  const stem = isPlainFileName(name) ? name : 'music'
  return isMusic(stem) ? stem : `${stem}.${(Object.hasOwn(extensions, kind) && extensions[kind]) || 'mp3'}`
}

const extensions: Readonly<Record<string, string>> = {
  wav: 'wav',
  wave: 'wav',
  ogg: 'ogg',
  mp4: 'm4a',
  m4a: 'm4a',
  aac: 'aac',
  flac: 'flac',
}
