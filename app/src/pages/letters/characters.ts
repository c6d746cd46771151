import { ordersOfModel, type UserInfo } from '../../../../shared/letters.ts'
import { recordOf, textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'

/** A model that was bought or started, and one of its orders. */
export interface Character {
  readonly name: string
  readonly orderId: string
  readonly wherebuy: string
}

/** Lists the orders of all models, each model's newest order last. Earlier launchers have stored a list. */
export function charactersIn({ characters }: Pick<UserInfo, 'characters'>): readonly Character[] {
  const orders = Array.isArray(characters)
    ? characters.map(recordOf).flatMap(entry => (entry.order_id ? characterOf(nameIn(entry), entry) : []))
    : Object.entries(recordOf(characters)).flatMap(([name, entry]) =>
        ordersOfModel(entry).map(order => characterOf(name, order)),
      )
  const known = new Map(orders.map(order => [JSON.stringify([order.name, order.orderId]), order]))
  return [...known.values()].filter(({ name }) => name !== '')
}

function nameIn({ characterenum, character_name, name }: UnknownRecord): string {
  return [characterenum, character_name, name].map(textOf).find(Boolean) ?? ''
}

function characterOf(name: string, { order_id, wherebuy, where_buy }: UnknownRecord): Character {
  return { name, orderId: String(order_id ?? ''), wherebuy: textOf(wherebuy) || textOf(where_buy) }
}

/** Returns the name under which the letter service knows a model: without the number that the catalog may have added. */
export function characterName({ metadata, product_name, model_name, name }: ModelCatalogEntry): string {
  return textOf(metadata?.product_name) || product_name || model_name || name
}
