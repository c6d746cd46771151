import type { UserInfoRead } from '../../../../shared/letters.ts'
import { recordOf, textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'

/** A model that was bought or started, and its order. */
export interface Character {
  readonly name: string
  readonly orderId: string
  readonly wherebuy: string
}

/** Earlier launchers have kept them as a list. */
export function charactersIn(userInfo: UserInfoRead): readonly Character[] {
  const characters = userInfo.success ? userInfo.characters : {}
  const entries: readonly [string, unknown][] = Array.isArray(characters)
    ? characters.filter(entry => recordOf(entry).order_id).map(entry => [nameIn(recordOf(entry)), entry])
    : Object.entries(recordOf(characters))
  return [...new Map(entries)]
    .filter(([name]) => name !== '')
    .map(([name, entry]) => characterOf(name, recordOf(entry)))
}

function nameIn({ characterenum, character_name, name }: UnknownRecord): string {
  return [characterenum, character_name, name].map(textOf).find(Boolean) ?? ''
}

function characterOf(name: string, { order_id, wherebuy, where_buy }: UnknownRecord): Character {
  return { name, orderId: String(order_id ?? ''), wherebuy: textOf(wherebuy) || textOf(where_buy) }
}

/** Under this name a model has its letters. */
export function characterName({ product_name, model_name, name }: ModelCatalogEntry): string {
  return product_name || model_name || name
}
