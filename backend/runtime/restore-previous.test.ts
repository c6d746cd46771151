/*
 * Plays sequences of sessions, resets and restores on three models and checks which saved state
 * each one ends up with. `take` carries out a step written as text through the real save, reset
 * and restore functions, and `looksNow` reads the outcome back from the saved changes. The tests
 * share the state folder under `home` and the counter `sessions`, both cleared before each test,
 * so they can't run at the same time.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { copyFile, rename } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { takeWarnings } from '../notices.ts'
import { loadChanges, saveChanges } from './model-cache.ts'
import { resetAllModels, resetOneModel } from './reset.ts'
import { restorePreviousModels } from './restore-previous.ts'

// The real functions stay in place, but single calls of `copyFile` and `rename` can be made to
// fail for the test of a full disk.
vi.mock('node:fs/promises', { spy: true })

const home = mkdtempSync(path.join(os.tmpdir(), 'restore-previous-'))
process.env.APPDATA = home
const vtsFolder = path.join(home, 'VTube Studio')
const names = ['Mochi', 'Yuzu', 'Inky']
let sessions = 0

mkdirSync(path.join(vtsFolder, 'VTube Studio_Data', 'StreamingAssets', 'Live2DModels'), { recursive: true })
for (const name of names) writeFileSync(path.join(vtsFolder, `${name}.dat`), '')
afterAll(() => rmSync(home, { recursive: true }))
beforeEach(() => {
  // Otherwise a restore could bring back states that an earlier test has left.
  rmSync(path.join(home, 'TavrinLauncher'), { recursive: true, force: true })
  sessions = 0
})

// Each look is the number of the session that has made it, or `-` for a model as it was delivered
test.each<[steps: string, ...looksAfterRestores: readonly string[]]>([
  // Resets
  ['change Mochi Yuzu, reset Mochi, restore, restore, restore', '1 1 -', '- 1 -', '1 1 -'],
  ['change Mochi Yuzu, reset, restore, restore', '1 1 -', '- - -'],
  ['change Mochi Yuzu, reset, look, look, look, restore', '1 1 -'],
  ['change Mochi Yuzu, reset Mochi, change Mochi, restore, restore', '1 1 -', '2 1 -'],
  ['change Mochi Yuzu, reset Mochi, reset Yuzu, restore, restore', '- 1 -', '1 1 -'],
  ['change Mochi Yuzu, reset Mochi, reset, change Mochi, restore, restore', '1 1 -', '2 - -'],
  ['change Mochi, reset, change Mochi, reset, restore, restore, restore', '2 - -', '1 - -', '2 - -'],
  ['change Mochi Yuzu, reset Mochi, look, change Yuzu, restore, restore, restore', '1 1 -', '- 3 -', '- 1 -'],
  // Spoilt models
  ['change Mochi, change Mochi, look, look, restore, restore, restore', '1 - -', '2 - -', '1 - -'],
  ['change Mochi, change Mochi, reset Mochi, restore, restore, restore', '2 - -', '1 - -', '2 - -'],
  ['change Mochi Yuzu, change Mochi, reset Yuzu, restore, restore', '2 1 -', '1 1 -'],
  ['change Mochi Yuzu Inky, change Mochi, change Yuzu, restore, restore, restore', '2 1 1', '2 3 1', '1 3 1'],
  ['change Mochi Yuzu, change Mochi Yuzu, restore, look, change Mochi, restore, restore', '1 1 -', '1 1 -', '4 1 -'],
  // What an earlier reset or restore has replaced
  ['change Mochi, restore, change Yuzu, restore, restore, restore', '- - -', '- - -', '- 2 -', '1 2 -'],
  ['change Mochi, reset, change Mochi, change Mochi, restore, restore, restore', '2 - -', '3 - -', '1 - -'],
  [
    'change Mochi Yuzu, change Mochi Yuzu, change Mochi, restore, change Inky, restore, restore, restore',
    ...['2 2 -', '2 2 -', '2 2 4', '2 1 4'],
  ],
  // Nothing older
  ['change Mochi, look, restore, restore', '- - -', '1 - -'],
  ['look, restore', '- - -'],
])('%s', async (steps, ...expected) => {
  const looks: string[] = []
  for (const step of steps.split(', ')) {
    // Has to be read ahead of the step, since a restore replaces it. Only restores add to `looks`,
    // so a row lists one expected entry for each restore step.
    const before = looksNow()
    const answer = await take(step)
    if (step !== 'restore') continue
    looks.push(looksNow())
    expectTrue(answer, before, looksNow())
  }
  expect(looks).toEqual(expected)
  expect(takeWarnings()).toEqual({})
})

test('a reset can be undone by its backup, whatever was changed since, and later resets are not lost', async () => {
  await take('change Mochi Yuzu')
  const { recovery_backup: backup } = await resetAllModels()
  for (const step of ['change Mochi', 'change Mochi Inky', 'reset', 'look']) await take(step)
  expect(await restorePreviousModels(vtsFolder, String(backup))).toMatchObject({
    mode: 'reset_undone',
    restored_models: expect.arrayContaining(names),
  })
  // Mochi had look 3 at the second reset, but returns to 1, the state that the chosen backup
  // holds. Inky was first changed in session 3, so its state comes from the second reset. The
  // plain restores then reverse this, bring back what the second reset took, and at last add
  // Yuzu's look from session 1.
  expect(looksNow()).toBe('1 1 3')
  for (const looks of ['- - -', '3 - 3', '3 1 3']) {
    await take('restore')
    expect(looksNow()).toBe(looks)
  }
  rmSync(String(backup), { recursive: true })
  expect(await restorePreviousModels(vtsFolder, String(backup))).toMatchObject({ success: true })
})

test.each([
  ['copied', copyFile, 2],
  ['restored', rename, 3],
] as const)('all models stay as they are when the disk is full before all are %s', async (_what, call, done) => {
  for (const step of ['change Mochi Yuzu', 'change Mochi Yuzu']) await take(step)
  const full = Object.assign(new Error('full'), { code: 'ENOSPC' })
  const { copyFile: copy, rename: move } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')
  // `call` is itself the spy. As its own implementation it would call itself and use up the queue,
  // so the first `done` calls need the actual function.
  const real = call === copyFile ? copy : move
  const mocked = vi.mocked(call as typeof rename)
  for (let index = 0; index < done; index += 1) mocked.mockImplementationOnce(real)
  mocked.mockRejectedValueOnce(full)
  await expect(restorePreviousModels(vtsFolder)).rejects.toThrow('full')
  expect([looksNow(), takeWarnings()]).toEqual(['2 2 -', {}])
  // The failed attempt must not count as a restore to reverse: `changeModels` remembers one only
  // after all models were changed. This one therefore still goes from session 2 to session 1.
  await take('restore')
  expect(looksNow()).toBe('1 1 -')
})

test('a new expression in a new version of a model does not count as a change of the user', async () => {
  // Sessions 2 and 3 differ only in the hotkey for Wink. If that counted as a change, the restore
  // would stop at the spoilt state of session 2 instead of reaching the good one.
  for (const [session, look, ...expressions] of [
    ['1', 'good', 'Smile'],
    ['2', 'spoilt', 'Smile'],
    ['3', 'spoilt', 'Smile', 'Wink'],
  ] as const) {
    const names = expressions.map(name => `${name}.exp3.json`)
    const Triggers = { Trigger1: '', Trigger2: '', Trigger3: '' }
    const content = JSON.stringify({
      look,
      Hotkeys: names.map(File => ({ Action: 'ToggleExpression', File, Triggers })),
    })
    const files = [{ path: 'model.vtube.json', content: Buffer.from(content) }]
    await saveChanges('Mochi', session, { files, expressions: names })
    await delay(2)
  }
  await take('restore')
  expect(looksNow()).toBe('good - -')
})

test('the last reset is the one that is undone, whatever the clock said before', async () => {
  const clock = vi.spyOn(Date, 'now')
  // The clock jumps back and then stands still, so times can't tell which reset came last. Going
  // by the latest time would bring back look 1 from 2035 instead of 3.
  for (const year of [2035, 2027, 2027]) {
    clock.mockReturnValue(Date.UTC(year, 0))
    await take('change Mochi')
    await take('reset Mochi')
  }
  clock.mockRestore()
  await take('restore')
  expect(looksNow()).toBe('3 - -')
})

/**
 * The first word is the action, the others are models. `look` runs like `change` without models: a
 * new session in which all keep their looks. Resets and restores don't advance `sessions`.
 */
async function take(step: string): Promise<AnyAnswer> {
  const [action, ...models] = step.split(' ')
  if (action === 'restore') return restorePreviousModels(vtsFolder)
  if (action === 'reset') return models.length > 0 ? resetOneModel(vtsFolder, models) : resetAllModels()
  sessions += 1
  for (const name of names) {
    const look = models.includes(name) ? String(sessions) : lookOf(name)
    // VTube Studio saves a model's configuration in every session, and notes when, and where the model stood
    const notes = { ModelSaveMetadata: { session: sessions }, SavedModelPosition: { x: sessions } }
    const content = Buffer.from(JSON.stringify({ look, ...notes }))
    const files = look === '-' ? [] : [{ path: 'model.vtube.json', content }]
    // Models saved under one session name form one group in `sessionsOf`, so a restore takes them
    // back together.
    await saveChanges(name, `session ${sessions}`, { files, expressions: [] })
  }
  // The times of saves and restores have milliseconds
  await delay(2)
  return { success: true }
}

function lookOf(name: string): string {
  const [file] = loadChanges(name).files
  return file ? JSON.parse(String(file.content)).look : '-'
}

function looksNow(): string {
  return names.map(lookOf).join(' ')
}

/** The user reads these counts. */
function expectTrue({ mode, restored_count, reset_count }: AnyAnswer, before: string, after: string): void {
  // A changed model that now shows `-` counts as reset, any other changed one as restored: from `1
  // - -` to `- - -` gives the counts 0 and 1.
  const [looksBefore, looks] = [before.split(' '), after.split(' ')]
  const changed = looks.filter((look, index) => look !== looksBefore[index])
  const reset = changed.filter(look => look === '-').length
  if (mode === 'full_reset_fallback') expect(after).toBe('- - -')
  // Reversals are exempt, since after `putBack` no model is reported as reset, even one that
  // returns to `-`.
  if (mode !== 'restore_undone') expect([restored_count, reset_count]).toEqual([changed.length - reset, reset])
}
