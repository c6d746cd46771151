import { anyFailureOf, type Failure } from '../failures.ts'
import { prepareRuntime } from '../runtime/prepare.ts'
import { runtimesOf } from '../runtime/record.ts'

export interface AvailableAssets {
  /** Names of the encrypted models and protected assets that VTube Studio can use now. */
  readonly names: ReadonlySet<string>
  /** Says why models or assets are missing in `names`. */
  readonly problem: Failure | null
}

/**
 * Makes newly stored models and assets available to VTube Studio, with the settings of the running runtime or the
 * default ones. Never throws, since the assets are stored all the same.
 */
export async function makeProtectedAvailable(vtsFolder: string, letter: string): Promise<AvailableAssets> {
  try {
    const [running] = await runtimesOf(vtsFolder)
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
    return { names: new Set(), problem: anyFailureOf(error) }
  }
}
