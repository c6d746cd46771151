/** Longest smooth movement of a model that VTube Studio carries out itself, in seconds. */
export const maxVtsMoveSeconds = 2
