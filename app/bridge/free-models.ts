import type { CampaignList, FreeModelChoice, FreeModelDelivery } from '../../shared/free-models.ts'
import { positional } from './request.ts'

export const freeModelRequests = {
  freeModelList: positional<[], CampaignList>(),
  /** Its progress events have the scope `free_model` and the campaign's id as `packageId`. */
  freeModelDownload: positional<[campaign: FreeModelChoice], FreeModelDelivery>(),
}
