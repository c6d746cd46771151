import { describe } from 'vitest'

/** Runs the live-control tests with all faults of VTube Studio at the same time. */

process.env.VTS_MOOD = 'hardest'
for (const journey of ['avatar-tabs', 'effects', 'items', 'stage']) {
  describe(journey, () => import(`./${journey}.test.ts`).then(() => {}))
}
