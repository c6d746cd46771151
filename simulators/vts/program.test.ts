/*
 * Tests the simulated program as a process of its own: starting, quitting, being killed,
 * restarting, and running twice. Each test puts its own instance into `vts`, which `afterEach`
 * checks for crashes and stops. After a restart, the tests compare files, journal and answers to
 * see what outlived the process.
 */
import { spawn } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { cpSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type SimulatedVts, startSimulatedVts } from './index.ts'
import { connectPlugin, signedInPlugin } from './test-plugin.ts'

let vts: SimulatedVts
afterEach(async () => {
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

test('another program starts it by its file, finds it by that path, and closes it', async () => {
  // Prepares the folder without a running program, so that the test itself can start the file.
  vts = await startSimulatedVts({ running: false })
  const program = spawn(vts.programFile, ['-nosteam'], { cwd: vts.folder, stdio: 'ignore' })
  // `spawn` returns before the program is ready for plugins.
  await vts.untilRunning()
  // Linux separates the arguments with NUL here, so a path with blanks stays one entry.
  const commandLine = readFileSync(`/proc/${program.pid}/cmdline`, 'utf8').split('\0')
  expect(commandLine).toContain(vts.programFile)
  const plugin = await signedInPlugin(vts.port)
  expect(await plugin.ask('StatisticsRequest')).toMatchObject({ startedWithSteam: false })

  program.kill('SIGTERM')
  // Exit code 0 and no signal: the program handled SIGTERM and ended by itself.
  expect(await once(program, 'exit')).toEqual([0, null])
  expect(plugin.socket.readyState).toBe(WebSocket.CLOSED)
  expect(vts.filesWritten().map(file => path.basename(file))).toContain('Inky.vtube.json')
  expect(vts.runs()).toMatchObject({ starts: [{ pid: program.pid, arguments: ['-nosteam'] }], ends: [{}] })
})

test('after a restart it has what it kept in files, and the behaviour that tests gave it', async () => {
  vts = await startSimulatedVts()
  const identity = { pluginName: 'Faithful plugin', pluginDeveloper: 'The tests' }
  const before = await connectPlugin(vts.port)
  const { authenticationToken } = await before.ask('AuthenticationTokenRequest', identity)
  await vts.user.loadModel('Ember')
  await vts.addFault('ItemListRequest', { answer: 753, times: 'always' })
  // Has no `times`, unlike the fault above: after the restart `StatisticsRequest` is answered
  // normally, while `ItemListRequest` still fails.
  await vts.addFault('StatisticsRequest', { answer: 0 })
  await vts.quit()
  await vts.configure({ version: '1.30.0' })
  await vts.start()

  const after = await connectPlugin(vts.port)
  expect(await after.ask('AuthenticationRequest', { ...identity, authenticationToken })).toMatchObject({
    authenticated: true,
  })
  expect((await vts.state()).model?.name).toBe('Ember')
  expect(await after.ask('ItemListRequest')).toMatchObject({ errorID: 753 })
  expect(await after.ask('StatisticsRequest')).toMatchObject({ vTubeStudioVersion: '1.30.0' })
  // The journal reaches back before the restart and holds a single token request, so the old token
  // was enough.
  expect(vts.requests('AuthenticationTokenRequest')).toMatchObject([{ session: expect.any(String), data: identity }])
})

test('killed, it saves nothing; started twice, it runs once', async () => {
  vts = await startSimulatedVts()
  await vts.kill()
  expect(await vts.isRunning()).toBe(false)
  expect(vts.filesWritten()).toEqual([])
  await vts.start()
  await vts.start()
  // The killed run records no end and one run is still going, so the single end belongs to the
  // surplus start.
  expect(vts.runs()).toMatchObject({ starts: [{}, {}, {}], ends: [{}] })
})

test('for a duo stream two run from one folder, and the second takes the next port', async () => {
  vts = await startSimulatedVts({ settings: { runsTwice: true } })
  await vts.start()
  const { second } = vts
  expect([second.port, await second.isRunning()]).toEqual([vts.port + 1, true])
  await second.user.loadModel('Ember')
  // Ends only the first program; the second keeps running with its model.
  await vts.quit()
  expect((await second.state()).model?.name).toBe('Ember')
  await vts.start()
  // The first port was free again, while the second program still holds the one above it.
  expect([await vts.isRunning(), vts.port]).toEqual([true, second.port - 1])
})

test('a new model folder is known after a restart, and has its file then', async () => {
  vts = await startSimulatedVts()
  const folder = path.join(vts.folders.models, 'Copied')
  cpSync(path.join(vts.folders.models, 'Morel'), folder, { recursive: true })
  // Without its file, the copied model has to get a new one from the program.
  rmSync(path.join(folder, 'Morel.vtube.json'))
  // Signs in anew each time, as a restart ends the earlier connection.
  const count = async () => (await (await signedInPlugin(vts.port)).ask('AvailableModelsRequest')).numberOfModels
  // The copy is not counted yet, because the program was running when it was made.
  expect(await count()).toBe(5)
  await vts.quit()
  await vts.start()
  expect(await count()).toBe(6)
  expect(JSON.parse(readFileSync(path.join(folder, 'Morel.vtube.json'), 'utf8'))).toMatchObject({
    Name: 'Morel',
    ModelID: expect.stringMatching(/^[0-9a-f]{32}$/),
    Hotkeys: [],
  })
})

test('the broadcast tells the port and that the API is off', async () => {
  // Port 0 lets the system choose a free port, which the settings then name as the broadcast's
  // target.
  const receiver = createSocket('udp4').bind(0, '127.0.0.1')
  await once(receiver, 'listening')
  vts = await startSimulatedVts({ settings: { broadcastPort: receiver.address().port } })
  const heard = async () => JSON.parse(String((await once(receiver, 'message'))[0])).data
  await vts.user.switchApi(false)
  await vts.quit()
  // Starts listening after the quit and before the start, so the message comes from the run that
  // begins with the API off.
  const message = heard()
  await vts.start()
  expect(await message).toMatchObject({ active: false, port: vts.port, windowTitle: 'VTube Studio' })
  receiver.close()
})
