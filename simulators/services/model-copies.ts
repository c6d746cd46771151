/*
 * Finds a product by its name and has `ModelFiles` offer its model file again.
 */
import type { ModelFiles } from './model-files.ts'
import { products } from './products.ts'
import type { Service } from './service.ts'

/** Service that replaces damaged model files of the shop. */
export class ModelCopies implements Service {
  readonly settings = ['QUOREL_MODEL_SERVICE']
  readonly #files: ModelFiles

  constructor(files: ModelFiles) {
    this.#files = files
  }

  readonly requests: Service['requests'] = {
    'model-replacement': async ({ content, origin }) => {
      const product = products.find(({ name }) => name === content.product_name)
      // No file is offered for an unknown name, a product on a cloud disk, which `provider`
      // reveals, or a request marked as free.
      if (!product || 'provider' in product.delivery || content.is_free === true) return { manual: true }
      return this.#files.offer({ ...product.delivery, productName: product.name, isFree: false }, origin)
    },
  }
}
