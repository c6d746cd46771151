import { letterForm } from '../letter-form.ts'

const { UID_IMAGE_MIN_ZOOM, UID_IMAGE_MAX_ZOOM, UID_IMAGE_WHEEL_FACTOR } = letterForm

/** Zoom of an image, and its offset in screen pixels. */
export interface ImagePosition {
  readonly zoom: number
  readonly x: number
  readonly y: number
}

export const initialPosition: ImagePosition = { zoom: UID_IMAGE_MIN_ZOOM, x: 0, y: 0 }

/** Changes the zoom, within its limits. At the lowest zoom the image returns to the centre. */
export function zoomedTo(position: ImagePosition, zoom: number): ImagePosition {
  // Rounding makes equal numbers of notches in both directions cancel out
  const rounded = Math.round(zoom * 1e6) / 1e6
  if (!(rounded > UID_IMAGE_MIN_ZOOM)) return initialPosition
  return { ...position, zoom: Math.min(rounded, UID_IMAGE_MAX_ZOOM) }
}

/** Zooms by one notch, whatever distance the wheel event contains. */
export function zoomedByWheel(position: ImagePosition, deltaY: number): ImagePosition {
  const { zoom } = position
  if (!deltaY) return position
  return zoomedTo(position, deltaY < 0 ? zoom * UID_IMAGE_WHEEL_FACTOR : zoom / UID_IMAGE_WHEEL_FACTOR)
}

export function movedBy(position: ImagePosition, x: number, y: number): ImagePosition {
  return position.zoom > UID_IMAGE_MIN_ZOOM ? { ...position, x: position.x + x, y: position.y + y } : position
}
