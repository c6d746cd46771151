/*
 * Lists the free models on offer and brings one of them into the VTube Studio folder. A download
 * first looks for the model on the disk and asks the service only if no intact file is found. The
 * service then names either a cloud disk, whose details go back to the user, or a file to deliver.
 */
import path from 'node:path'
import * as v from 'valibot'
import type { CampaignList, FreeModelDelivery } from '../../shared/free-models.ts'
import type { Progress } from '../command.ts'
import { findNamedModels, isIntact, readProduct } from '../models/encrypted-models.ts'
import { ask } from '../services/ask.ts'
import { serviceCommand } from '../services/command.ts'
import { deliverModel, requireVtsFolder } from '../shop/model-delivery.ts'
import { campaign, list, offer } from '../shop/records.ts'

export const freeList = serviceCommand<CampaignList>(
  () => {
    const answer = v.object({ campaigns: list(campaign) })
    return ask({ service: 'freeModels', request: 'campaigns', content: {}, answer, session: null })
  },
  { campaigns: [] },
)

/** Downloads a free model, unless the user already has it, bought or free. */
export const freeDownload = serviceCommand<FreeModelDelivery>(async context => {
  const { args } = context
  const [campaign_id, character] = [args.text('campaign_id'), args.text('character')]
  requireVtsFolder(args.vtsFolder)
  // Without a name nothing can be looked up, so it is left to the delivery to notice a version
  // that must stay.
  const present = character ? await findPresent(args.vtsFolder, character) : null
  if (present) return present

  const content = { campaign_id, character }
  const offered = await ask({ service: 'freeModels', request: 'download', content, answer: offer, session: null })
  if ('cloud_disk' in offered) return { ...onCloudDisk, download_info: offered.cloud_disk }
  const members = { scope: 'free_model', packageId: campaign_id } as const
  const report = (progress: Progress) => context.progress({ ...members, ...progress })
  const delivery = await deliverModel(offered.file, args.vtsFolder, report)
  // The delivery can keep what is installed, for example when the given name did not match the
  // bought model.
  return delivery === 'kept' ? { ...skipped, already_owned: true } : { success: true }
})

const skipped = { success: true, skipped: true, message: '本机已存在该模型，已跳过免费下载。' } as const

/**
 * Not a success, because no model has been installed: the user still has to fetch it by hand.
 */
const onCloudDisk = {
  success: false,
  code: 'FREE_MODEL_EXTERNAL_DOWNLOAD',
  external_download: true,
  error: '请复制链接到浏览器中打开并下载免费模型包。',
} as const

/** Returns the answer for a model that the user already has. Null when its file is missing or damaged. */
async function findPresent(vtsFolder: string, character: string): Promise<FreeModelDelivery | null> {
  const files = (await findNamedModels(vtsFolder, character)).map(stem => path.join(vtsFolder, `${stem}.dat`))
  // The first intact file counts, so a damaged one does not hide a good one.
  const file = files.find(isIntact)
  if (!file) return null
  return { ...skipped, ...(readProduct(file).is_free ? { existing_model: true } : { already_owned: true }) }
}
