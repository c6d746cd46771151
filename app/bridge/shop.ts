import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { positional } from './request.ts'

type Answer = Result & UnknownRecord

export const shopRequests = {
  shopGetProducts: positional<[], Answer>(),
  shopGetProductDetail: positional<[productId: string], Answer>(),
  shopGetPurchases: positional<[], Answer>(),
  shopInitPayment: positional<[payment?: UnknownRecord], Answer>(),
  shopCheckPayment: positional<[sessionToken: string], Answer>(),
  shopDownloadModel: positional<[purchase?: UnknownRecord], Answer>(),
  shopSendEmailCode: positional<[userEmail: string, locale: string], Answer>(),
  shopVerifyEmailCode: positional<[captchaId: string, code: string], Answer>(),
}

export const freeModelRequests = {
  freeModelList: positional<[], Answer>(),
  freeModelDownload: positional<[campaign?: { campaignId: string; characterName: string }], Answer>(),
}
