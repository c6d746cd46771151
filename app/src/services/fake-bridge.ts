/**
 * The main process as the page sees it, for tests. Load it with `vi.hoisted`, before the services look for it. Each
 * answer is a value, or a list of them for successive calls; the last one stays.
 */
export const bridge = {
  answers: {} as Record<string, unknown>,
  /** What was asked, with its arguments. */
  calls: [] as (readonly unknown[])[],
  /** What was asked and what the user was told, in one row. */
  journal: [] as string[],

  reset(answers: Record<string, unknown> = {}): void {
    bridge.answers = answers
    bridge.calls = []
    bridge.journal = []
    stored.clear()
  },
}

const stored = new Map<string, string>()
const quiet = ['validateAndFixVtsPath', 'flashWindow', 'changeSharedState']

function call(name: string, args: readonly unknown[]): unknown {
  const { answers, calls, journal } = bridge
  if (!quiet.includes(name)) {
    calls.push([name, ...args])
    journal.push(name === 'loadModelViaApi' ? `${name} ${args[0]}` : name)
  }
  if (name === 'changeSharedState') return { success: true }
  const answer = answers[name]
  if (!Array.isArray(answer)) return answer
  return answer.length > 1 ? answer.shift() : answer[0]
}

Object.assign(globalThis, {
  requestIdleCallback: (callback: () => void) => setTimeout(callback),
  launcher: new Proxy(
    {},
    {
      get(_target, name: string) {
        if (/^(on|off)[A-Z]/.test(name)) return () => () => {}
        if (/^(read|write).*Sync$/.test(name)) return () => (name.startsWith('write') ? { success: true } : null)
        return async (...args: unknown[]) => {
          const answer = call(name, args)
          if (answer instanceof Error) throw answer
          return answer
        }
      },
    },
  ),
})
Object.defineProperty(globalThis, 'localStorage', {
  configurable: true,
  value: {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  },
})
