/*
 * Tests the arithmetic of the timeline: how times are shown, when clips collide, which lane a clip
 * gets and how long the timeline is. The scripts go through the real normalizer, so a test names
 * only the members it cares about.
 */
import { expect, test } from 'vitest'
import { normalizedScript } from './normalize.ts'
import * as model from './timeline-model.ts'
import { nextLaneNumber } from './tracks.ts'

const script = (members: object) => normalizedScript({ ...members })

// Milliseconds are rounded first, then cut to hundredths: 9.99 becomes 10 and shows 0.01, while 99
// 999 stays at 1:39.99 and isn't rounded up to 1:40.
test.each([
  [0, '0.00s'],
  [9.99, '0.01s'],
  [12_345, '12.34s'],
  [60_000, '1:00.00'],
  [99_999, '1:39.99'],
  [1_000_000, '16:40.00'],
  [-300, '0.00s'],
])('%d ms are shown as %s', (milliseconds, text) => {
  expect(model.formatMs(milliseconds)).toBe(text)
})

test('clips that only touch share a lane, and a moving one is not in its own way', () => {
  // The clip fills 0 to 1000, with its end excluded. A start at 1000 is free and one at 999 is
  // not.
  const timeline = script({ steps: [{ id: 'a', startMs: 0, durationMs: 1000 }] })
  const collides = (startMs: number, moving = {}) => model.laneHasCollision(timeline, 'track_1', startMs, 300, moving)
  expect([collides(1000), collides(999), collides(0, { stepId: 'a' })]).toEqual([false, true, false])
})

test('a clip goes to its lane, else to the first free one, else to a new one', () => {
  const step = (laneId: string, durationMs: number) => ({ laneId, startMs: 0, durationMs })
  const timeline = script({ tracks: [{ id: 'track_1' }, { id: 'track_3' }], steps: [step('track_1', 900)] })
  const place = (lane: string) => model.resolveLaneForClip(timeline, lane, 0, 500)
  // `track_1` is taken until 900, so the clip moves on to `track_3`. `track_7` is accepted
  // although it isn't in the list, because no clip lies on it.
  expect([place('track_1'), place('track_7')]).toEqual(['track_3', 'track_7'])
  timeline.steps.push(...script({ steps: [step('track_3', 900)] }).steps)
  // With both lanes full, the id continues from the highest number, 3, and becomes `track_4`. The
  // label is numbered separately and gets 3.
  expect([place(''), timeline.tracks.at(-1)]).toEqual(['track_4', { id: 'track_4', label: '轨道 3' }])
})

test('a new lane never gets the name of one that is there', () => {
  const tracks = [{ id: 'track_1' }, { id: 'track_3', label: 'トラック 3' }, { id: 'track_4', label: 'Camera' }]
  expect(nextLaneNumber(script({ tracks }).tracks)).toBe(4)
  // Two lanes led to the number 3 in the test above. Here a label already uses 3, in another
  // language, so the result is 4.
  expect(nextLaneNumber(script({ tracks: tracks.slice(0, 2) }).tracks)).toBe(4)
})

test('music of unknown length takes room on its lane, but no time of the show', () => {
  const timeline = script({ audios: [{ startMs: 5000 }], steps: [{ startMs: 100, durationMs: 300 }] })
  // The music is drawn with 30 000 ms, from 5000 to 35 000, so 34 000 is taken. For the end it
  // counts as 0 ms long, which gives 5000.
  expect(model.laneHasCollision(timeline, 'track_1', 34_000, 100)).toBe(true)
  expect([model.timelineEndMs(timeline), model.timelineDurationMs(timeline)]).toEqual([5000, 60_000])
})
