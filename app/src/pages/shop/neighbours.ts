/** Objects of the shell and of other pages, looked up at the moment of use. */
interface Neighbours {
  readonly app: { switchPage(pageId: 'models' | 'douyin'): Promise<void> }
  readonly modelsPage: { refreshModels(): Promise<unknown> }
}

export const neighbours = globalThis as unknown as Partial<Neighbours>
