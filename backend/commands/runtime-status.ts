import type { Command } from '../command.ts'
import { allRuntimes } from '../runtime/record.ts'
import { encryptedStatus, hasCopies, runtimeStatus } from '../runtime/status.ts'

export const encryptedRuntimeStatus: Command = async ({ args }) => ({
  success: true,
  ...(await encryptedStatus(args.driveLetter, args.vtsFolder)),
})

export const runtimeMountStatus: Command = async ({ args }) => ({
  success: true,
  ...(await runtimeStatus(args.driveLetter, args.vtsFolder)),
})

export const checkSlowMode: Command = async () => {
  const slow = (await allRuntimes()).filter(runtime => runtime.mode === 'slow' && hasCopies(runtime))
  const models = slow.flatMap(runtime => runtime.models.map(({ name }) => name))
  return { success: true, enabled: slow.length > 0, active_models: models }
}
