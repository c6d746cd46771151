/**
 * False for a path that leads to another computer, as `\\server\share\song.mp3`. Windows signs in there as soon as anybody
 * looks, so whoever runs that computer gets what he needs to find out the user's password. Nobody looks there because a
 * file, a package or a record says so.
 */
export function isLocalPath(path: string): boolean {
  return /^([a-z]:)?[\\/](?![\\/?])/i.test(path)
}
