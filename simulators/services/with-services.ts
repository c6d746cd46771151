/*
 * Prepares the surroundings in which a test file runs backend commands against simulated services.
 * Calling the function registers the hooks, and the returned fixture is filled when they run.
 * Tests must therefore read its members from the fixture when they need them, not take them out
 * beforehand.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { CommandArguments } from '../../backend/arguments.ts'
import type { Progress } from '../../backend/command.ts'
import { type CommandName, commands } from '../../backend/commands/index.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { type SimulatedServices, startServices } from './index.ts'

/** Gives a test file its own web services, VTube Studio folder and state folder. */
export function withServices() {
  const fixture = {
    services: undefined as unknown as SimulatedServices,
    vts: '',
    /** Progress lines and log texts since the test began. */
    progress: [] as Progress[],
    log: [] as string[],

    /** Replaces the VTube Studio folder by a new, empty installation. */
    installVts() {
      // With `force`, the first call works although the folder doesn't exist yet.
      rmSync(fixture.vts, { recursive: true, force: true })
      mkdirSync(path.join(fixture.vts, 'VTube Studio_Data'), { recursive: true })
      writeFileSync(path.join(fixture.vts, 'VTube Studio.exe'), '')
    },

    async run(name: CommandName, args: Readonly<Record<string, string | boolean | object>> = {}): Promise<AnyAnswer> {
      const command = await commands[name]()
      const context = {
        args: new CommandArguments(args),
        // The list is looked up on the fixture for each line, because a new one takes its place
        // before every test.
        progress: (progress: Progress) => fixture.progress.push(progress),
        log: (text: string) => fixture.log.push(text),
      }
      const result = await command(context)
      if (!result) throw new Error(`${name} gave no result`)
      // The round trip through JSON drops undefined members and turns dates into texts, so tests
      // see plain data.
      return JSON.parse(JSON.stringify(result))
    },
  }
  const folder = mkdtempSync(path.join(os.tmpdir(), 'services-'))
  // This copy must be taken before `beforeAll` changes the environment, since `afterAll` restores
  // it.
  const before = { ...process.env }

  beforeAll(async () => {
    fixture.services = await startServices()
    fixture.vts = path.join(folder, 'VTube Studio')
    fixture.installVts()
    Object.assign(process.env, fixture.services.environment, { APPDATA: folder })
  })
  beforeEach(() => {
    fixture.services.faults.clear()
    fixture.progress = []
    fixture.log = []
  })
  afterAll(async () => {
    process.env = before
    await fixture.services.stop()
    rmSync(folder, { recursive: true })
  })
  return fixture
}
