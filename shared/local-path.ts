/**
 * False for a path on another computer, such as `\\server\share\song.mp3`. Windows signs in there as soon as the path
 * is read, and the other computer could find out the user's password. Never read such a path because a file, a package
 * or a record contains it.
 */
export function isLocalPath(path: string): boolean {
  return /^([a-z]:)?[\\/](?![\\/?])/i.test(path)
}
