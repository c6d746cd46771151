/*
 * Tests the timeline's pure calculations without a browser: the layout, the selection frame,
 * zooming, resizing, scroll steps and the bars of music. A shared script, scale and view serve the
 * layout and frame tests, and `drawn` turns a layout into short lines of text that are easy to
 * compare. The other tests call their functions directly with plain numbers.
 */
import { expect, test } from 'vitest'
import { normalizedScript } from '../normalize.ts'
import { clipHeightOf, tickSpacingOf, zoomedScale } from './geometry.ts'
import { partOfStep, stepAtEdge, stepTowards } from './scroll-steps.ts'
import { resized } from './timeline-drags.ts'
import { clipsInFrame, type Dragged, timelineLayout } from './timeline-layout.ts'
import { barHeights } from './wave.ts'

/**
 * Pixels per millisecond: a step of 1000 ms is 120 pixels wide.
 */
const scale = 0.12
/**
 * At this scale 1200 pixels show the first 10,000 ms. The step `far` starts at pixel 10,800 and so
 * isn't drawn.
 */
const view = { left: 0, top: 0, right: 1200, bottom: 400 }

const script = normalizedScript({
  steps: [
    { id: 'a', type: 'expression', startMs: 0, durationMs: 1000, laneId: 'track_1' },
    { id: 'b', type: 'expression', startMs: 1200, durationMs: 300, laneId: 'track_2' },
    { id: 'far', type: 'expression', startMs: 90_000, laneId: 'track_1' },
  ],
  audios: [{ id: 'song', startMs: 0, trimEndMs: 10_000, laneId: 'track_2' }],
})

/**
 * Gives a line for each drawn clip: lane, key, left edge, width and state, in the order of
 * drawing.
 */
function drawn(dragged: Dragged | null = null) {
  return timelineLayout(script, scale, view, dragged).lanes.flatMap(({ track, clips }) =>
    clips.map(({ key, left, width, state }) => `${track.id} ${key} ${left}+${width} ${state}`),
  )
}

test('draws what is in view, and short clips wide enough to be read', () => {
  // Step `b` starts at 1200 × 0.12 = 144. Its 300 ms would be only 36 pixels, so it gets the least
  // width of 108.
  expect(drawn()).toEqual([
    'track_1 step:a 0+120 resting',
    'track_2 audio:song 0+1200 resting',
    'track_2 step:b 144+108 resting',
  ])
  expect(timelineLayout(script, scale, view, null)).toMatchObject({ trackWidth: 14_436, above: 0, nextLaneNumber: 3 })
})

test('short clips in a row are drawn beside each other, each at least as wide as it is long', () => {
  const step = { type: 'expression', durationMs: 300, laneId: 'track_1' }
  // The steps are out of order on purpose: the room for each clip must come from its position, not
  // from its place in the list.
  const row = normalizedScript({
    steps: [
      { ...step, id: 'c', startMs: 600 },
      { ...step, id: 'a', startMs: 0 },
      { ...step, id: 'long', startMs: 1000, durationMs: 2000 },
      { ...step, id: 'above', startMs: 1200 },
      { ...step, id: 'b', startMs: 300 },
      { ...step, id: 'other lane', startMs: 0, laneId: 'track_2' },
    ],
  })
  const clips = timelineLayout(row, scale, view, null).lanes.flatMap(lane => lane.clips)
  // `a` and `b` have 36 pixels until the next start, and `c` has 120 - 72 = 48. `long` has only 24
  // before `above` starts, but is never drawn narrower than its 240. `above` has nothing after it,
  // and `other lane` has its lane to itself, so both keep 108.
  expect(Object.fromEntries(clips.map(({ clip, left, width }) => [clip.data.id, `${left}+${width}`]))).toEqual({
    a: '0+36',
    b: '36+36',
    c: '72+48',
    long: '120+240',
    above: '144+108',
    'other lane': '0+108',
  })
})

test('a record with absurd times and a thousand lanes is drawn as quickly as any', () => {
  const tracks = Array.from({ length: 1000 }, (_, index) => ({ id: `track_${index + 1}` }))
  const damaged = normalizedScript({ steps: [{ type: 'wait', startMs: 1e15, durationMs: 1e15 }], tracks })
  const { ticks, lanes, above, below } = timelineLayout(damaged, scale, { ...view, top: 9000, bottom: 9400 }, null)
  // The view ends at 10,000 ms and the marks are 1000 ms apart, so they run from 0 to 10, however
  // long the workflow is.
  expect(ticks).toHaveLength(11)
  // Lanes are 90 pixels high here. 9000 / 90 skips 100 lanes, and 9400 / 90 rounds up to 105,
  // which leaves five.
  expect(lanes.map(({ track }) => track.id)).toEqual(['track_101', 'track_102', 'track_103', 'track_104', 'track_105'])
  expect(above + below + 5 * 90).toBe(90_000)
})

test('of a thousand clips at one moment, those on top are drawn, and whatever is held', () => {
  // The starts differ by at most 4 ms, less than half a pixel, so all clips fall into the same
  // pile.
  const steps = Array.from({ length: 1000 }, (_, index) => ({ id: `${index}`, type: 'wait', startMs: index % 5 }))
  const pile = normalizedScript({ steps })
  const draggedClips: Dragged = { kind: 'clips', keys: new Set(['step:7']), shiftMs: 0, isCopy: false, laneId: null }
  const keys = timelineLayout(pile, scale, view, draggedClips).lanes[0]?.clips.map(({ key }) => key)
  // The 30 uppermost clips and `step:7`, which lies far below them but is being dragged. The order
  // of drawing is kept, so it comes first.
  expect(keys).toHaveLength(31)
  expect([keys?.[0], keys?.at(-1)]).toEqual(['step:7', 'step:999'])
})

// A shift of 500 ms is 60 pixels, so the copy of `b` lands at 144 + 60 = 204. While it is
// stretched, `b` may shrink to 76 pixels instead of 108, though its 50 ms are only 6.
test.each<[string, Dragged, readonly string[]]>([
  [
    'a clip on its way to another lane',
    { kind: 'clips', keys: new Set(['step:a']), shiftMs: 500, isCopy: false, laneId: 'track_2' },
    ['track_2 audio:song 0+1200 resting', 'track_2 step:a 60+120 dragging', 'track_2 step:b 144+108 resting'],
  ],
  [
    'copies beside what they are made of, each on its own lane',
    { kind: 'clips', keys: new Set(['step:a', 'step:b']), shiftMs: 500, isCopy: true, laneId: null },
    [
      'track_1 step:a 0+120 resting',
      'track_1 copy of step:a 60+120 copy-preview',
      'track_2 audio:song 0+1200 resting',
      'track_2 step:b 144+108 resting',
      'track_2 copy of step:b 204+108 copy-preview',
    ],
  ],
  [
    'a clip that is being stretched',
    { kind: 'edge', stepId: 'b', startMs: 1200, durationMs: 50 },
    ['track_1 step:a 0+120 resting', 'track_2 audio:song 0+1200 resting', 'track_2 step:b 144+76 resizing'],
  ],
])('shows %s', (_what, dragged, expected) => {
  expect(drawn(dragged)).toEqual(expected)
})

test('a frame chooses what it touches, also out of view, but nothing along its edge', () => {
  const choose = (left: number, right: number, top: number, bottom: number) =>
    clipsInFrame(script, scale, { left, right, top, bottom })
  // The frame ends at 20 pixels, above the clips of the second lane, which start at 90 + 4 = 94.
  expect(choose(100, 20_000, 10, 20)).toEqual(['step:a', 'step:far'])
  // Step `a` ends exactly at 120, where the frame begins, and touching isn't enough.
  expect(choose(120, 300, 0, 85)).toEqual([])
  // Step `a` is missing because it ends at 120. The music comes first, as in drawing.
  expect(choose(200, 201, 0, 400)).toEqual(['audio:song', 'step:b'])
})

test.each([
  [0.04, 80, 5000],
  [0.12, 82, 1000],
  [0.2, 89, 500],
  [0.5, 96, 500],
])('at a scale of %s clips are %s pixels high, and a mark stands every %s ms', (at, height, spacing) => {
  expect([clipHeightOf(at), tickSpacingOf(at)]).toEqual([height, spacing])
})

// A notch multiplies the scale by 1.12 or by 0.88, and a delta of 0 counts as zooming out. Null
// means that the scale is already at its bound.
test.each([
  [0.12, -100, 0.1344],
  [0.12, 100, 0.1056],
  [0.12, 0, 0.1056],
  [0.5, -100, null],
  [0.04, 100, null],
])('a notch of the wheel changes the scale %s by %s to %s', (before, delta, after) => {
  expect(zoomedScale(before, delta)).toEqual(after === null ? null : expect.closeTo(after, 6))
})

// The step runs from 200 to 1200. Pulling the left edge keeps the end at 1200, and pulling the
// right edge keeps the start at 200.
test.each([
  ['left', -500, { startMs: 0, durationMs: 1200 }],
  ['left', 2000, { startMs: 1150, durationMs: 50 }],
  ['right', -2000, { startMs: 200, durationMs: 50 }],
  ['right', 900, { startMs: 200, durationMs: 1900 }],
] as const)('the %s edge pulled by %s ms stops at its bounds', (edge, change, expected) => {
  expect(resized({ startMs: 200, durationMs: 1000 }, edge, change)).toEqual(expected)
})

test('the view follows the playhead gently, and finds it again after a leap', () => {
  const follow = (x: number) => stepTowards({ x, scrollLeft: 1000, width: 1000 })
  // The view spans 1000 to 2000. Steps reach 36 pixels at most, except after a leap: 1000 + 38,880
  // puts the playhead 120 pixels from the left edge.
  expect([1500, 1865, 2060, 1115, 300, 40_000].map(follow)).toEqual([0, 2, 36, -2, -36, 38_880])
})

test('what is dragged to an edge scrolls on, the further out the faster', () => {
  // The zone at each edge is 48 pixels deep. A position of 960 is 8 pixels inside it and gives 2,
  // and one far outside gives 36.
  expect([500, 960, 1300, 10].map(position => stepAtEdge(position, 0, 1000, 48))).toEqual([0, 2, 36, -6.84])
  expect([-2, 0, 16, 500].map(elapsedMs => partOfStep(10, elapsedMs))).toEqual([1, 1, 5, 30])
})

test('music without a wave form has a made-up one; a silent one is still seen', () => {
  const clip = { id: 'song', name: '', waveform: [] }
  // At 1200 pixels there is a bar for every 3 pixels. The narrow clip still gets 96 bars, and the
  // huge one gets no more than 1600.
  expect(barHeights(clip, 1200)).toHaveLength(400)
  expect(barHeights(clip, 180)).toHaveLength(96)
  expect(barHeights(clip, 1e6)).toHaveLength(1600)
  expect(new Set(barHeights({ ...clip, waveform: [{ pos: 0, neg: 0, amp: 0 }] }, 180))).toEqual(new Set([15]))
})
