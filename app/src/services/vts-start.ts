import type { AnyAnswer } from '../../../shared/results.ts'
import { features } from '../config/features.ts'
import { apiService } from './api-service.ts'
import { configService } from './config-service.ts'

export const SLOW_MODE_KEY = 'slow_mode_enabled'

/** Starts VTube Studio and the encrypted models. Uses the settings that the user had when this object was created. */
export class VtsStart {
  readonly folder: string
  readonly isGlobal = features.isGlobal()
  readonly #useSteam = configService.getUseSteamLaunch()
  /** Slow mode works without a virtual drive. */
  readonly #useSlowMode = localStorage.getItem(SLOW_MODE_KEY) === 'true'

  constructor(folder: string) {
    this.folder = folder
  }

  /**
   * Starts VTube Studio if necessary, and waits until it answers. `mayRestart` is called when it runs but accepts no
   * plugins.
   */
  async ensureVtsReady(mayRestart: () => Promise<boolean>): Promise<AnyAnswer> {
    const ask = (keepsOpen: boolean) => apiService.ensureVtsReady(this.folder, this.#useSteam, this.isGlobal, keepsOpen)
    const result = await ask(true)
    return result.code === 'VTS_API_OFF' && (await mayRestart()) ? ask(false) : result
  }

  /** Makes the encrypted models available to VTube Studio before it starts. */
  prepareEncryptedRuntime() {
    return apiService.prepareEncryptedRuntime(this.folder, this.isGlobal, this.#useSteam, this.#useSlowMode)
  }

  /** Starts VTube Studio together with all encrypted models. */
  launchAllModels() {
    return apiService.launchAllModels(this.folder, this.isGlobal, this.#useSteam, this.#useSlowMode)
  }

  /** Restarts VTube Studio, since it looks for new models only at its start. The scene is restored. */
  restartVts() {
    return apiService.launchAllModels(this.folder, this.isGlobal, this.#useSteam, this.#useSlowMode, true)
  }
}
