import type { Command } from '../command.ts'

/** Every command by the name that callers use. A family is loaded only when one of its commands runs. */
export const commands: Readonly<Record<string, () => Promise<Command>>> = {
  'cleanup-temp': async () => (await import('./cleanup.ts')).cleanupTemp,
}
