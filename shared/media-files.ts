/** Which files count as pictures, films and music, by their endings. Names may come with folders and in any case. */

const photos = ['png', 'jpg', 'jpeg']
const films = ['mp4', 'webm']
const sounds = ['mp3', 'wav', 'ogg']
const songs = [...sounds, 'm4a', 'aac', 'flac']

/** What file dialogs offer. */
export const choosable = { photos, photosAndGifs: [...photos, 'gif'], films, songs }

export const isPhoto = fileWith(photos)
export const isGif = fileWith(['gif'])
export const isVideo = fileWith(films)
/** Beside the files of a Live2D item. */
export const isSound = fileWith(sounds)
/** Of a workflow. */
export const isMusic = fileWith([...songs, 'opus'])

/** A picture that stands still on a card. */
export const isStillPicture = fileWith([...photos, 'webp'])
/** Whatever a card can show. */
export const isPictureOrVideo = fileWith([...photos, 'webp', 'gif', ...films])

/** An item of VTube Studio that is a single file. */
export const isItemFile = fileWith([...photos, 'gif', ...films])
/** VTube Studio does not look for the ending ".jpeg". */
export const isBackgroundFile = fileWith(['png', 'jpg', ...films])

export function withoutBackgroundEnding(fileName: string): string {
  return fileName.replace(/\.(png|jpe?g|mp4|webm)$/i, '')
}

function fileWith(endings: readonly string[]): (name: string) => boolean {
  return name => endings.some(ending => name.toLowerCase().endsWith(`.${ending}`))
}
