import { isRecord, type UnknownRecord } from './records.ts'

/**
 * Removes the paths of music files from imported workflows. A path from another computer could make Windows sign in to
 * a stranger's server, or add one of the user's recordings to their next export. Imported files get new paths later.
 */
export function withoutMusicPaths<Content>(content: Content): Content {
  return withoutPaths(content, '') as Content
}

function withoutPaths(content: unknown, name: string): unknown {
  if (Array.isArray(content)) return content.map(entry => withoutPaths(entry, name === 'audios' ? 'audio' : ''))
  if (!isRecord(content)) return content
  const members = Object.entries(content).map(([member, value]) => [member, withoutPaths(value, member)] as const)
  const record = Object.fromEntries(members)
  return name === 'audio' ? withoutPath(record) : record
}

function withoutPath(clip: UnknownRecord): UnknownRecord {
  const paths = addressMembers.filter(member => clip[member] && !isEmbedded(clip[member]))
  if (paths.length === 0) return clip
  return { ...clip, ...Object.fromEntries(paths.map(member => [member, ''])), missing: true }
}

const addressMembers = ['path', 'url', 'dataUrl']

/**
 * True for music that is embedded as a `data:` URL. Values that aren't texts don't count, since they could become a
 * path when they are stored.
 */
function isEmbedded(address: unknown): boolean {
  return typeof address === 'string' && /^data:/i.test(address)
}
