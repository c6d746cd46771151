import { isSea } from 'node:sea'
import { userDataFolder } from '../platform/folders.ts'
import { acquireInstanceLock, openShell, runsAsAdministrator, startAsUser } from '../platform/shell/index.ts'
import { errorText } from '../shared/results.ts'

main().catch(async error => {
  const { reportCrash } = await import('./lib/diagnostics.ts')
  await reportCrash(error, [errorText(error)])
  process.exit(1)
})

/** The browser takes longest to get ready, so it starts before the launcher itself is loaded. */
async function main(): Promise<void> {
  if (await goesOnAsUser()) return
  const lock = await acquireInstanceLock(userDataFolder(), async () => (await import('./launcher.ts')).startedAgain())
  if (!lock) return
  const log = async (trouble: string) => (await import('./lib/page-watch.ts')).hearShell(trouble)
  const shell = openShell({ userData: userDataFolder(), log })
  const { runLauncher } = await import('./launcher.ts')
  await runLauncher(shell, lock)
}

/**
 * An administrator's drive is not there for others, so VTube Studio would miss its models. True when the launcher goes on
 * without those rights, as another process.
 */
async function goesOnAsUser(): Promise<boolean> {
  if (!isSea() || !runsAsAdministrator()) return false
  return startAsUser(userDataFolder(), process.argv.slice(2)).catch(() => false)
}
