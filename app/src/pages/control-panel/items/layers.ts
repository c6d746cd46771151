import { i18n } from '../../../services/i18n.ts'

/** Layer of an item: in front of the model, behind it, or VTube Studio's default. */
export type Layer = 'front' | 'middle' | 'back'

export function layerAt(order: number | null): Layer {
  if (order === null || order === 0) return 'middle'
  return order > 0 ? 'front' : 'back'
}

const names: Readonly<Record<Layer, string>> = {
  front: 'cp.items.layerFront',
  middle: 'cp.items.layerMiddle',
  back: 'cp.items.layerBack',
}

export function layerName(order: number | null): string {
  return i18n.t(names[layerAt(order)])
}
