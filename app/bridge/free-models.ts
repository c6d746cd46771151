import type { CampaignList, FreeModelChoice, FreeModelDelivery } from '../../shared/free-models.ts'
import { bareCommand, command } from './command-request.ts'

export const freeModelRequests = {
  freeModelList: bareCommand<CampaignList>('free-list', { campaigns: [] }),
  /** The download's progress events have the scope `free_model` and the campaign's id as `packageId`. */
  freeModelDownload: command<[campaign: FreeModelChoice], FreeModelDelivery>(
    'free-download',
    ({ campaignId, characterName }) => ({ campaign_id: campaignId, character: characterName }),
  ),
}
