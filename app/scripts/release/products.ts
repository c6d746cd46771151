import { productNames } from '../../../shared/product-names.ts'
import type { Edition } from '../build-page.ts'

export interface Product {
  readonly edition: Edition
  /** Name of the program, its file, folder, shortcuts and installer. */
  readonly productName: string
  readonly appId: string
  /** Registry key of the current user in which the installer stores its data. */
  readonly launcherKey: string
}

export const products: Readonly<Record<Edition, Product>> = {
  cn: {
    edition: 'cn',
    productName: productNames.cn,
    appId: 'app.tavrin.launcher',
    launcherKey: String.raw`SOFTWARE\Tavrin\Vessarine`,
  },
  global: {
    edition: 'global',
    productName: productNames.global,
    appId: 'app.quorel.launcher',
    launcherKey: String.raw`SOFTWARE\Tavrin\QuorelLauncher`,
  },
}

export function isEdition(text: string | undefined): text is Edition {
  return text === 'cn' || text === 'global'
}
