/**
 * What the assistant runs inside the filing page. Each function goes there as text, so it may use nothing from outside
 * itself but its argument and types. It must not add a style sheet either: the page refuses it.
 */
export type PageScript<Found> = (tools: PageTools) => Found

export type PageTools = ReturnType<typeof pageTools>

/** What a script gives, or why it gives up. */
export type Outcome<Found> =
  { readonly ok: true; readonly url: string; readonly found: Found } | { readonly ok: false; readonly error: string }

/** A place to click on, in pixels of the page. */
export interface Point {
  readonly x: number
  readonly y: number
}

export type PageReading = ReturnType<typeof readPage>

export function sourceOf(script: PageScript<unknown>): string {
  return `(() => {
    try {
      return { ok: true, url: location.href, found: (${script})((${pageTools})()) }
    } catch (error) {
      return { ok: false, error: String(error?.message ?? error) }
    }
  })()`
}

export function readPage(tools: PageTools) {
  const { textOf, isVisible, firstOf, isTicked, isDisabled } = tools
  const text = textOf(document.body)
  const dialogs = [...document.querySelectorAll('.semi-modal, [role="dialog"]')]
  const labels = [...document.querySelectorAll('a, button, span, div')].filter(element => !element.firstElementChild)
  const cards = [...document.querySelectorAll('[class*="file_item_card"]')]
  const box = tools.commitmentBox()
  const button = tools.submitButton()
  return {
    url: location.href,
    title: document.title,
    isLoaded: document.readyState === 'complete' && /上传形象素材|开播报备/.test(text),
    loginModalVisible: dialogs.some(
      dialog => /扫码登录|手机号登录|抖音账号登录/.test(textOf(dialog)) && isVisible(dialog),
    ),
    headerLoginVisible: labels.some(label => textOf(label) === '登录' && isVisible(label)),
    fileInputCount: document.querySelectorAll('input[type="file"]').length,
    uploadedImages: cards.filter(card => card.getAttribute('style')?.includes('url(')).length,
    uploadErrorText: firstOf(
      ['上传失败', '重新上传', '图片过大', '格式不支持', '上传出错'],
      textOf(document.querySelector('.semi-upload')),
    ),
    commitmentChecked: box && isTicked(box),
    submitFound: button !== null,
    submitDisabled: button && isDisabled(button),
    submitSuccessText: firstOf(['提交成功', '报备成功', '已成功提交', '审核通过', '已通过审核', '审核中'], text),
    onListPage: location.pathname.includes('/copyright/list'),
  }
}

export function commitmentPoint({ commitmentBox, textOf, middleOf }: PageTools): Point {
  const box = commitmentBox()
  if (!box) throw new Error('页面上找不到承诺勾选框')
  if (!textOf(document.body).includes('承诺开播形象')) throw new Error('页面未见承诺条款，可能已改版')
  const middle = middleOf(box.closest('.semi-checkbox') ?? box)
  if (!middle) throw new Error('承诺勾选框不可见')
  return middle
}

export function submitPoint({ submitButton, isDisabled, middleOf }: PageTools): Point {
  const button = submitButton()
  if (!button) throw new Error('页面上找不到提交按钮')
  if (isDisabled(button)) throw new Error('提交按钮还是灰的，说明页面还有必填项没满足')
  const middle = middleOf(button)
  if (!middle) throw new Error('提交按钮当前不可见')
  return middle
}

/** Shows the user where to click, for two minutes. The outline stays. */
export function markSubmit({ submitButton, isDisabled }: PageTools): { readonly disabled: boolean } {
  const button = submitButton()
  if (!button) throw new Error('页面上找不到提交按钮，可能已改版')
  const page = globalThis as { __tvrDouyinHighlightTimer?: ReturnType<typeof setInterval> }
  const tipId = 'tvr-douyin-submit-tip'
  clearInterval(page.__tvrDouyinHighlightTimer)
  document.getElementById(tipId)?.remove()

  button.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  const glows = ['0 0 0 6px rgb(255 77 79 / 0.25)', '0 0 0 12px rgb(255 77 79 / 0.1)']
  const outline = { outline: '3px solid #ff4d4f', outlineOffset: '3px', borderRadius: '6px' }
  Object.assign(button.style, outline, { boxShadow: glows[0] })
  const { left, top } = button.getBoundingClientRect()
  const tip = document.createElement('div')
  tip.id = tipId
  tip.textContent = '请点击这里提交'
  const place = { position: 'fixed', left: `${Math.max(8, left)}px`, top: `${Math.max(8, top - 34)}px` }
  const look = { padding: '4px 10px', font: '700 13px/20px sans-serif', color: '#fff', background: '#ff4d4f' }
  Object.assign(tip.style, place, look, { borderRadius: '6px', zIndex: '2147483647', pointerEvents: 'none' })
  document.body.append(tip)

  const pulse = setInterval(() => {
    glows.reverse()
    button.style.boxShadow = glows[0] ?? ''
  }, 700)
  page.__tvrDouyinHighlightTimer = pulse
  setTimeout(() => {
    clearInterval(pulse)
    tip.remove()
  }, 120_000)
  return { disabled: isDisabled(button) }
}

/** What several scripts need. */
function pageTools() {
  const textOf = (element: Element | null): string => {
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden or spread over elements must read as the user sees it
    const rendered = element instanceof HTMLElement ? element.innerText : ''
    return (rendered.trim() || element?.textContent || '').replace(/\s+/g, ' ').trim()
  }
  return {
    textOf,
    isVisible: (element: Element) => element.getClientRects().length > 0,
    firstOf: (phrases: readonly string[], text: string) => phrases.find(phrase => text.includes(phrase)) ?? '',
    commitmentBox: () =>
      document.querySelector<HTMLInputElement>('.semi-checkbox-input') ??
      document.querySelector<HTMLInputElement>('input[type="checkbox"]'),
    isTicked: (box: HTMLInputElement) =>
      box.checked === true ||
      box.getAttribute('aria-checked') === 'true' ||
      box.closest('.semi-checkbox')?.className.includes('semi-checkbox-checked') === true,
    submitButton: () => [...document.querySelectorAll('button')].find(button => textOf(button) === '提交') ?? null,
    isDisabled: (button: HTMLButtonElement) => button.disabled || button.getAttribute('aria-disabled') === 'true',
    /** Null when something else would get the click. */
    middleOf(target: Element): Point | null {
      target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
      const { left, top, width, height } = target.getBoundingClientRect()
      const [x, y] = [left + width / 2, top + height / 2]
      const isOnTop = target.contains(document.elementFromPoint(x, y))
      return width >= 2 && height >= 2 && isOnTop ? { x, y } : null
    },
  }
}
