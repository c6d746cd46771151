/*
 * Starts the real `vts-live-bridge` command as a child process next to a simulated VTube Studio
 * and talks to it as a launcher would, one JSON line at a time. Everything the child prints is
 * gathered in `messages`, which is never emptied. Each test therefore needs request ids of its
 * own, and tests about events compare with what was there before. The order of the tests matters,
 * as the last one closes the child's input and so ends it.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'

/**
 * Covers answers and events alike: `id`, `success` and `data` come with answers, `isConnected`
 * with events of type `vts`.
 */
interface Message {
  readonly type: string
  readonly id?: number
  readonly success?: boolean
  readonly isConnected?: boolean
  readonly data?: { readonly success: boolean; readonly [member: string]: unknown }
}

let vts: SimulatedVts
let removeData: () => void
let child: ChildProcessWithoutNullStreams
const messages: Message[] = []
const main = fileURLToPath(new URL('../main.ts', import.meta.url))

beforeAll(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts()
  child = spawn(process.execPath, [main, 'vts-live-bridge', '--vts', vts.folder, '--mount', 'O'])
  createInterface({ input: child.stdout }).on('line', line => messages.push(JSON.parse(line)))
  // The ready line has to be the very first output. Any message before it would stay at index 0
  // and make this wait fail.
  await vi.waitFor(() => expect(messages[0]).toEqual({ type: 'ready' }), 60_000)
})
afterAll(async () => {
  child.kill()
  await vts.stop()
  removeData()
})

const write = (line: string) => child.stdin.write(`${line}\n`)
const send = (id: number, command: string, payload: object = {}) => write(JSON.stringify({ id, command, payload }))
/**
 * Finds the first message with the id, so a reused id would yield the older answer.
 */
const answerTo = (id: number) => messages.find(message => message.id === id)
const answered = (...ids: number[]) => expect.poll(() => ids.map(answerTo)).not.toContain(undefined)

test('every request is answered under its id, and nonsense does no harm', async () => {
  // None of these lines is an object with a numeric id; the last one has its id as text. The
  // bridge has nothing to answer them under and drops them.
  for (const line of ['', '{', 'null', '[]', '{"command":"call"}', '{"id":"1","command":"call"}']) write(line)
  send(1, 'call', { action: 'get_current_model' })
  // `toString` here and `constructor` below exist on every plain object through its prototype.
  // They must still count as unknown, which is why the bridge looks only at own members.
  send(2, 'call', { action: 'toString' })
  send(3, 'constructor')
  // Without a payload the action name is empty, which is an unknown action too.
  write('{"id":4,"command":"call"}')
  await answered(1, 2, 3, 4)
  expect(answerTo(1)).toMatchObject({ type: 'response', success: true, data: { success: true } })
  for (const id of [2, 3, 4]) {
    expect(answerTo(id)).toMatchObject({ success: false, data: { success: false, code: 'UNKNOWN_ACTION' } })
  }
  expect(messages.filter(message => message.type === 'response')).toHaveLength(4)
})

test('a slow action holds up no quick one', async () => {
  await vts.addFault('AvailableModelsRequest', { answerLate: 1500 })
  send(10, 'call', { action: 'available_models' })
  send(11, 'call', { action: 'get_model_position' })
  await answered(10, 11)
  // Messages are stored as they arrive, so a lower index means an earlier answer, although request
  // 10 was sent first.
  expect(messages.findIndex(({ id }) => id === 11)).toBeLessThan(messages.findIndex(({ id }) => id === 10))
})

test('a large answer arrives whole', async () => {
  const file = path.join(vts.folders.models, 'Inky', 'Inky.vtube.json')
  const [hotkey, ...others] = JSON.parse(readFileSync(file, 'utf8')).Hotkeys
  // The character takes three bytes in UTF-8, so the name alone is 1,200,000 bytes. The answer
  // crosses the pipe in many pieces, which must be joined without damaging characters split
  // between them.
  await vts.user.changeModelSettings({ Hotkeys: [{ ...hotkey, Name: '光'.repeat(400_000) }, ...others] })
  send(20, 'call', { action: 'get_hotkeys' })
  await answered(20)
  const hotkeys = (answerTo(20)?.data?.hotkeys ?? []) as readonly { readonly name: string }[]
  expect(hotkeys[0]?.name.length).toBe(400_000)
})

test('another folder leads to another VTube Studio, and colours go along', async () => {
  const other = await startSimulatedVts()
  const group = {
    selector: { kind: 'standard', standardKey: 'eyes.all', modelID: '' },
    color: { r: 9, g: 9, b: 9, a: 255 },
  }
  send(30, 'model_style_sync', { snapshot: { groups: [group] } })
  // The new folder closes the first connection and opens another, which takes over the wanted
  // colours. Nobody sends `model_style_sync` to the second VTube Studio, yet its model gets
  // tinted.
  send(31, 'call', { action: 'get_current_model', vts: other.folder })
  await answered(30, 31)
  await expect.poll(async () => Object.keys((await other.state()).model?.tints ?? {})).toHaveLength(2)
  // Leads the bridge back to the first VTube Studio, which the tests below rely on, before the
  // other one stops.
  send(32, 'call', { action: 'get_current_model', vts: vts.folder })
  await answered(32)
  await other.stop()
})

test('the live bridge reports without being asked that the model has changed or VTube Studio was closed', async () => {
  const told = () => messages.flatMap(message => (message.type === 'vts' ? message.isConnected : []))
  const before = told().length
  // Unloading the model also raises the model event. It is reported as `isConnected: true`,
  // because the connection itself has not changed.
  await vts.user.loadModel(null)
  await expect.poll(() => told().slice(before)).toEqual([true])
  await vts.quit()
  await expect.poll(() => told().at(-1)).toBe(false)
  // No request is sent here: the bridge has to find the restarted VTube Studio by itself.
  await vts.start()
  await expect.poll(() => told().at(-1)).toBe(true)
})

test('the live bridge reports a loaded item without being asked', async () => {
  const told = () => messages.filter(({ type }) => type === 'items')
  const before = told().length
  send(39, 'call', { action: 'load_item', item_file_name: 'mug.png' })
  await expect.poll(() => told().length).toBeGreaterThan(before)
})

test('the live bridge ends soon after its input closes, also while VTube Studio is silent', async () => {
  await vts.beSilent(10_000)
  send(40, 'call', { action: 'get_current_model' })
  const started = performance.now()
  child.stdin.end()
  const [code] = await once(child, 'exit')
  expect(code).toBe(0)
  // The bridge waits up to 3 s for running actions and then up to 1 s more before it forces the
  // exit. That makes about 4 s at worst, far less than the 10 s of silence.
  expect(performance.now() - started).toBeLessThan(4500)
})
