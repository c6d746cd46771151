import type { AnyAnswer } from '../../../shared/results.ts'
import { features } from '../config/features.ts'
import { apiService } from './api-service.ts'
import { configService } from './config-service.ts'

export const SLOW_MODE_KEY = 'slow_mode_enabled'

/** Brings up VTube Studio and the encrypted models, with the settings that the user has at the beginning. */
export class VtsStart {
  readonly folder: string
  readonly isGlobal = features.isGlobal()
  readonly #useSteam = configService.getUseSteamLaunch()
  /** Does without a virtual drive. */
  readonly #useSlowMode = localStorage.getItem(SLOW_MODE_KEY) === 'true'

  constructor(folder: string) {
    this.folder = folder
  }

  /**
   * Starts VTube Studio where it does not run, and waits until it answers. `mayRestart` is asked about one that runs and
   * lets no plugins in.
   */
  async ensureVtsReady(mayRestart: () => Promise<boolean>): Promise<AnyAnswer> {
    const ask = (keepsOpen: boolean) => apiService.ensureVtsReady(this.folder, this.#useSteam, this.isGlobal, keepsOpen)
    const result = await ask(true)
    return result.code === 'VTS_API_OFF' && (await mayRestart()) ? ask(false) : result
  }

  /** Puts the encrypted models where VTube Studio finds them when it starts. */
  prepareEncryptedRuntime() {
    return apiService.prepareEncryptedRuntime(this.folder, this.isGlobal, this.#useSteam, this.#useSlowMode)
  }

  /** Starts VTube Studio together with all encrypted models. */
  launchAllModels() {
    return apiService.launchAllModels(this.folder, this.isGlobal, this.#useSteam, this.#useSlowMode)
  }

  /** VTube Studio looks for new models only when it starts. What was on stage comes back. */
  restartVts() {
    return apiService.launchAllModels(this.folder, this.isGlobal, this.#useSteam, this.#useSlowMode, true)
  }
}
