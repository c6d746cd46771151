/*
 * Runs `LiveSession` against a simulated VTube Studio and checks when the user is asked for
 * permission, which requests are repeated and when cached answers are dropped. All tests share one
 * simulator, which records questions and requests; the hooks close the sessions and reset faults,
 * permission and records, so that the counts belong to one test. Faults are added just before the
 * step they should hit, since sessions sign in and subscribe by themselves as soon as they are
 * opened.
 */
import path from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { withFileLock } from '../../platform/shared-file.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { connectPlugin } from '../../simulators/vts/test-plugin.ts'
import { writeStateFile } from '../state-file.ts'
import { hotkeysOfModel } from './current-model.ts'
import { ConnectionLost, VtsRefusal } from './errors.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { installationAt } from './installation.ts'
import { forgetRefusal } from './permission.ts'
import { makeReady } from './readiness.ts'
import { LiveSession } from './session.ts'

let vts: SimulatedVts
let removeData: () => void
const sessions: LiveSession[] = []

beforeAll(async () => {
  vts = await startSimulatedVts()
})
beforeEach(() => {
  // Permissions are stored in the application data. With a folder of its own, a test starts
  // without any, and its first session has to ask.
  removeData = useOwnApplicationData()
})
afterEach(async () => {
  // `splice(0)` empties the list while handing over its sessions, so none is closed again after
  // the next test. A session left open would go on reconnecting and add to the next test's
  // records.
  for (const session of sessions.splice(0)) session.close()
  removeData()
  await vts.clearFaults()
  await vts.configure({ permission: 'allow' })
  vts.clearLists()
})
afterAll(() => vts.stop())

function openSession(): LiveSession {
  const session = new LiveSession(installationAt(vts.folder), () => {})
  sessions.push(session)
  return session
}

test('the user is asked once; later sessions sign in with the stored permission', async () => {
  for (let count = 0; count < 3; count += 1) expect(await openSession().connected(3000)).toBe(true)
  expect(vts.questions()).toHaveLength(1)
})

test('VTube Studio asks with the name of the program, and accepts permissions that an earlier name got', async () => {
  const earlier = { pluginName: 'Vessarine', pluginDeveloper: 'Tavrin' }
  const plugin = await connectPlugin(vts.port)
  const { authenticationToken: token } = await plugin.ask('AuthenticationTokenRequest', earlier)
  // Permissions are filed under the installation's folder in lower case. The token stored here was
  // given to the earlier name, so the session has to sign in under that name.
  await writeStateFile('vts_permissions.json', { [vts.folder.toLowerCase()]: { token } })
  expect(await openSession().connected(3000)).toBe(true)
  // An array must match in length too: the only question is the one that the test's own plugin
  // caused.
  expect(vts.questions()).toMatchObject([earlier])

  await writeStateFile('vts_permissions.json', {})
  expect(await openSession().connected(3000)).toBe(true)
  expect(await openSession().connected(3000)).toBe(true)
  expect(vts.questions()).toMatchObject([earlier, { pluginName: 'Quorel Launcher' }])
  await plugin.close()
})

test('after a refusal the user is not asked again until the next start from the launcher', async () => {
  await vts.configure({ permission: 'refuse' })
  const session = openSession()
  await expect.poll(() => session.state).toBe('refused')
  await expect(session.request('CurrentModelRequest')).rejects.toMatchObject({ result: { success: false } })
  const later = openSession()
  await expect.poll(() => later.state).toBe('refused')
  // The second session found the stored refusal and did not ask.
  expect(vts.questions()).toHaveLength(1)

  // This comes before `forgetRefusal`, because a waiting session may ask as soon as the refusal is
  // gone and would otherwise be refused again.
  await vts.configure({ permission: 'allow' })
  await forgetRefusal(vts.folder)
  // `later` is the session that was refused above: it recovers without being opened anew.
  expect(await later.connected(4000)).toBe(true)
})

test('a refusal from before the folder was known is forgotten with it', async () => {
  await writeStateFile('vts_permissions.json', { '': { refused: true } })
  const session = openSession()
  await expect.poll(() => session.state).toBe('refused')
  await forgetRefusal(vts.folder)
  expect(await session.connected(4000)).toBe(true)
})

test('a permission that was taken back is a no until the user comes in again', async () => {
  const session = openSession()
  await session.connected(3000)
  await vts.user.withdrawPlugins()
  await expect(session.request('CurrentModelRequest')).rejects.toBeDefined()
  await expect.poll(() => session.state).toBe('refused')
  expect(await session.connected(1000)).toBe(false)
  expect(vts.questions()).toHaveLength(1)

  const options = { throughSteam: false, progress: () => {}, log: () => {} }
  expect(await makeReady(installationAt(vts.folder), options)).toEqual({ success: true })
  await vts.user.withdrawPlugins()
  expect(await makeReady(installationAt(vts.folder), options)).toEqual({ success: true })
  // One question from the first session and one from `makeReady` after each of the two
  // withdrawals. The session itself added none while it was refused.
  expect(vts.questions()).toHaveLength(3)
})

test('a slow VTube Studio never gets a second question', async () => {
  expect(await openSession().connected(3000)).toBe(true)
  // Added after the first session has signed in, so it slows only the second one, which already
  // has a stored permission. The request gives up after 500 ms, while the sign-in goes on.
  await vts.addFault('AuthenticationRequest', { delay: 1500 })
  const session = openSession()
  await expect(session.request('CurrentModelRequest', undefined, 500)).rejects.toThrow(ConnectionLost)
  expect(await session.connected(3000)).toBe(true)
  expect(vts.questions()).toHaveLength(1)
})

test('a sign-in whose answer never comes is tried again, and a request that waits for it notices nothing', async () => {
  expect(await openSession().connected(3000)).toBe(true)
  await vts.addFault('AuthenticationRequest', { answer: 'none' })
  expect(await openSession().request('CurrentModelRequest', undefined, 2500)).toMatchObject({ modelLoaded: true })
  // One sign-in of the first session, the one that got no answer, and its repetition. All of the
  // waiting fits into the 2500 ms of the one request.
  expect(vts.requests('AuthenticationRequest')).toHaveLength(3)
  expect(vts.questions()).toHaveLength(1)
})

test('two processes that start together share one question, however long its answer takes to be stored', async () => {
  await vts.configure({ permission: 'leave open' })
  const [first, second] = [openSession(), openSession()]
  await expect.poll(async () => (await vts.state()).openQuestion).toBeTruthy()
  // Not awaited yet: the answer must be given while the lock is held, so that the new permission
  // cannot be stored for up to 1.5 s. The other session has to wait that long without asking for
  // itself.
  const busy = withFileLock(path.join(backendStateFolder(), 'vts_permissions.json'), () => delay(1500))
  await vts.user.answerQuestion(true)
  await busy
  expect(await Promise.all([first.connected(4000), second.connected(4000)])).toEqual([true, true])
  expect(vts.questions()).toHaveLength(1)
})

test('open requests fail at once when the connection breaks, and are not sent again', async () => {
  const session = openSession()
  await session.connected(3000)
  const { availableHotkeys } = await session.request('HotkeysInCurrentModelRequest', {})
  // The simulator triggers the hotkey and then drops the connection instead of answering. The
  // session can't tell whether the request was carried out, so sending it again could trigger the
  // hotkey twice.
  await vts.addFault('HotkeyTriggerRequest', { answer: 'drop the connection', carriedOut: true })
  const hotkeyID = availableHotkeys[0]?.hotkeyID ?? ''
  await expect(session.request('HotkeyTriggerRequest', { hotkeyID })).rejects.toThrow(ConnectionLost)
  expect(await session.connected(3000)).toBe(true)
  // Counted after the reconnection, when a repeated request would have shown up.
  expect(vts.requests('HotkeyTriggerRequest')).toHaveLength(1)
})

test('a request that VTube Studio did not take for want of a sign-in is sent once more', async () => {
  const session = openSession()
  await session.connected(3000)
  // Unlike a lost connection, this answer tells that the request was not carried out, so repeating
  // it does nothing twice. The caller sees only the second answer.
  await vts.addFault('CurrentModelRequest', { answer: 8 })
  expect(await session.request('CurrentModelRequest')).toMatchObject({ modelLoaded: true })
})

test('the session comes back with VTube Studio, at the port of the moment', async () => {
  const session = openSession()
  await session.connected(3000)
  await vts.quit()
  await expect(session.request('CurrentModelRequest')).rejects.toThrow(ConnectionLost)
  await vts.start()
  expect(await session.connected(4000)).toBe(true)
  expect(await session.request('CurrentModelRequest')).toMatchObject({ modelLoaded: true })
})

/** False until VTube Studio has confirmed that it will report changes. */
async function isCached(session: LiveSession): Promise<boolean> {
  // The first read fills the cache if the subscriptions are confirmed. The second then sends no
  // request, which the emptied list reveals. Tests lose their earlier records by this call.
  await session.readCached(hotkeysOfModel)
  vts.clearLists()
  await session.readCached(hotkeysOfModel)
  return vts.requests('HotkeysInCurrentModelRequest').length === 0
}

test('cached answers are read again after an event that may have changed them', async () => {
  const session = openSession()
  await session.connected(3000)
  // Subscribing starts at the sign-in but is not awaited, so `connected` may return before
  // anything can be cached.
  await expect.poll(() => isCached(session)).toBe(true)
  const before = await session.readCached(hotkeysOfModel)

  await vts.user.loadModel('Nimbus')
  // The old answer stays in the cache until the event arrives, hence the polling.
  await expect.poll(async () => (await session.readCached(hotkeysOfModel)).modelID).not.toBe(before.modelID)
})

test('cached answers about a model are dropped when any answer shows another model', async () => {
  // Subscriptions are confirmed but not carried out: the session caches values, yet no event ever
  // tells it that they are stale.
  await vts.addFault('EventSubscriptionRequest', { carriedOut: false, times: 'always' })
  const session = openSession()
  await session.connected(3000)
  // Lets the session note the current model, so that the later drop comes from a change of model
  // and not from the first answer about one.
  await session.request('CurrentModelRequest')
  await expect.poll(() => isCached(session)).toBe(true)
  const before = await session.readCached(hotkeysOfModel)
  // Earlier tests may have left either model on stage. With Nimbus loaded it takes Inky, otherwise
  // Nimbus, so the model does change.
  await vts.user.loadModel(before.modelName === 'Nimbus' ? 'Inky' : 'Nimbus')
  // `toBe` compares identity: this is still the cached object of the previous model.
  expect(await session.readCached(hotkeysOfModel)).toBe(before)
  // The session compares this ID with the one it noted and drops the cached values that depend on
  // `ModelLoadedEvent`.
  const { modelID } = await session.request('CurrentModelRequest')
  expect(await session.readCached(hotkeysOfModel)).toMatchObject({ modelID })
  expect(modelID).not.toBe(before.modelID)
})

test('nothing is cached for an older VTube Studio that does not know the event', async () => {
  await vts.addFault('EventSubscriptionRequest', { answer: 950, times: 'always' })
  const session = openSession()
  await session.connected(3000)
  // Gives the refusals time to arrive. Without it, the two reads could go uncached merely because
  // the subscriptions were still under way.
  await delay(50)
  await session.readCached(hotkeysOfModel)
  await session.readCached(hotkeysOfModel)
  expect(vts.requests('HotkeysInCurrentModelRequest')).toHaveLength(2)
})

test('a refused request fails with VTube Studio’s error number, a silent one at its timeout', async () => {
  const session = openSession()
  await session.connected(3000)
  // Kept as one promise, so that both checks look at the same failure of a single request.
  const refused = session.request('ModelLoadRequest', { modelID: '0'.repeat(32) })
  await expect(refused).rejects.toThrow(VtsRefusal)
  await expect(refused).rejects.toMatchObject({ errorID: 152 })
  await vts.addFault('CurrentModelRequest', { answer: 'none' })
  await expect(session.request('CurrentModelRequest', undefined, 100)).rejects.toThrow(ConnectionLost)
  // `ConnectionLost` here means only that no answer came within 100 ms; the connection itself
  // stays in use.
  expect(session.state).toBe('connected')
})
