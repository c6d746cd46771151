import path from 'node:path'
import { readIfThere, setAsideSync } from '../../platform/files.ts'
import { changeSharedFile } from '../../platform/shared-file.ts'
import { isVtsFolder } from '../../platform/vts-search.ts'
import type { CharacterOrder, ListedCharacter, StreamerDetails, UserInfo } from '../../shared/letters.ts'
import { isRecord, recordOf, type UnknownRecord } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'
import { ServiceFailure } from '../services/failures.ts'

/** What the streamer told last, and the order of each model. Earlier launchers read and write this file too. */
export async function readUserInfo(vtsFolder: string): Promise<UserInfo> {
  const stored = contentOf(await readIfThere(fileIn(vtsFolder)))
  if (!stored) throw new ServiceFailure({ error: 'user_info.json 已损坏，无法读取' })
  const { user_info, characters } = stored
  return {
    user_info: recordOf(user_info),
    characters: Array.isArray(characters) ? characters : (recordOf(characters) as Record<string, CharacterOrder>),
  }
}

export interface Remembered {
  readonly character: string
  readonly order: CharacterOrder
  readonly streamer: StreamerDetails
}

/** Nothing is remembered without a VTube Studio, nor of an order without a model. */
export async function rememberOrder(vtsFolder: string, { character, order, streamer }: Remembered): Promise<void> {
  if (!isVtsFolder(vtsFolder) || !character || !order.order_id) return
  const file = fileIn(vtsFolder)
  await changeSharedFile(file, text => {
    const stored = contentOf(text)
    if (!stored) setAsideSync(file)
    const user_info = { ...recordOf(stored?.user_info), ...streamer }
    const characters = withOrder(stored?.characters, character, order)
    return { content: JSON.stringify({ ...stored, user_info, characters }, null, 2), result: undefined }
  })
}

/** Order numbers of the models in this folder. */
export async function ordersIn(vtsFolder: string): Promise<string[]> {
  const { characters } = await readUserInfo(vtsFolder).catch(() => ({ characters: {} }))
  const entries = Object.values<CharacterOrder | ListedCharacter>(characters)
  return entries.map(entry => String(recordOf(entry).order_id ?? '')).filter(Boolean)
}

/** Names of the models in this folder whose orders are known. */
export async function modelsIn(vtsFolder: string): Promise<string[]> {
  const { characters } = await readUserInfo(vtsFolder)
  if (!Array.isArray(characters)) return Object.keys(characters)
  return characters
    .map(recordOf)
    .flatMap(({ characterenum, character_name }) => [characterenum, character_name].map(String))
}

/** The list of an earlier launcher stays a list, so that it can still read it. */
function withOrder(characters: unknown, character: string, order: CharacterOrder): unknown {
  if (!Array.isArray(characters)) {
    const others = recordOf(characters)
    return { ...others, [character]: { ...recordOf(others[character]), ...order } }
  }
  const isSame = (entry: unknown) => [recordOf(entry).characterenum, recordOf(entry).character_name].includes(character)
  const earlier = recordOf(characters.find(isSame))
  return [...characters.filter(entry => !isSame(entry)), { ...earlier, characterenum: character, ...order }]
}

/** Nothing stored yet is an empty record; null is a damaged file. */
function contentOf(text: string | null): UnknownRecord | null {
  if (text === null) return {}
  try {
    const content = parseForeignJson(text)
    return isRecord(content) ? content : null
  } catch {
    return null
  }
}

function fileIn(vtsFolder: string): string {
  return path.join(vtsFolder, 'user_info.json')
}
