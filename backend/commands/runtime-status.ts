/*
 * Reports on runtimes: two commands spread the status for one drive letter and VTube Studio folder
 * into a successful answer, the third looks through the runtimes of all letters.
 */
import type { Command } from '../command.ts'
import { resultOf } from '../runtime/failures.ts'
import { allRuntimes } from '../runtime/record.ts'
import { encryptedStatus, hasCopies, runtimeStatus } from '../runtime/status.ts'

export const encryptedRuntimeStatus: Command = ({ args }) =>
  resultOf(async () => ({ success: true, ...(await encryptedStatus(args.driveLetter, args.vtsFolder)) }))

export const runtimeMountStatus: Command = ({ args }) =>
  resultOf(async () => ({ success: true, ...(await runtimeStatus(args.driveLetter, args.vtsFolder)) }))

export const checkSlowMode: Command = () =>
  resultOf(async () => {
    // A slow runtime without copies doesn't count, so `enabled` can be false although its record
    // exists.
    const slow = (await allRuntimes()).filter(runtime => runtime.mode === 'slow' && hasCopies(runtime))
    const models = slow.flatMap(runtime => runtime.models.map(({ name }) => name))
    return { success: true, enabled: slow.length > 0, active_models: models }
  })
