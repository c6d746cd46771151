/**
 * Provides the HTML and styles of a simulated site on which a streamer files letters: a form for
 * uploading pictures and a list of filings. Both pages pass their content through `page`, which
 * adds the header, a sign-in dialog and a frame. A filing's `time` must be an ISO text, since the
 * list shows its first ten characters as the date.
 */
export interface Filing {
  readonly pictures: readonly string[]
  readonly time: string
  readonly state: '审核中' | '审核通过'
}

/** Letters that the streamer has filed earlier. */
export const earlierFilings: readonly Filing[] = [
  { pictures: ['授权书_春樱.png'], time: '2026-11-08T12:00:00.000Z', state: '审核中' },
  { pictures: ['授权书_夏柠.png'], time: '2026-06-21T12:00:00.000Z', state: '审核通过' },
]

/**
 * The button is only marked by `aria-disabled`, so it still receives clicks, unlike one with
 * `disabled`. Both checkboxes share their classes, and only the id `promise` tells the second one
 * apart. The file input is hidden, but a click on its label opens it.
 */
export function formPage(): string {
  return page(`
    <form>
      <h1>开播报备</h1>
      <h2>上传形象素材</h2>
      <div class="pictures">
        <span class="file_item_card__sample" title="示例"></span>
        <div class="semi-upload">
          <label>＋<input type="file" class="semi-upload-hidden-input" accept=".png,.jpg,.jpeg" multiple hidden></label>
          <span class="upload-error"></span>
        </div>
      </div>
      <label class="semi-checkbox"><input type="checkbox" class="semi-checkbox-input">开播前提醒我</label>
      <label class="semi-checkbox" id="promise">
        <input type="checkbox" class="semi-checkbox-input">本人承诺开播形象与上传素材一致，并已取得使用授权
      </label>
      <button aria-disabled="true">提交</button>
      <a href="/v/copyright/list">查看历史报备记录</a>
      <p>审核通过后即可开播</p>
    </form>`)
}

export function listPage(filings: readonly Filing[]): string {
  // Only the first picture stands for a filing. One without pictures gets an empty name.
  const rows = filings.map(({ pictures: [first = ''], time, state }) => {
    // Removes everything up to the first underscore, and the extension: `授权书_春樱.png` becomes `春樱`,
    // and `a_b_c.png` becomes `b_c`.
    const name = first.replace(/^.*?_|\.\w+$/g, '')
    return `
      <div class="row">
        <img src="/pictures/${encodeURIComponent(first)}" alt=""><b>${escaped(name)}</b>
        <span>${time.slice(0, 10)}</span><i>${state}</i>
      </div>`
  })
  // An empty list of rows joins to an empty text, which selects the note instead. The choice of
  // states is plain text, so all filings are shown in the given order.
  return page(`<section><h1>报备记录</h1>
    <p class="choice"><b>全部</b><span>审核中</span><span>审核通过</span></p>${rows.join('') || '<p>暂无记录</p>'}</section>`)
}

/**
 * The content, the sign-in link, the dialog and the frame all start hidden, so only the rest of
 * the header shows until a script removes their `hidden` attributes.
 */
function page(content: string): string {
  return `<!doctype html>
    <html lang="zh-CN">
    <meta charset="utf-8">
    <title>创作者服务</title>
    <link rel="stylesheet" href="/site.css">
    <script src="/site.js" defer></script>
    <header>
      <b>创作者服务</b><span>首页</span><span>内容管理</span><span>直播</span><b>版权与报备</b>
      <a class="sign-in" hidden>登录</a>
    </header>
    <main hidden>${content}</main>
    <div class="semi-modal" hidden>
      <div><b>扫码登录</b><span>手机号登录</span></div>
      <img src="/code.svg" alt="">
      <p>打开抖音 APP，扫一扫登录</p>
    </div>
    <iframe hidden></iframe>`
}

/**
 * `[hidden]` needs `!important`, because rules such as `display: grid` for the dialog would
 * otherwise show hidden elements. The dialog's white card is its `::before`, which spans all three
 * grid rows and reaches beyond them by negative margins. As the first child, it lies behind the
 * text and the code.
 */
export const styles = `
  body { margin: 0; font: 13px/20px "Open Sans", "Noto Sans CJK SC", sans-serif; color: #1f2430; background: #f3f4f6 }
  [hidden] { display: none !important }
  header { display: flex; align-items: center; gap: 28px; height: 52px; padding: 0 24px; color: #6b7280; background: #fff }
  header b { color: #1f2430 }
  header > :first-child { font-size: 16px }
  .sign-in { margin-left: auto }
  main > * { box-sizing: border-box; width: min(760px, 90%); min-height: 90vh; margin: 20px auto 0; padding: 24px 32px; background: #fff; border-radius: 8px }
  h1 { margin: 0 0 16px; font-size: 18px; font-weight: 600 }
  h2 { margin: 0 0 10px; font-size: 13px; font-weight: 600 }
  .pictures { display: flex; gap: 12px; margin-bottom: 20px }
  .pictures > span, .semi-upload > label { display: grid; place-items: center; box-sizing: border-box; width: 104px; height: 104px; font-size: 24px; color: #8b93a3; background: #f3f4f6 center / cover; border-radius: 6px }
  .semi-upload > label { border: 1px dashed #b6bcc8 }
  .upload-error { color: #d92d20 }
  .semi-checkbox { display: flex; align-items: center; gap: 8px; margin-bottom: 20px }
  .choice { display: flex; gap: 20px; margin: 0 0 12px }
  button { margin-right: 20px; padding: 8px 32px; font: inherit; font-weight: 600; color: #fff; background: #3a6df0; border: 0; border-radius: 6px }
  button[aria-disabled="true"] { opacity: 0.4 }
  a { color: #3a6df0; text-decoration: none }
  .row { display: grid; grid-template-columns: 48px 240px 160px 1fr; align-items: center; padding: 12px 0; color: #6b7280; border-top: 1px solid #e5e7eb }
  .row img { width: 36px; height: 36px; object-fit: cover; border-radius: 6px }
  .row :is(b, i) { font-style: normal; color: #1f2430 }
  .semi-modal { position: fixed; inset: 0; display: grid; place-content: center; justify-items: center; gap: 12px; background: rgb(17 24 39 / 0.5) }
  .semi-modal::before { grid-area: 1 / 1 / 4 / 2; place-self: stretch; margin: -24px -48px; background: #fff; border-radius: 12px; content: "" }
  .semi-modal > div { display: flex; grid-area: 1 / 1; gap: 24px; color: #8b93a3 }
  .semi-modal b { color: #1f2430 }
  .semi-modal img { grid-area: 2 / 1; width: 208px; cursor: pointer }
  .semi-modal p { grid-area: 3 / 1; margin: 0; color: #4b5563 }`

function escaped(text: string): string {
  // The ampersand has to come first, or the one in a new `&lt;` would be escaped again. Quotes
  // stay as they are, so the result fits between tags, not inside an attribute.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
