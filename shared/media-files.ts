/** Recognises images, videos and music by their file extension. The names may contain folders and capitals. */

const photos = ['png', 'jpg', 'jpeg']
const videos = ['mp4', 'webm']
const sounds = ['mp3', 'wav', 'ogg']
const songs = [...sounds, 'm4a', 'aac', 'flac']

/** File extensions that file dialogs offer. */
export const selectableExtensions = { photos, photosAndGifs: [...photos, 'gif'], films: videos, songs }

export const isPhoto = fileWith(photos)
export const isGif = fileWith(['gif'])
export const isVideo = fileWith(videos)
/** True for the sounds of a Live2D item. */
export const isSound = fileWith(sounds)
/** True for music that a workflow can play. */
export const isMusic = fileWith([...songs, 'opus'])

/** True for images without animation, which a card can show. */
export const isStillImage = fileWith([...photos, 'webp'])
/** True for everything that a card can show. */
export const isImageOrVideo = fileWith([...photos, 'webp', 'gif', ...videos])

/** True for files that VTube Studio can load as an item. */
export const isItemFile = fileWith([...photos, 'gif', ...videos])
/** True for files that VTube Studio can use as a background. It ignores the extension `.jpeg`. */
export const isBackgroundFile = fileWith(['png', 'jpg', ...videos])

export function withoutBackgroundExtension(fileName: string): string {
  return fileName.replace(/\.(png|jpe?g|mp4|webm)$/i, '')
}

function fileWith(extensions: readonly string[]): (name: string) => boolean {
  return name => extensions.some(extension => name.toLowerCase().endsWith(`.${extension}`))
}
