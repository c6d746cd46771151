import type { AnyAnswer } from '../../../shared/results.ts'
import { features } from '../config/features.ts'
import type { ApiAnswer } from '../vts-away/plugin-api.ts'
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
   * Starts VTube Studio if necessary, and waits until it answers. `askForApi` is called when its plugin API is off.
   * Fails as cancelled if the API stays off.
   */
  async ensureVtsReady(askForApi: () => Promise<ApiAnswer>): Promise<AnyAnswer> {
    for (let keepsOpen = true; ; ) {
      const result = await apiService.ensureVtsReady(this.folder, this.#useSteam, this.isGlobal, keepsOpen)
      if (result.code !== 'VTS_API_OFF') return result
      const answer = await askForApi()
      if (answer === 'off') return { success: false, cancelled: true, code: result.code }
      keepsOpen = answer !== 'restart'
    }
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
