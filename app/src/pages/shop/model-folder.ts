import { Generation } from '../../../../shared/async/generation.ts'
import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelsValidateVtsPathBeforeLaunch } from '../models/launch-road.ts'
import { modelsPage } from '../models/models-page.ts'

const clicks = new Generation()
const question = new SingleFlight<boolean>()

/**
 * Asks for the folder of VTube Studio, where models go, if it is not known or has moved. False when there is none, and
 * for the first click of a double click.
 */
export async function hasModelFolder(): Promise<boolean> {
  const click = clicks.begin()
  const isThere = await question.run(findFolder)
  return isThere && click.current
}

async function findFolder(): Promise<boolean> {
  if (!modelsPage.vtsPath) await modelsPage.selectVtsDirectory()
  const isThere = await modelsValidateVtsPathBeforeLaunch(modelsPage)
  if (!isThere) showWarning(i18n.t('models.pleaseSetVts'))
  return isThere
}
