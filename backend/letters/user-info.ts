import path from 'node:path'
import { readIfThere } from '../../platform/file-lookup.ts'
import { setAsideSync } from '../../platform/files.ts'
import { changeSharedFile } from '../../platform/shared-file.ts'
import { isVtsFolder } from '../../platform/vts-search.ts'
import { type CharacterOrder, ordersOfModel, type StreamerDetails, type UserInfo } from '../../shared/letters.ts'
import { isRecord, recordOf, type UnknownRecord } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'
import { checkVtsFolderExists } from '../models/vts-folder.ts'
import { ServiceFailure } from '../services/failures.ts'

/** Reads the streamer's details and all orders from `user_info.json`, which earlier launchers also use. */
export async function readUserInfo(vtsFolder: string): Promise<UserInfo> {
  const stored = contentOf(await readText(vtsFolder))
  if (!stored) throw new ServiceFailure({ error: 'user_info.json 已损坏，无法读取' })
  const { user_info, characters } = stored
  return {
    user_info: recordOf(user_info),
    characters: Array.isArray(characters) ? characters : (recordOf(characters) as Record<string, CharacterOrder>),
  }
}

export interface OrderToStore {
  readonly character: string
  readonly order: CharacterOrder
  readonly streamer: StreamerDetails
}

/**
 * Stores an order and the streamer's details in `user_info.json`. Does nothing without a VTube Studio folder, a model
 * name and an order number.
 */
export async function rememberOrder(vtsFolder: string, { character, order, streamer }: OrderToStore): Promise<void> {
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

/** Returns the order numbers in `user_info.json`, even if it is damaged: the shop finds purchases by them. */
export async function ordersIn(vtsFolder: string): Promise<string[]> {
  const text = (await readText(vtsFolder)) ?? ''
  return [...text.matchAll(/"order_id"\s*:\s*(?:"([^"\\]+)"|(\d+))/g)].map(([, quoted, plain]) => quoted ?? plain ?? '')
}

/** Reads `user_info.json`. Null if it doesn't exist yet. Throws if that is unknown, as while its disk is away. */
async function readText(vtsFolder: string): Promise<string | null> {
  if (!vtsFolder) return null
  const text = await readIfThere(fileIn(vtsFolder))
  if (text === null) await checkVtsFolderExists(vtsFolder)
  return text
}

/** Adds an order to its model. A list from an earlier launcher stays a list, which that launcher can read. */
function withOrder(characters: unknown, character: string, order: CharacterOrder): unknown {
  const isSame = ({ order_id }: UnknownRecord) => !order_id || String(order_id) === order.order_id
  if (Array.isArray(characters)) {
    const isReplaced = (entry: unknown) => {
      const { characterenum, character_name } = recordOf(entry)
      return [characterenum, character_name].includes(character) && isSame(recordOf(entry))
    }
    const others = characters.filter(entry => !isReplaced(entry))
    return [...others, { ...recordOf(characters.find(isReplaced)), characterenum: character, ...order }]
  }
  const models = recordOf(characters)
  const known = ordersOfModel(models[character])
  const earlier_orders = known.filter(other => !isSame(other))
  const entry = { ...known.find(isSame), ...order, ...(earlier_orders.length > 0 ? { earlier_orders } : {}) }
  return { ...models, [character]: entry }
}

/** Parses `user_info.json`. Null when it is damaged, an empty record when it doesn't exist. */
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
