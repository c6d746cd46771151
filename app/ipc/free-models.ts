import { freeModelRequests } from '../bridge/free-models.ts'
import { registerHandlers } from '../bridge/host.ts'
import { askBackend, orRefusal } from '../lib/service-answer.ts'
import { state } from '../lib/shared.ts'

export function register(): void {
  registerHandlers(freeModelRequests, {
    freeModelList: () => orRefusal('free-list', () => askBackend('free-list', {}), { campaigns: [] }),
    freeModelDownload: campaign =>
      orRefusal(
        'free-download',
        () => {
          const vts = state.currentVtsRoot || null
          const args = { vts, campaign_id: campaign?.campaignId, character: campaign?.characterName }
          return askBackend('free-download', args)
        },
        {},
      ),
  })
}
