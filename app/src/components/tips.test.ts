import { afterEach, expect, test, vi } from 'vitest'
import { showTooltips } from './tips.ts'

afterEach(() => void vi.unstubAllGlobals())

test('a tip stays while the pointer moves from the edge of a button to the icon inside', () => {
  let tip = ''
  const listeners: Record<string, (event: object) => void> = {}
  const addEventListener = (type: string, listener: (event: object) => void) => {
    listeners[type] = listener
  }
  const box = () => ({ left: 0, top: 0, bottom: 0, width: 0, height: 0 })
  const popover = {
    style: {},
    textContent: '',
    getBoundingClientRect: box,
    showPopover() {
      // Copies the text when the popover opens, so `tip` shows whether it was filled before that.
      tip = this.textContent
    },
    hidePopover() {
      tip = ''
    },
  }
  vi.stubGlobal('document', {
    addEventListener,
    documentElement: { addEventListener },
    createElement: () => popover,
    body: { append() {} },
  })
  vi.stubGlobal('getComputedStyle', () => ({ fontSize: '14px' }))
  vi.stubGlobal('innerWidth', 800)
  showTooltips()

  const button = {
    title: 'Delete',
    textContent: '',
    matches: () => true,
    // No icons and an empty `textContent` mean no visible text, so the button counts as an icon.
    querySelectorAll: () => [],
    getBoundingClientRect: box,
  }
  const shownOver = (titled: object | null) => {
    listeners.pointerover?.({ target: { closest: () => titled } })
    return [tip, button.title]
  }
  // Both parts lead to the same titled element, which must not restart the tip. The title stays
  // empty meanwhile and returns once the pointer leaves.
  const [edge, icon] = [button, button]
  expect([edge, icon, null].map(shownOver)).toEqual([
    ['Delete', ''],
    ['Delete', ''],
    ['', 'Delete'],
  ])
})
