/** Names of the program by edition, as the user sees them in Windows and VTube Studio. */
export const productNames = { cn: 'Tavrin启动器', global: 'Quorel Launcher' } as const
