/*
 * Tests the music of workflows from file address to playback, with a fake host, bridge and audio
 * element. Most tests create a workflow by `scriptWith`, call the service or start a run, and move
 * the fake clock forward. They then read the clips of the script or the elements collected in
 * `FakeAudio.made`.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * `vi.hoisted` runs before the static imports, so the fake bridge is loaded ahead of the modules
 * under test.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { type FakeHost, fakeStage } from '../fake-host.ts'
import { previewAtPlayhead, repairWorkflowAudios, resolveImportedAudio } from './audio-service.ts'
import { readClipFiles } from './clip-files.ts'
import { FakeAudio } from './fake-audio.ts'
import { pathToFileUrl } from './file-address.ts'

vi.mock('../../../../utils/toast.ts')

let host: FakeHost

beforeEach(() => {
  host = fakeStage()
})

/** Creates a workflow with these music clips, and makes it the current one. */
function scriptWith(...clips: readonly object[]) {
  const { id } = host.store.createScript()
  // The cast lets a test give only the clip members it needs.
  const script = host.store.updateScript(id, { audios: clips as never })
  return script as NonNullable<typeof script>
}

test.each([
  ['C:\\Music Folder\\bgm #1.mp3', 'file:///C:/Music%20Folder/bgm%20%231.mp3'],
  ['/home/me/歌.ogg', 'file:///home/me/%E6%AD%8C.ogg'],
  ['', ''],
])('the file %s stands in workflows as %s', (path, url) => {
  expect(pathToFileUrl(path)).toBe(url)
})

test('a local file is opened through the main process', async () => {
  bridge.reset({ cpPlayableFile: { success: true, address: 'blob:song' } })
  const script = scriptWith({ id: 'song', path: '/song.ogg' })
  // This step derives `url` from `path`, so it has to precede `readClipFiles`, which passes the
  // address on to the bridge.
  repairWorkflowAudios(host, script)
  readClipFiles(host, script)
  await vi.advanceTimersByTimeAsync(50)
  expect([bridge.calls, FakeAudio.made[0]?.src]).toEqual([[['cpPlayableFile', 'file:///song.ogg']], 'blob:song'])
  expect(script.audios[0]).toMatchObject({ durationMs: 60_000, trimEndMs: 60_000, missing: false })
  // Waiting longer must not cause a second drawing.
  await vi.advanceTimersByTimeAsync(1000)
  expect(host._renderWithScroll).toHaveBeenCalledTimes(1)
})

test('a file that tells no end is no reason to draw for ever', async () => {
  const script = scriptWith({ id: 'radio', url: 'data:radio', trimEndMs: 5000 })
  readClipFiles(host, script)
  const [element] = FakeAudio.made
  // Media without a known end reports an infinite duration. It must not be stored as a length, so
  // `durationMs` stays 0 and nothing is drawn again.
  if (element) element.duration = Number.POSITIVE_INFINITY
  element?.dispatchEvent(new Event('loadedmetadata'))
  await vi.advanceTimersByTimeAsync(10)
  expect([host._renderWithScroll.mock.calls, script.audios[0]?.durationMs]).toEqual([[], 0])
})

test('an address that died with the last window makes its clip a missing one', () => {
  // Blob addresses die with the document that created them, so a stored one can't be opened again.
  const script = scriptWith({ id: 'old', url: 'blob:gone', blobUrl: true })
  repairWorkflowAudios(host, script)
  expect(script.audios[0]).toMatchObject({ url: '', missing: true })
})

test.each([
  [4999, 0],
  [5000, 1],
  [15_000, 11],
  [15_001, 0],
])('with the playhead at %d ms the music waits at %d s', async (playheadMs, position) => {
  // The clip plays 1000 to 11,000 ms of its file from 5000 ms on, so it ends at 15,000 ms. Both
  // ends count as inside: at 15,000 the position is 15 - 5 + 1 = 11 s. Outside, nothing is sought
  // and the position stays 0.
  const script = scriptWith({ id: 'song', url: 'data:song', startMs: 5000, trimStartMs: 1000, trimEndMs: 11_000 })
  previewAtPlayhead(host, script, playheadMs)
  await vi.advanceTimersByTimeAsync(50)
  expect(FakeAudio.made[0]?.currentTime ?? 0).toBe(position)
})

test('imported clips are led to the files that came with them, also where two have one name', () => {
  const clips = ['a.mp3', 'b.mp3', 'b.mp3', 'gone.mp3'].map((name, id) => ({ id: `${id}`, name, path: 'old' }))
  const file = (id: string, name: string, targetPath: string) => ({ domain: 'audio', id, name, targetPath })
  const pathsWith = (bundle: object) => {
    const script = scriptWith(...clips)
    resolveImportedAudio(script, { ...bundle })
    return script.audios.map(({ path }) => path)
  }
  const imported = [file('2', 'b.mp3', '/b_2.mp3'), { domain: 'items', id: '0', targetPath: '/item' }]
  const skipped = [file('1', 'b.mp3', '/b.mp3'), file('0', 'renamed', '/a.mp3')]
  // Clip 0 finds its file by id although the name differs. The ids also keep the two `b.mp3`
  // apart, where names alone would give both the first match. Clip 3 has no file left and keeps
  // its path.
  expect(pathsWith({ imported, skipped })).toEqual(['/a.mp3', '/b.mp3', '/b_2.mp3', 'old'])
  // A file that matches neither by id nor by name goes to the first clip without a file.
  expect(pathsWith({ imported: [file('x', 'x.mp3', '/x.mp3')] })).toEqual(['/x.mp3', 'old', 'old', 'old'])
})

test('music that stops by itself, or falls behind, comes back to its place', async () => {
  scriptWith({ id: 'song', url: 'data:song', durationMs: 60_000 })
  void host._runScript()
  await vi.advanceTimersByTimeAsync(5000)
  const [song] = FakeAudio.made
  song?.pause()
  await vi.advanceTimersByTimeAsync(3000)
  // The music is at 8 s, where the playhead is, and not at 5 s, where it was paused.
  expect([song?.paused, Math.round(song?.currentTime ?? 0)]).toEqual([false, 8])
  if (song) song.currentTime = 2
  await vi.advanceTimersByTimeAsync(2000)
  expect(Math.round(song?.currentTime ?? 0)).toBe(10)
  // This passes the end of the clip at 60 s, after which the music must not be started again.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(song?.paused).toBe(true)
})

// The expected values are lags in ms, one per second. A lag of 80 shrinks by 10 each second. One
// of 290 shrinks by 60 until it has reached 50, and by 10 from there.
test.each([
  [80, [80, 70, 60, 50, 40, 30]],
  [290, [290, 230, 170, 110, 50, 40]],
])('music that begins %i ms late catches up without a jump', async (startMs, expected) => {
  FakeAudio.startMs = startMs
  scriptWith({ id: 'song', url: 'data:song', durationMs: 60_000 })
  void host._runScript()
  await vi.advanceTimersByTimeAsync(1000)
  const [song] = FakeAudio.made
  const lags = []
  for (let second = 0; second < expected.length; second += 1) {
    // Playhead minus position in the file, so a positive number means that the music is behind.
    lags.push(Math.round((host._run?.playheadMs ?? 0) - 1000 * (song?.currentTime ?? 0)))
    await vi.advanceTimersByTimeAsync(1000)
  }
  expect(lags).toEqual(expected)
})

test('music plays on while the user looks at another workflow, but not when its clip is deleted', async () => {
  const script = scriptWith({ id: 'song', url: 'data:song', durationMs: 60_000 })
  void host._runScript()
  await vi.advanceTimersByTimeAsync(1000)
  // The other workflow has no clips, but those of the running script are kept as well, so its
  // music goes on.
  repairWorkflowAudios(host, scriptWith())
  await vi.advanceTimersByTimeAsync(5000)
  expect(FakeAudio.made[0]?.paused).toBe(false)
  // Now neither the given workflow nor the running one has the clip, so its element is stopped.
  host.store.updateScript(script.id, { audios: [] })
  repairWorkflowAudios(host, script)
  expect(FakeAudio.made[0]?.paused).toBe(true)
})
