import { isSamePath } from '../../platform/files.ts'
import { errorText } from '../../shared/results.ts'
import { RuntimeFailure } from '../runtime/failures.ts'
import { prepareRuntime } from '../runtime/prepare.ts'
import { allRuntimes } from '../runtime/record.ts'

export interface Visible {
  /** Names of encrypted models, and names of protected assets, that VTube Studio can use now. */
  readonly names: ReadonlySet<string>
  /** Why they are fewer than they should be. */
  readonly problem: string | null
}

/** Shows VTube Studio what was just stored, with the runtime as it is or as it would be started. */
export async function bringUpProtected(vtsFolder: string, letter: string): Promise<Visible> {
  const running = (await allRuntimes()).find(runtime => isSamePath(runtime.vtsFolder, vtsFolder))
  try {
    const { runtime, assets } = await prepareRuntime({
      vtsFolder,
      letter,
      slowMode: running?.mode === 'slow',
      plainTextures: running?.plainTextures ?? true,
      resident: false,
      confirmCleanup: false,
      progress: () => {},
    })
    const models = runtime?.models.map(({ name }) => name) ?? []
    return { names: new Set([...models, ...assets.map(({ fileName }) => fileName)]), problem: null }
  } catch (error) {
    const problem = error instanceof RuntimeFailure ? String(error.result.error) : errorText(error)
    return { names: new Set(), problem }
  }
}
