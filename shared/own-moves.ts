/** VTube Studio moves a model smoothly by itself, but only for so many seconds. */
export const longestOwnMove = 2
