/**
 * Stands in for the main process in tests. Load it with `vi.hoisted`, before the services look for `launcher`. Each
 * answer is a value, or a list of values for successive calls, the last of which is repeated. Requests without an answer
 * succeed.
 */
export const bridge = {
  answers: {} as Record<string, unknown>,
  /** Requests that the page has sent, with their arguments. */
  calls: [] as (readonly unknown[])[],
  /** Requests of the page and messages to the user, in order. */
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
  const answer = answers[name] ?? { success: true }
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
