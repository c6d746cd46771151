import { isPictureOrVideo, isSound } from '../../shared/media-files.ts'

/**
 * What strangers put into a folder beside an asset's own files stays out of VTube Studio's folders: Windows would start some
 * of it at a double click, or look into it as soon as the folder is opened.
 */

/** To a Live2D model or item, or to an animation. */
export function belongsToFigure(file: string): boolean {
  return isPictureOrVideo(file) || isSound(file) || /\.(json|moc3|txt)$/i.test(file)
}

/** To a page that VTube Studio shows as an item. */
export function belongsToPage(file: string): boolean {
  return belongsToFigure(file) || pageFiles.test(file)
}

const pageFiles =
  /\.(html?|css|m?js|map|wasm|svg|avif|ico|m4a|aac|woff2?|ttf|otf|glb|gltf|bin|csv|xml|glsl|vert|frag|atlas|skel|md)$/i
