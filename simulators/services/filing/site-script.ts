/** Faults of the site, which last until the page is loaded again without them. */
export type FilingFault =
  /** The content never loads, as behind a firewall. */
  | 'no content'
  | 'no upload'
  | 'upload refused'
  | 'upload lost'
  /** The check box ignores clicks. */
  | 'stuck box'
  | 'no button'
  /** The form requires more, so the button stays disabled. */
  | 'grey button'
  /** The letter is filed, but the page doesn't confirm it. */
  | 'no receipt'
  /** The site refuses the letter. */
  | 'refusal'
  /** The site refuses the letter because an earlier one is under review, and shows that instead of the form. */
  | 'one at a time'
  /** The list can't be shown in a frame. */
  | 'no frames'
  /** The site doesn't accept this browser for signing in. */
  | 'no sign-in'
  /** The page leaves for another site when the check box is ticked. */
  | 'leaves'
  | 'hangs'

/** Script of the filing page. It is inserted as text, so it may use nothing from this file but types. */
export function runSite(faults: readonly FilingFault[]): void {
  const find = (selector: string) => document.querySelector<HTMLElement>(selector) as HTMLElement
  const has = (fault: FilingFault) => faults.includes(fault)
  const pictures: string[] = []
  if (has('hangs')) for (;;);

  setInterval(() => {
    find('iframe').setAttribute('src', 'bytedance://dispatch_message/')
  }, 3000)
  void showSignIn()
  if (!has('no content')) find('main').hidden = false
  if (document.querySelector('form')) prepareForm()

  /** Shows the sign-in dialog until the code was scanned. A click on the code counts as a scan. */
  async function showSignIn(): Promise<void> {
    const { isSignedIn, wanted } = await (await fetch('/account')).json()
    for (const element of document.querySelectorAll<HTMLElement>('a, button')) {
      if (element.textContent === wanted) element.click()
    }
    find('.semi-modal').hidden = isSignedIn
    find('.sign-in').hidden = isSignedIn
    if (has('no sign-in')) find('.semi-modal p').textContent = '当前浏览器不支持登录，请更换浏览器'
    setTimeout(showSignIn, 500)
  }

  function prepareForm(): void {
    find('.file_item_card__sample').style.backgroundImage = 'url(/pictures/sample.png)'
    find('.semi-modal img').addEventListener('click', () => fetch('/scan', { method: 'POST' }))
    const input = find('input[type="file"]') as HTMLInputElement
    input.addEventListener('change', () => [...(input.files ?? [])].forEach(upload))
    const box = find('#promise input') as HTMLInputElement
    box.addEventListener('click', event => has('stuck box') && event.preventDefault())
    box.addEventListener('change', () => {
      if (has('leaves')) location.assign(`https://localhost:${location.port}/elsewhere`)
      drawButton()
    })
    find('form').addEventListener('submit', event => {
      event.preventDefault()
      if (find('button').ariaDisabled !== 'true') void file()
    })
    if (has('no upload')) input.remove()
    if (has('no button')) find('button').remove()
  }

  async function upload(picture: File): Promise<void> {
    if (has('upload lost')) return
    const card = document.createElement('span')
    card.className = 'file_item_card__k3f9'
    card.style.backgroundImage = `url(${URL.createObjectURL(picture)})`
    find('.semi-upload').before(card)
    const headers = { 'X-Name': encodeURIComponent(picture.name) }
    const { ok } = await fetch('/pictures', { method: 'POST', headers, body: has('upload refused') ? '' : picture })
    if (ok) pictures.push(picture.name)
    else find('.upload-error').textContent = '上传失败'
    drawButton()
  }

  function drawButton(): void {
    const isComplete = pictures.length > 0 && (find('#promise input') as HTMLInputElement).checked
    const button = document.querySelector('button')
    if (button) button.ariaDisabled = String(!isComplete || has('grey button'))
  }

  async function file(): Promise<void> {
    if (has('refusal')) {
      find('.upload-error').textContent = '提交失败，请稍后再试'
      return
    }
    if (has('one at a time')) {
      find('form').textContent = '您已成功提交过报备，正在审核中，请等待审核结果'
      return
    }
    await fetch('/filings', { method: 'POST', body: JSON.stringify(pictures) })
    if (has('no receipt')) return
    find('form').textContent = '提交成功'
    setTimeout(() => location.assign('/v/copyright/list'), 600)
  }
}
