import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { CommandArguments } from '../../backend/arguments.ts'
import type { Progress } from '../../backend/command.ts'
import { type CommandName, commands } from '../../backend/commands/index.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { type SimulatedServices, startServices } from './index.ts'

/** The maker's services, a VTube Studio folder and a state folder of their own, for one test file. */
export function withServices() {
  const place = {
    services: undefined as unknown as SimulatedServices,
    vts: '',
    /** Progress lines and log texts since the test began. */
    progress: [] as Progress[],
    log: [] as string[],

    /** A new installation in place of the one that is there. */
    installVts() {
      rmSync(place.vts, { recursive: true, force: true })
      mkdirSync(path.join(place.vts, 'VTube Studio_Data'), { recursive: true })
      writeFileSync(path.join(place.vts, 'VTube Studio.exe'), '')
    },

    /** Runs a command as its callers do. */
    async run(name: CommandName, args: Readonly<Record<string, string | boolean | object>> = {}): Promise<AnyAnswer> {
      const command = await commands[name]()
      const context = {
        args: new CommandArguments(args),
        progress: (progress: Progress) => place.progress.push(progress),
        log: (text: string) => place.log.push(text),
      }
      const result = await command(context)
      if (!result) throw new Error(`${name} gave no result`)
      return JSON.parse(JSON.stringify(result))
    },
  }
  const folder = mkdtempSync(path.join(os.tmpdir(), 'services-'))
  const before = { ...process.env }

  beforeAll(async () => {
    place.services = await startServices()
    place.vts = path.join(folder, 'VTube Studio')
    place.installVts()
    Object.assign(process.env, place.services.environment, { APPDATA: folder })
  })
  beforeEach(() => {
    place.services.faults.clear()
    place.progress = []
    place.log = []
  })
  afterAll(async () => {
    process.env = before
    await place.services.stop()
    rmSync(folder, { recursive: true })
  })
  return place
}
