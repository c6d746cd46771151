/*
 * Lists free-model campaigns and hands out the model of one that still runs. Each campaign refers
 * to a product, whose name, picture and delivery it borrows through `productOf`. The list includes
 * ended campaigns; the download request refuses those.
 */
import type { ModelFiles } from './model-files.ts'
import { type CloudDisk, products } from './products.ts'
import { Refusal, type Service } from './service.ts'

interface Campaign {
  readonly id: number
  /**
   * Has to match the id of a product, or `productOf` throws and the whole list fails.
   */
  readonly productId: number
  /** Days until the campaign ends; the last day counts completely. */
  readonly daysLeft: number
  readonly price: number
  readonly isLocked: boolean
  readonly cloudDisk?: CloudDisk
}

/** Campaigns of the demo: a running one, one on a cloud disk, and one that has ended. */
const campaigns: readonly Campaign[] = [
  { id: 31, productId: 212, daysLeft: 4, price: 88, isLocked: true },
  {
    id: 32,
    productId: 207,
    daysLeft: 0,
    price: 78,
    isLocked: false,
    cloudDisk: {
      provider: '第三方网盘',
      download_url: 'https://disk.invalid/s/9fR2kLw0B',
      file_name: 'Morel_free.zip',
      extract_code: 'fr33',
    },
  },
  { id: 28, productId: 236, daysLeft: -13, price: 48, isLocked: false },
]

export class FreeModels implements Service {
  readonly settings = ['QUOREL_FREE_MODEL_SERVICE']
  readonly #files: ModelFiles

  constructor(files: ModelFiles) {
    this.#files = files
  }

  readonly requests: Service['requests'] = {
    campaigns: ({ origin }) => ({ campaigns: campaigns.map(campaign => listed(campaign, origin)) }),
    download: async ({ content, origin }) => {
      // Compares as text, so the id may arrive as a number or a string.
      const campaign = campaigns.find(({ id }) => String(id) === String(content.campaign_id))
      // Zero days left still passes, as the last day counts. Campaign 28 with -13 is refused.
      if (!campaign || campaign.daysLeft < 0) throw new Refusal('活动已结束，无法免费下载', 'CAMPAIGN_OVER')
      // The campaign's own disk takes precedence over the delivery of the product.
      if (campaign.cloudDisk) return { cloud_disk: campaign.cloudDisk }
      const { name, delivery } = productOf(campaign)
      if ('provider' in delivery) return { cloud_disk: delivery }
      // Turns `X.dat` into `X_free.dat`, which keeps the name apart from that of the product's own
      // file.
      const fileName = delivery.fileName.replace('.dat', '_free.dat')
      return { file: await this.#files.offer({ ...delivery, fileName, productName: name, isFree: true }, origin) }
    },
  }
}

function listed(campaign: Campaign, origin: string): object {
  const { id, name, art } = productOf(campaign)
  const end = new Date()
  // `setDate` carries over into other months: 4 days after 29 January is day 33, which becomes 2
  // February. Negative days go back likewise.
  end.setDate(end.getDate() + campaign.daysLeft)
  return {
    campaign_id: campaign.id,
    product_id: id,
    character_name: name,
    product_name: name,
    free_until: [end.getFullYear(), end.getMonth() + 1, end.getDate()]
      .map(part => String(part).padStart(2, '0'))
      .join('-'),
    cover_url: `${origin}/pictures/${art}`,
    file_size: 4_200_000,
    lock_expressions: campaign.isLocked,
    activation_price: campaign.price,
  }
}

function productOf({ productId }: Campaign) {
  const product = products.find(({ id }) => id === productId)
  if (!product) throw new Error(`No product ${productId}`)
  return product
}
