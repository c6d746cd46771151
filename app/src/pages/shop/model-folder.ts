import { Generation } from '../../../../shared/async/generation.ts'
import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import { i18n } from '../../services/i18n.ts'
import { whyVtsIsClosed } from '../../services/late-answer.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelsValidateVtsPathBeforeLaunch } from '../models/launch-sequence.ts'
import { modelsPage } from '../models/models-page.ts'

const clicks = new Generation()
const question = new SingleFlight<boolean>()

/**
 * Makes sure that the VTube Studio folder exists, and asks the user for it if necessary. False without a folder. After
 * a double click only the second call returns true.
 */
export async function ensureModelFolder(): Promise<boolean> {
  const click = clicks.begin()
  const isThere = await question.run(findFolder)
  return isThere && click.current
}

async function findFolder(): Promise<boolean> {
  if (!modelsPage.vtsPath) await modelsPage.selectVtsDirectory()
  const isThere = await modelsValidateVtsPathBeforeLaunch(modelsPage)
  // The check has already told the user about a disconnected disk
  if (!isThere && (await whyVtsIsClosed()) !== 'disk-away') showWarning(i18n.t('models.pleaseSetVts'))
  return isThere
}
