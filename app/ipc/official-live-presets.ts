import { livePresetRequests } from '../bridge/live-presets.ts'
import { registerUnavailable } from './unavailable.ts'

export function register(): void {
  registerUnavailable(livePresetRequests, 'The live preset library')
}
