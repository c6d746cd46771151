/*
 * Lists what the simulated shop sells. A product is delivered either as a model file, described
 * here and built by `ModelFiles`, or as a link to a cloud disk. The helper `model` supplies the
 * image and the delivery of the first kind.
 */
import type { ProductPrices } from '../../shared/shop.ts'
import type { SoldModel } from './model-files.ts'

/** A product of the simulated shop. */
export interface Product {
  readonly id: number
  /**
   * `ModelCopies` searches by this name and takes the first match, so names must differ.
   */
  readonly name: string
  readonly description: string
  /**
   * The price may be a number or a text such as `128.00`, and the price mode may be absent.
   */
  readonly prices: ProductPrices
  readonly priceText?: string
  /** True for a model that is sold only once. */
  readonly isUnique?: true
  readonly isCustom?: true
  /** Name of a sample PNG; absent for a product without an image. */
  readonly art?: string
  /**
   * The product name and `isFree` are left out because they are added when the file is offered.
   * `ModelCopies` tells the two kinds apart by the member `provider`, so a model must not have
   * one.
   */
  readonly delivery: Omit<SoldModel, 'productName' | 'isFree'> | CloudDisk
}

export interface CloudDisk {
  readonly provider: string
  readonly download_url: string
  readonly file_name: string
  readonly extract_code: string
}

/**
 * Products of the demo. They cover every price mode, a model for one buyer, one made to order, one without an image,
 * and one on a cloud disk.
 */
export const products: readonly Product[] = [
  {
    id: 218,
    name: '薇尔薇特 · 月下舞会',
    description: '各平台同价，双授权已包含。',
    prices: { product_price: 198, authorization_price_mode: 'unified' },
    isUnique: true,
    ...model('Velvet_Moonlit_Ball', 'Velvet Moonlit Ball', '夜航船', 'velvet.png'),
  },
  {
    id: 231,
    name: '琥珀狐 · 夏日祭典',
    description: '夏日祭典限定造型。\n含 18 个表情、12 个动作，附赠祭典夜景背景。',
    prices: { product_price: '128.00' },
    ...model('Kohaku_Summer', 'Kohaku Summer Nights', 'Nagi Atelier', 'kohaku.png'),
  },
  {
    id: 240,
    name: '星见流明 · 冬夜星空演唱会限定服装',
    description: '演唱会限定服装，裙摆星光可随麦克风音量闪烁。',
    prices: { product_price: 168, authorization_price_mode: 'custom', authorization_platform_price: 218 },
    ...model('Lumen_Concert', 'Lumen Winter Concert', 'Nagi Atelier', 'lumen.png'),
  },
  {
    id: 212,
    name: '云朵绵羊',
    description: '会下雨的小绵羊。含 10 个表情、6 个动作。',
    prices: { product_price: 88 },
    ...model('Nimbus_Cloud', 'Nimbus the Cloud', 'Aya Kumo', 'nimbus.png'),
  },
  {
    id: 207,
    name: '蘑菇精灵',
    description: '森林里的小精灵，模型包在网盘中。',
    prices: { product_price: 78 },
    art: 'morel.png',
    delivery: {
      provider: 'baidu_pan',
      download_url: 'https://disk.invalid/s/1mQ8vTz3K',
      file_name: 'Morel_forest.zip',
      extract_code: 'm0re',
    },
  },
  {
    id: 190,
    name: '糯米兔 · 元宵灯会',
    description: '提灯、汤圆和兔耳都可以单独开关。',
    prices: { product_price: 39.9 },
    priceText: '会员价 ¥39.90',
    ...model('Mochi_Lantern', 'Mochi Lantern Festival', 'Aya Kumo', 'mochi.png'),
  },
  {
    id: 244,
    name: '小火龙炭炭',
    description: '按您的设定定制，仅此一份。\n工期约 40 天，含 3 次修改。',
    prices: { product_price: 1280 },
    isUnique: true,
    isCustom: true,
    ...model('Ember_Custom', 'Ember', 'Hearthside', 'ember.png'),
  },
  {
    id: 236,
    name: '墨墨',
    description: '爱画画的小章鱼。含 8 个表情、6 个动作，画笔与贝雷帽可单独开关。',
    prices: { product_price: 48 },
    ...model('Inky_Painter', 'Inky the Painter', 'Tide Pool Studio', 'inky.png'),
  },
  {
    id: 251,
    name: '深海电台 · 试听版',
    description: '先试听，再决定。',
    prices: { product_price: 0 },
    delivery: model('Deep_Sea_Radio', 'Deep Sea Radio', 'Tide Pool Studio', 'inky.png').delivery,
  },
]

/**
 * Returns members to spread into a product; `art` serves both as its image and as the picture in
 * the model. `Nimbus_Cloud` gives the file `Nimbus_Cloud.dat`. Each product needs its own folder
 * name, since `ModelFiles` keeps files by name. The radio takes only `delivery`, and so has a
 * model but no image. This must stay a function declaration: the list above calls it while the
 * module loads.
 */
function model(folder: string, modelName: string, author: string, art: string) {
  return { art, delivery: { fileName: `${folder}.dat`, modelName, author, art } }
}
