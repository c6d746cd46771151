/**
 * Builds the shop's HTML from a fixed list of items. The front page links each item to its own
 * page, and an item's id serves both as the last part of that link and as the name of its picture,
 * so the two must agree. Every page goes through one shared frame with the styles and header.
 * Prices are ready-made texts, shown as they stand.
 */
interface Item {
  readonly id: string
  readonly name: string
  readonly price: string
}

const items: readonly Item[] = [
  { id: 'kohaku', name: 'Kohaku Summer Festival', price: '12,800' },
  { id: 'lumen', name: '星見ルーメン（冬の夜空ライブ衣装）', price: '16,800' },
  { id: 'velvet', name: 'Velvet Noctis', price: '19,800' },
  { id: 'yuzu', name: 'Yuzu the Gardener', price: '6,800' },
  { id: 'nimbus', name: 'Nimbus', price: '8,800' },
  { id: 'bitto', name: 'Bitto 2.0', price: '9,800' },
  { id: 'ember', name: 'Ember', price: '7,800' },
  { id: 'morel', name: 'Morel', price: '7,800' },
  { id: 'inky', name: 'Inky', price: '5,800' },
  { id: 'mochi', name: 'Mochi', price: '3,900' },
]

/**
 * `links` is declared further down, which works because this runs only when a page is requested,
 * after the module has loaded.
 */
export function frontPage(): string {
  const itemList = items.map(
    ({ id, name, price }) =>
      `<a href="/items/${id}"><img src="/pictures/${id}.svg" alt=""><b>${name}</b><span>¥ ${price}</span></a>`,
  )
  return page('Quorel Atelier', `<nav>${links}</nav><div class="shelf">${itemList.join('')}</div>`)
}

/** Links and buttons that open new windows in different ways. */
const links = `
  <a id="new-window" href="/items/nimbus" target="_blank">New in July</a>
  <button id="by-script" onclick="window.open('/items/yuzu', 'offer', 'width=400')">Offer of the week</button>
  <button id="empty-first" onclick="const shop = window.open(''); shop.location = '/items/ember'">Surprise</button>`

export function itemPage(id: string): string {
  const item = items.find(item => item.id === id)
  // Past this check the id is one from the list, so the picture's address is built from a known
  // name.
  if (!item) return page('Not found', '<h1>Not found</h1>')
  const image = `<img src="/pictures/${id}.svg" alt="">`
  return page(item.name, `<article>${image}<div><h1>${item.name}</h1><p>¥ ${item.price}</p></div></article>`)
}

/**
 * Title and content are inserted as they are, so callers must pass finished HTML. The script
 * empties the page when it finds itself inside a frame, in addition to the headers the server
 * sends.
 */
export function page(title: string, content: string): string {
  return `<!doctype html><html lang="ja"><meta charset="utf-8"><title>${title}</title><style>${styles}</style>
    <script>if (top !== self) document.documentElement.remove()</script>
    <header><a href="/">Quorel Atelier</a></header>${content}`
}

const styles = `
  body { margin: 0; padding: 0 28px 28px; font: 13px/20px "Open Sans", "Noto Sans CJK JP", sans-serif; color: #26302c }
  a { color: inherit; text-decoration: none }
  header { padding: 18px 0; font-size: 17px; font-weight: 600 }
  nav { display: flex; gap: 24px; margin-bottom: 20px; color: #6d766f }
  button { padding: 0; font: inherit; color: inherit; background: none; border: 0; cursor: pointer }
  .shelf { display: grid; grid-template-columns: repeat(auto-fill, minmax(200px, 1fr)); gap: 20px }
  .shelf a { display: grid; align-content: start; gap: 2px }
  .shelf img { width: 100%; margin-bottom: 6px; border-radius: 4px }
  .shelf span, p { color: #c2452d }
  article { display: flex; gap: 32px }
  article img { width: min(50%, 480px); border-radius: 4px }`
