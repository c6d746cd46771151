import { errorText } from '../../shared/results.ts'
import { log } from './shared.ts'

export { DEFAULT_VIRTUAL_DRIVE, normalizeVirtualDrive } from './shared.ts'

/** Registers the handlers of one family of requests. */
export interface ChannelModule {
  register(): void
}

export interface ChannelModuleEntry {
  readonly name: string
  readonly load: () => Promise<ChannelModule>
}

/** Registers the modules in order. A module that fails is logged, and the others are still registered. */
export async function registerIpcModules(modules: readonly ChannelModuleEntry[]): Promise<void> {
  const loaded = await Promise.allSettled(modules.map(entry => entry.load()))
  loaded.forEach((module, index) => {
    const name = modules[index]?.name.replace(/^\.\//, '')
    try {
      if (module.status === 'rejected') throw module.reason
      module.value.register()
    } catch (error) {
      log().error(`[IPC] 注册失败: ${name}`, errorText(error))
    }
  })
}
