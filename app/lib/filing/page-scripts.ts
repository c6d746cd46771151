/**
 * Scripts that the assistant runs inside the filing page. Each function is sent there as text, so it can use only its
 * argument and types. It can't add style sheets either, which the page blocks.
 */
export type PageScript<Found> = (tools: PageTools) => Found | Promise<Found>

export type PageTools = ReturnType<typeof pageTools>

/** Result of a script, or why it has failed. */
export type Outcome<Found> =
  { readonly ok: true; readonly url: string; readonly found: Found } | { readonly ok: false; readonly error: string }

/** Point to click on, in pixels of the page. */
export interface Point {
  readonly x: number
  readonly y: number
}

export type PageReading = ReturnType<typeof readPage>

export function sourceOf(script: PageScript<unknown>): string {
  return `(async () => {
    try {
      return { ok: true, url: location.href, found: await (${script})((${pageTools})()) }
    } catch (error) {
      return { ok: false, error: String(error?.message ?? error) }
    }
  })()`
}

export function readPage(tools: PageTools) {
  const { textOf, isVisible, firstOf, isTicked, isDisabled } = tools
  const text = textOf(document.body)
  const onListPage = location.pathname.includes('/copyright/list')
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  const dialogs = [...document.querySelectorAll('.semi-modal, [role="dialog"]')]
  const labels = [...document.querySelectorAll('a, button, span, div')].filter(element => !element.firstElementChild)
  const cards = [...document.querySelectorAll('[class*="file_item_card"]')]
  const box = tools.commitmentBox()
  const button = tools.submitButton()
  return {
    url: location.href,
    title: document.title,
    /** Time at which the page was loaded. Distinguishes two loads of the same address. */
    loadedAt: performance.timeOrigin,
    isLoaded: document.readyState === 'complete' && !onListPage && /上传形象素材|开播报备/.test(text),
    /** True two seconds after loading. The page would have asked the user to sign in by then. */
    isSettled: document.readyState === 'complete' && performance.now() - (navigation?.loadEventEnd ?? 0) > 2000,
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
    isSubmitPressed: '__tvrDouyinSubmitPressed' in globalThis,
    results: tools
      .linesOf(document)
      .filter(line => /提交成功|报备成功|已成功提交|审核通过|已通过审核|审核中/.test(line)),
    onListPage,
    filings: onListPage ? tools.filingsIn(document) : null,
  }
}

/** Reads the site's list of filings in a hidden frame, and keeps the form open. Null when it isn't shown there. */
export async function readFilings({ filingsIn }: PageTools): Promise<readonly string[] | null> {
  const frame = document.createElement('iframe')
  // The frame must not navigate the page with the form
  frame.sandbox.add('allow-scripts', 'allow-same-origin')
  frame.src = '/v/copyright/list'
  frame.inert = true
  const position = { position: 'fixed', inset: '0', width: '1280px', height: '900px' }
  Object.assign(frame.style, position, { opacity: '0', zIndex: '-1', pointerEvents: 'none' })
  document.body.append(frame)
  try {
    let [before, unchanged] = ['', 0]
    for (const end = performance.now() + 8000; performance.now() < end; ) {
      await new Promise(resolve => setTimeout(resolve, 600))
      const page = frame.contentDocument
      if (!page) return null
      const filings = page.body && filingsIn(page)
      const look = JSON.stringify(filings)
      unchanged = look === before ? unchanged + 1 : 0
      before = look
      // The entries of an empty list may still be loading
      if (filings && unchanged >= (filings.length > 0 ? 1 : 3)) return filings
    }
    return null
  } finally {
    frame.remove()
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

/** Highlights the submit button, and records when the user clicks it. The hint disappears after two minutes. */
export function markSubmit({ submitButton, isDisabled }: PageTools): { readonly disabled: boolean } {
  const button = submitButton()
  if (!button) throw new Error('页面上找不到提交按钮，可能已改版')
  const page = globalThis as { __tvrDouyinHighlightTimer?: ReturnType<typeof setInterval> }
  const tipId = 'tvr-douyin-submit-tip'
  const notePress = ({ target }: Event) => {
    if (submitButton()?.contains(target as Node)) Object.assign(page, { __tvrDouyinSubmitPressed: true })
  }
  document.addEventListener('click', notePress, true)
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
  const position = { position: 'fixed', left: `${Math.max(8, left)}px`, top: `${Math.max(8, top - 34)}px` }
  const look = { padding: '4px 10px', font: '700 13px/20px sans-serif', color: '#fff', background: '#ff4d4f' }
  Object.assign(tip.style, position, look, { borderRadius: '6px', zIndex: '2147483647', pointerEvents: 'none' })
  document.body.append(tip)

  const glowTimer = setInterval(() => {
    glows.reverse()
    button.style.boxShadow = glows[0] ?? ''
  }, 700)
  page.__tvrDouyinHighlightTimer = glowTimer
  setTimeout(() => {
    clearInterval(glowTimer)
    tip.remove()
  }, 120_000)
  return { disabled: isDisabled(button) }
}

/** Makes the functions that all scripts share. */
function pageTools() {
  const textOf = (element: Element | null): string => {
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden or spread over elements must read as the user sees it
    const rendered = element instanceof HTMLElement ? element.innerText : ''
    return (rendered.trim() || element?.textContent || '').replace(/\s+/g, ' ').trim()
  }
  // biome-ignore lint/performance/useDomNodeTextContent: the user's lines, not those of the source
  const linesOf = (page: Document) => page.body.innerText.split(/\s*\n\s*/)
  return {
    textOf,
    linesOf,
    isVisible: (element: Element) => element.getClientRects().length > 0,
    firstOf: (phrases: readonly string[], text: string) => phrases.find(phrase => text.includes(phrase)) ?? '',
    /** Returns the checkbox beside the promise. If the page has only one checkbox, the text may be elsewhere. */
    commitmentBox(): HTMLInputElement | null {
      const boxes = [...document.querySelectorAll<HTMLInputElement>('.semi-checkbox-input, input[type="checkbox"]')]
      const wordsBeside = (element: Element): string =>
        textOf(element) || (element.parentElement ? wordsBeside(element.parentElement) : '')
      const beside = boxes.find(box => wordsBeside(box).includes('承诺'))
      return beside ?? (boxes.length === 1 ? (boxes[0] ?? null) : null)
    },
    isTicked: (box: HTMLInputElement) =>
      box.checked === true ||
      box.getAttribute('aria-checked') === 'true' ||
      box.closest('.semi-checkbox')?.className.includes('semi-checkbox-checked') === true,
    submitButton: () => [...document.querySelectorAll('button')].find(button => textOf(button) === '提交') ?? null,
    isDisabled: (button: HTMLButtonElement) => button.disabled || button.getAttribute('aria-disabled') === 'true',
    /** Returns the entries in the site's list of filings. Null when the page doesn't show the list, or not yet. */
    filingsIn(page: Document): readonly string[] | null {
      const state = /审核中|待审核|审核通过|已通过审核|已通过|审核未通过|审核不通过|未通过|已驳回|已拒绝/
      const isState = (text: string) => text !== '' && text.replace(state, '') === ''
      // `innerText` is unreliable in a hidden frame
      const wordsOf = (element: Element) => (element.textContent ?? '').replace(/\s+/g, ' ').trim()
      const texts = page.createTreeWalker(page.body, NodeFilter.SHOW_TEXT)
      const filings: string[] = []
      while (texts.nextNode()) {
        let row = texts.currentNode.parentElement
        if (!row || !isState(texts.currentNode.textContent?.trim() ?? '')) continue
        while (row.parentElement && isState(wordsOf(row))) row = row.parentElement
        const words = wordsOf(row)
        // Several states in one element are the list's filter
        if (!state.test(words.replace(state, ''))) filings.push(words)
      }
      return filings.length > 0 || linesOf(page).some(line => line.startsWith('暂无')) ? filings : null
    },
    /** Scrolls to an element and returns its centre. Null when another element covers it. */
    middleOf(target: Element): Point | null {
      target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
      const { left, top, width, height } = target.getBoundingClientRect()
      const [x, y] = [left + width / 2, top + height / 2]
      const isOnTop = target.contains(document.elementFromPoint(x, y))
      return width >= 2 && height >= 2 && isOnTop ? { x, y } : null
    },
  }
}
