import { isRecord, textOf } from './records.ts'

/**
 * Workflows from outside say where their music lay at their author's, or name a computer that a stranger wants Windows to
 * sign in to. Gives the record that they stand in without these places. Files that came along get their own later.
 */
export function withoutMusicPlaces<Content>(content: Content): Content {
  return withoutPlaces(content, '') as Content
}

function withoutPlaces(content: unknown, name: string): unknown {
  if (Array.isArray(content)) return content.map(entry => withoutPlaces(entry, name === 'audios' ? 'audio' : ''))
  if (!isRecord(content)) return content
  const members = Object.entries(content).map(([member, value]) => [member, withoutPlaces(value, member)] as const)
  const isForeign = ([member, value]: readonly [string, unknown]) => addressMembers.includes(member) && isPlace(value)
  if (name !== 'audio' || !members.some(isForeign)) return Object.fromEntries(members)
  return { ...Object.fromEntries(members.map(member => (isForeign(member) ? [member[0], ''] : member))), missing: true }
}

const addressMembers = ['path', 'url', 'dataUrl']

/** Music may also stand in the record itself. */
function isPlace(address: unknown): boolean {
  return /^(?!data:)([a-z][\w+.-]*:|[\\/])/i.test(textOf(address))
}
