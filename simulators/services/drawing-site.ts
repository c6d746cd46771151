/** Returns a page of the drawing site for the signed-in visitor; an empty name for a guest. */
export function drawingSite(visitor: string): string {
  // The first picture appears twice: large in the middle and again in the row of all four.
  const pictures = ['kohaku', 'velvet', 'lumen', 'yuzu'].map(name => `<img src="/pictures/${name}.png" alt="">`)
  // The script removes the whole document when the page is inside a frame, so it can be seen only
  // as a top-level page. The form is just for show, since `return false` keeps the button from
  // sending it.
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${visitor || '画室'}</title><style>${styles}</style>
    <script>if (top !== self) document.documentElement.remove()</script>
    <header><b>画室</b><span>创作</span><span>作品</span><a href="/help" target="_blank">帮助</a><span class="user">${visitor || '未登录'}</span></header>
    <form onsubmit="return false">
      <b>描述画面</b><textarea>夏日祭典的夜晚，狐耳少女穿着浴衣，提着灯笼，身后是烟花</textarea>
      <b>画风</b><div><i class="chosen">插画</i><i>水彩</i><i>厚涂</i><i>像素</i></div>
      <button>生成图像</button>
    </form>
    <div class="picture">${pictures[0]}</div><div class="more">${pictures.join('')}</div>`
}

/**
 * The grid has three rows and two columns. The form takes rows 2 and 3 of the left column, so the
 * large picture and the small ones fall into the right column without positions of their own.
 * `minmax(0, 1fr)` and `min-height: 0` let the large picture shrink to the window instead of
 * stretching its row.
 */
const styles = `
  * { box-sizing: border-box }
  body { display: grid; grid-template: 52px minmax(0, 1fr) 84px / 280px minmax(0, 1fr); gap: 0 20px; height: 100vh; margin: 0; padding: 0 20px 20px; font: 13px/20px "Open Sans", "Noto Sans CJK SC", sans-serif; color: #26302c; background: #fbf9f4 }
  header { display: flex; grid-column: 1 / -1; align-items: center; gap: 24px; color: #6d766f }
  header b { font-size: 17px; color: #23513f }
  a { color: inherit; text-decoration: none }
  .user { margin-left: auto; font-weight: 600; color: #26302c }
  form { display: grid; grid-row: 2 / 4; align-content: start; gap: 10px; padding: 16px; background: #fff; border-radius: 10px }
  textarea { height: 84px; padding: 10px; font: inherit; color: inherit; background: #f4f1e9; border: 0; border-radius: 8px; resize: none }
  form div { display: flex; gap: 6px; margin-bottom: 8px }
  i { padding: 2px 10px; font-style: normal; background: #f4f1e9; border-radius: 6px }
  .chosen, button { color: #fff; background: #2f7a5d }
  button { height: 36px; font: inherit; font-weight: 600; border: 0; border-radius: 8px }
  .picture { min-height: 0; background: #3a604f; border-radius: 10px }
  .picture img { width: 100%; height: 100%; object-fit: contain }
  .more { display: flex; gap: 10px; padding-top: 12px }
  .more img { height: 72px; border-radius: 8px }`
