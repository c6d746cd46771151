/** Objects of the shell and of other pages, looked up at the moment of use. */
interface Neighbours {
  readonly app: { switchPage(pageId: 'models' | 'store'): Promise<void> }
  readonly modelsPage: { refreshModels(): Promise<unknown> }
  readonly shopPage: {
    findProductById(id: string | number): object | undefined
    showProductDetail(productId: string | number): Promise<void>
  }
}

export const neighbours = globalThis as unknown as Partial<Neighbours>
