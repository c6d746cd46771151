import { letterForm } from '../letter-form.ts'

const { UID_IMAGE_MIN_ZOOM, UID_IMAGE_MAX_ZOOM, UID_IMAGE_WHEEL_FACTOR } = letterForm

/** How a picture lies in its window: its zoom, and how far it was moved in pixels of the screen. */
export interface ImagePlace {
  readonly zoom: number
  readonly x: number
  readonly y: number
}

export const wholeImage: ImagePlace = { zoom: UID_IMAGE_MIN_ZOOM, x: 0, y: 0 }

/** The whole picture lies in the middle. */
export function zoomedTo(place: ImagePlace, zoom: number): ImagePlace {
  // as many notches back as forth lead to the beginning
  const rounded = Math.round(zoom * 1e6) / 1e6
  if (!(rounded > UID_IMAGE_MIN_ZOOM)) return wholeImage
  return { ...place, zoom: Math.min(rounded, UID_IMAGE_MAX_ZOOM) }
}

/** One notch, however far the wheel says it has turned. */
export function zoomedByWheel(place: ImagePlace, deltaY: number): ImagePlace {
  const { zoom } = place
  if (!deltaY) return place
  return zoomedTo(place, deltaY < 0 ? zoom * UID_IMAGE_WHEEL_FACTOR : zoom / UID_IMAGE_WHEEL_FACTOR)
}

export function movedBy(place: ImagePlace, x: number, y: number): ImagePlace {
  return place.zoom > UID_IMAGE_MIN_ZOOM ? { ...place, x: place.x + x, y: place.y + y } : place
}
