import { describe } from 'vitest'

/** On the evening on which everything comes together, a streamer does the same as on any other. */

process.env.VTS_MOOD = 'hardest'
for (const journey of ['avatar-tabs', 'effects', 'items', 'stage']) {
  describe(journey, () => import(`./${journey}.test.ts`).then(() => {}))
}
