/*
 * Exercises the editing of steps and music clips on a real workflow tab with a fake stage behind
 * it. Each test starts from the same small show, changes it through the editing functions or the
 * tab, and compares a compact text picture of all clips. That picture covers start times, lanes
 * and selection together, so an unwanted side effect on another clip shows up as well.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { CPResource } from '../../resource.ts'
import { CPResourceProtocol } from '../../resource-protocol.ts'
import { fakeStage } from '../fake-host.ts'
import { deleteLane } from '../timeline/lanes.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { CPWorkflowTab } from '../workflow-tab.ts'
import { duplicateSelectedClips, moveSelectedClips, placeClip, removeClips } from './actions.ts'
import { insertSpecialStep } from './add-steps.ts'
import { clipsOf } from './clip.ts'
import { copySelected, paste } from './clipboard.ts'
import { setSelected, toggleStep } from './selection.ts'

vi.mock('../../../../utils/toast.ts')
// Confirms at once, so that deleting a lane goes ahead without a user.
vi.mock('../../cp-utils.ts', () => ({ showConfirmDialog: async () => true, showInputDialog: vi.fn() }))

let tab: CPWorkflowTab
/**
 * The tests read this object again after each change, which works because the store updates the
 * record in place.
 */
let script: WorkflowScript

beforeEach(() => {
  tab = new CPWorkflowTab(fakeStage().cp)
  script = tab.store.createScript('Show')
  const step = { type: 'expression', moduleId: 'expressions', durationMs: 1000 }
  // A fills 1000 to 2000 and B 3000 to 4000 on lane 1, C fills 3500 to 4500 on lane 2, and the
  // song 0 to 2000 on lane 3. The lanes and times expected below follow from these ranges.
  tab.store.updateScript(script.id, {
    steps: [
      { ...step, id: 'a', targetName: 'A', startMs: 1000, laneId: 'track_1' },
      { ...step, id: 'b', targetName: 'B', startMs: 3000, laneId: 'track_1' },
      { ...step, id: 'c', targetName: 'C', startMs: 3500, laneId: 'track_2' },
    ] as never,
    audios: [{ id: 'song', name: 'song', startMs: 0, trimEndMs: 2000, laneId: 'track_3' }] as never,
    tracks: [1, 2, 3].map(number => ({ id: `track_${number}`, label: '' })),
  })
})

/** Returns each clip as name, start and lane number. A star marks the selected clips. */
function clips(): readonly string[] {
  return clipsOf(script).map(({ kind, data }) => {
    const name = 'targetName' in data ? data.targetName : data.name
    // `slice(6)` cuts off 'track_', so 'track_2' is shown as 2.
    return `${tab._selectedStepIds.has(`${kind}:${data.id}`) ? '*' : ''}${name} ${data.startMs} ${data.laneId.slice(6)}`
  })
}

const resource = (id: string) =>
  CPResourceProtocol.normalize({ id, type: 'expression', moduleId: 'expressions' }) as CPResource

// A may overlap its own old place. C at 2400 would hit A, which now ends at 2500, so it stays on
// lane 2. The song's start of -5 becomes 0, and its 2000 ms would run into A at 1500, so it goes
// to lane 2, where C begins only at 2400.
test('a moved clip goes where there is room, and is never in its own way', () => {
  placeClip(tab, 'step:a', { laneId: 'track_1', startMs: 1500 }, 'move')
  placeClip(tab, 'step:c', { laneId: 'track_1', startMs: 2400 }, 'move')
  placeClip(tab, 'audio:song', { laneId: 'track_1', startMs: -5 }, 'move')
  expect(clips()).toEqual(['A 1500 1', 'B 3000 1', 'C 2400 2', 'song 0 2'])
  placeClip(tab, 'step:gone', { laneId: 'track_1', startMs: 0 }, 'move')
  expect(clips()).toHaveLength(4)
})

test('a copy made on the spot gets a lane of its own, and is chosen', () => {
  // The first copy fits on lane 2. The second finds A, the first copy and the song in its way on
  // lanes 1 to 3, so a fourth lane is created.
  for (let time = 0; time < 2; time += 1) placeClip(tab, 'step:a', { laneId: 'track_1', startMs: 1000 }, 'copy')
  expect(clips()).toEqual(['A 1000 1', 'B 3000 1', 'C 3500 2', 'A 1000 2', '*A 1000 4', 'song 0 3'])
  expect(script.tracks.map(({ id }) => id)).toEqual(['track_1', 'track_2', 'track_3', 'track_4'])
})

test('several clips move together, and none gets before the beginning', () => {
  setSelected(tab, ['b', 'c', 'audio:song', 'step:gone'])
  // The selected song already starts at 0, which limits the common shift to 0, so nothing moves.
  moveSelectedClips(tab, -400.4)
  expect(clips()).toEqual(['A 1000 1', '*B 3000 1', '*C 3500 2', '*song 0 3'])
  toggleStep(tab, 'audio:song')
  // Without the song the earliest start is B at 3000, so -5000 is cut to -3000 and the copies
  // start at 0 and 500.
  duplicateSelectedClips(tab, -5000)
  expect(clips()).toEqual(['A 1000 1', 'B 3000 1', 'C 3500 2', '*B 0 1', '*C 500 2', 'song 0 3'])
})

test('pasted clips begin at the playhead of the workflow that is open, as often as the user likes', () => {
  expect(copySelected(tab)).toBe(false)
  setSelected(tab, ['c', 'b'])
  expect(copySelected(tab)).toBe(true)
  // The new workflow becomes the current one, so both pastes go there, although the clips were
  // copied in the first.
  const other = tab.store.createScript('Other')
  other.playheadMs = 7000
  paste(tab)
  paste(tab)
  script = other
  expect(clips()).toEqual(['B 7000 1', 'C 7500 2', '*B 7000 3', '*C 7500 4'])
  // Every paste makes fresh copies with new ids; a repeated id would give two clips the same
  // selection key.
  expect(new Set(other.steps.map(({ id }) => id)).size).toBe(4)
})

test('deleted clips are no longer selected, and without a selection nothing is deleted', () => {
  expect(removeClips(tab, tab._selectedStepIds)).toBe(false)
  setSelected(tab, ['a', 'b', 'audio:song'])
  removeClips(tab, new Set(['step:a']))
  expect(clips()).toEqual(['*B 3000 1', 'C 3500 2', '*song 0 3'])
  // This is the tab's own live selection, so `removeClips` has to work out what remains before it
  // changes the selection.
  removeClips(tab, tab._selectedStepIds)
  expect([clips(), script.audio, tab._selectedStepIds.size]).toEqual([['C 3500 2'], null, 0])
})

test('clips that are deleted with their lane are no longer selected', async () => {
  setSelected(tab, ['a', 'c', 'audio:song'])
  await deleteLane(tab, 'track_2')
  await deleteLane(tab, 'track_3')
  expect([clips(), tab._selectedStepIds.size]).toEqual([['*A 1000 1', 'B 3000 1'], 1])
  expect(script.tracks.map(({ id }) => id)).toEqual(['track_1'])
})

// Start times come from step lengths in milliseconds, here 300 each, and must not depend on how
// wide the cards are drawn.
test.each([0.04, 0.12, 0.5])('at a scale of %s, each added card begins at the end of the last one', timelineScale => {
  tab._uiState.timelineScale = timelineScale
  tab.store.setActiveScriptId(tab.store.createScript('Faces').id)
  for (const name of ['Wink', 'Grin', 'Nod']) tab._addResourceToScript(resource(name))
  expect(tab._currentScript()?.steps.map(({ startMs }) => startMs)).toEqual([0, 300, 600])
})

test('a card is added after the last step of its lane, or where it is dropped', () => {
  tab._addResourceToScript(resource('Wink'))
  tab._addResourceToScript(resource('Grin'), { laneId: 'track_2', startMs: 2000 })
  // Goes to the end of lane 1: B ends at 4000 and Wink lasts 300, which gives 4300.
  insertSpecialStep(tab, 'wait')
  expect(clips()).toEqual([
    'A 1000 1',
    'B 3000 1',
    'C 3500 2',
    'Wink 4000 1',
    'Grin 2000 2',
    '*等待 4300 1',
    'song 0 3',
  ])
  // Outside the timeline a new step without a given time starts at 0 and no free lane is looked
  // for.
  tab._showAs('vertical')
  tab._addResourceToScript(resource('Nod'))
  expect(clips().at(-2)).toBe('*Nod 0 1')
})

test('the first step is chosen where only one can be shown', () => {
  // The order of selection decides, not that of the workflow: the song is no step, so b comes
  // first although A starts earlier.
  setSelected(tab, ['audio:song', 'b', 'a'])
  expect(tab._selectedStepId).toBe('b')
  toggleStep(tab, 'b')
  expect(tab._selectedStepId).toBe('a')
  toggleStep(tab, 'step:a')
  expect([tab._selectedStepId, [...tab._selectedStepIds]]).toEqual([null, ['audio:song']])
})
