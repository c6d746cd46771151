import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configService } from '../../services/config-service.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
const { handleAfterLaunch } = await import('./expression-guide.ts')
const guide = vi.hoisted(() => ({ shown: [] as string[], answer: { dismiss: false } }))

vi.mock('./guide-dialog.ts', () => ({
  GuideDialog: class {
    readonly #text: string
    constructor({ name, hotkeys }: { readonly name: string; readonly hotkeys: readonly unknown[] }) {
      this.#text = `${name} ${hotkeys.length}`
    }
    async open() {
      guide.shown.push(this.#text)
      return guide.answer
    }
  },
}))
vi.mock('./launcher-models.ts', () => ({ modelImageOf: () => undefined }))

const read = (modelID: string, count = 1) => ({
  success: true,
  model: { modelID, modelName: 'Mochi' },
  hotkeys: Array.from({ length: count }, (_, index) => ({ hotkeyID: String(index) })),
})
const unread = { success: false, error: 'no connection' }

beforeEach(() => {
  vi.useFakeTimers()
  guide.shown = []
  guide.answer = { dismiss: false }
})
afterEach(() => {
  vi.useRealTimers()
})

/** Returns the seconds until the guide has opened, or until the launch has gone on without it. */
async function launch(answers: unknown, sourceType = 'encrypted'): Promise<number> {
  bridge.reset({ cpGetHotkeys: answers })
  const start = Date.now()
  const guided = handleAfterLaunch({ modelName: 'Mochi', sourceType }).then(() => Date.now())
  await vi.runAllTimersAsync()
  return Math.round(((await guided) - start) / 1000)
}

test.each<[string, unknown, string, number, string[]]>([
  ['a plain model has no guide', read('a'), 'plain', 0, []],
  ['the guide waits until the hotkeys can be read', [unread, unread, read('b', 3)], 'encrypted', 2, ['Mochi 3']],
  [
    'VTube Studio may read them after the model',
    [read('c', 0), read('c', 0), read('c', 2)],
    'encrypted',
    2,
    ['Mochi 2'],
  ],
  ['a list that stays empty for 6 s is empty', read('d', 0), 'encrypted', 6, ['Mochi 0']],
  ['without an answer the launch goes on after 30 s', unread, 'encrypted', 30, []],
])('%s', async (_case, answers, sourceType, seconds, shown) => {
  expect(await launch(answers, sourceType)).toBe(seconds)
  expect(guide.shown).toEqual(shown)
})

test('a model has its guide once in 15 s, and never again when its user says so', async () => {
  await launch(read('Ink'))
  await launch(read('ink '))
  expect(guide.shown).toHaveLength(1)
  vi.advanceTimersByTime(15_000)
  guide.answer = { dismiss: true }
  await launch(read('Ink'))
  expect(configService.isExpressionGuideDismissed('ink')).toBe(true)
  vi.advanceTimersByTime(15_000)
  await launch(read('INK'))
  expect(guide.shown).toHaveLength(2)
})
