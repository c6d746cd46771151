import { isSea } from 'node:sea'
import { userDataFolder } from '../platform/folders.ts'
import { acquireInstanceLock, openShell, runsAsAdministrator, startAsUser } from '../platform/shell/index.ts'
import { errorText } from '../shared/results.ts'

main().catch(async error => {
  const { reportCrash } = await import('./lib/diagnostics.ts')
  await reportCrash(error, [errorText(error)])
  process.exit(1)
})

/** Starts the browser before the launcher's modules are loaded, since the browser takes longest. */
async function main(): Promise<void> {
  if (await restartAsUser()) return
  const lock = await acquireInstanceLock(userDataFolder(), async () =>
    (await import('./launcher.ts')).handleSecondStart(),
  )
  if (!lock) return
  const log = async (problem: string) => (await import('./lib/page-watch.ts')).logShellProblem(problem)
  const shell = openShell({ userData: userDataFolder(), log })
  const { runLauncher } = await import('./launcher.ts')
  await runLauncher(shell, lock)
}

/**
 * Restarts a launcher that has administrator rights without them: VTube Studio can't see an administrator's drive, and
 * so no encrypted models. True when the new process has started.
 */
async function restartAsUser(): Promise<boolean> {
  if (!isSea() || !runsAsAdministrator()) return false
  return startAsUser(userDataFolder(), process.argv.slice(2)).catch(() => false)
}
