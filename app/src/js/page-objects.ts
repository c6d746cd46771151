import type { ControlPanelPage } from '../pages/control-panel/control-panel-page.ts'
import type { DouyinPage } from '../pages/letters/letters-page.ts'
import type { ModelsPage } from '../pages/models/models-page.ts'
import type { globalModelOnboarding } from '../pages/onboarding/global-model-onboarding.ts'
import type { App } from './app.ts'

interface PageObjects {
  readonly app: App
  readonly controlPanelPage: ControlPanelPage
  readonly douyinPage: DouyinPage
  readonly globalModelOnboarding: typeof globalModelOnboarding
  readonly modelsPage: ModelsPage
}

/**
 * Objects that some modules need but can't import, because the objects are made from these modules. They are looked up
 * when they are used.
 */
export const pageObjects = globalThis as unknown as PageObjects
