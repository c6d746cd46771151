/*
 * Drives the launcher's window through real keys and clicks, and reads the outcome back with
 * scripts evaluated in its page. The tests inside the describe block share one window, one user
 * folder and one simulated service, so what one leaves behind (language, stored layout, open
 * toasts, focus) is what the next one finds, and several end by putting the language back to
 * English. Page state is polled through waitFor, while openDialog puts each dialog's outcome into
 * a page global named answer. The last test starts a window of its own for the other edition.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

describe('the global edition', () => {
  let userData: string
  let vts: SimulatedVts
  let launcher: Launcher
  let user: ReturnType<typeof userOf>

  beforeAll(async () => {
    userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-shell-'))
    vts = await startSimulatedVts()
    await start()
  })

  // Closes the launcher before its user folder is deleted, since a running program may still hold
  // files there. The optional calls let the cleanup run even if beforeAll failed halfway, and the
  // retries cover files that are released late.
  afterAll(async () => {
    await launcher?.close()
    await vts?.stop()
    await rm(userData, { recursive: true, force: true, maxRetries: 5 })
  })

  // Also serves as a restart: the first test closes the launcher and calls this again with the
  // same userData, so whatever was stored must come back. The user object is bound to one launcher
  // and has to be made anew with it.
  async function start() {
    launcher = await startLauncher({ edition: 'global', userData, vtsRoot: vts.folder })
    user = userOf(launcher)
    await waitFor(() => launcher.evaluate(`!document.documentElement.classList.contains('is-starting')`))
    // The replacement lives in the page and is lost with it, so each start has to apply it again.
    // It waits for the end of the start phase because it changes objects which the page's own
    // scripts create.
    await launcher.evaluate(withoutPresetWarning)
  }

  test('remembers theme and language, which the settings page and the sidebar change', async () => {
    expect(await shownPages(launcher)).toEqual(['Models', 'Live Presets', '|', 'Tutorial', '|', 'Shop', 'Settings'])
    await user.clickOn('[data-page=settings]')
    await user.clickOn('[data-theme-choice=dark]')
    // Setting a select's value from a script fires no event, so the change event has to be
    // dispatched by hand for the page to notice the choice.
    await launcher.evaluate(`(select => {
      select.value = 'ja-JP'
      select.dispatchEvent(new Event('change'))
    })(document.querySelector('.sidebar select'))`)
    // Reads everything that depends on theme and language in one go. The slice keeps the last two
    // characters of the entry's text, so '設定' is compared without anything that stands before it.
    const look = `[document.documentElement.dataset.theme, document.title, document.querySelector('#settings-language').value,
      document.querySelector('[data-page=settings]').textContent.trim().slice(-2)]`
    await waitFor(async () => (await launcher.evaluate('i18n.getLanguage()')) === 'ja-JP')
    expect(await launcher.evaluate(look)).toEqual(['dark', 'Quorel Launcher', 'ja-JP', '設定'])

    // The same four values are expected from a new window. They can only come from what was
    // stored, because nothing is chosen again after the restart.
    await launcher.close()
    await start()
    expect(await launcher.evaluate(look)).toEqual(['dark', 'Quorel Launcher', 'ja-JP', '設定'])
    await launcher.evaluate(`i18n.setLanguage('en-US')`)
  })

  test('Ctrl and A select what stands in a field, and never the window', async () => {
    await user.clickOn('[data-page=models]')
    await user.press('Control+a')
    expect(await launcher.evaluate('getSelection().toString()')).toBe('')
    // An element's id is also a global name in the page, which is why the script can call
    // note.focus() without looking the field up.
    await launcher.evaluate(
      `document.body.insertAdjacentHTML('beforeend', '<input id="note" value="hello">'), note.focus()`,
    )
    await user.press('Control+a')
    expect(await launcher.evaluate('getSelection().toString()')).toBe('hello')
    await launcher.evaluate('note.remove()')
  })

  test('folding away the group of the current page shows the page above it, and going back unfolds it', async () => {
    await user.clickOn('[data-page=tutorial]')
    // The separator above Tutorial is its group's switch. Folding hides the current page's entry,
    // so the window has to move to Live Presets, the nearest page above, and the divider is then
    // read as '+'.
    await user.clickOn('[data-separator-id=primary-separator]')
    expect(await shownPages(launcher)).toEqual(['Models', 'Live Presets', '+', '|', 'Shop', 'Settings'])
    expect(await currentPage(launcher)).toBe('page-live-presets')
    await launcher.evaluate(`app.switchPage('tutorial')`)
    expect(await shownPages(launcher)).toContain('Tutorial')
    expect(await currentPage(launcher)).toBe('page-tutorial')
  })

  test('draws a whole sidebar from a damaged layout, and nothing of it becomes markup', async () => {
    // Three layouts are tried in turn: JSON that breaks off, JSON that is valid but no list, and a
    // list with markup in an id, a page named twice and a page that does not exist. Entries
    // without a data-page are reported by their tag name, so a divider reads as DIV.
    const drawn = await launcher.evaluate(`[
      '{"type":',
      '{"models": true}',
      JSON.stringify([{ type: 'separator', id: '"><img src=x>' }, 'tutorial', 'tutorial', { type: 'page', id: 'gone' }]),
    ].map(text => {
      localStorage.setItem('vessarine_nav_layout_v1', text)
      app.renderLauncherNav()
      return [...document.querySelectorAll('.nav-list > *')].map(entry => entry.dataset.page ?? entry.tagName).join(' ')
    })`)
    const standard = 'models live-presets DIV tutorial DIV global-shop settings'
    // The first two layouts fall back to the standard one as a whole. The third is repaired
    // instead: its divider and one tutorial stay in front, 'gone' is dropped, and the four pages
    // it lacks follow in their standard order.
    expect(drawn).toEqual([standard, standard, 'DIV tutorial models live-presets global-shop settings'])
  })

  test('dragging changes the order of the entries and the width of the sidebar, which both are kept', async () => {
    // Starts by removing the stored layout, because the test before leaves its damaged one behind.
    // The drop lands 5 pixels below the middle of Models, in its lower half, so Settings goes
    // after it and not before.
    const result = await launcher.evaluate(`(() => {
      localStorage.removeItem('vessarine_nav_layout_v1')
      app.renderLauncherNav()
      const [settings, models] = ['settings', 'models'].map(id => document.querySelector('[data-page=' + id + ']'))
      const drag = (target, type, clientY = 0) =>
        target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, clientY, dataTransfer: new DataTransfer() }))
      const middle = models.getBoundingClientRect().top + models.offsetHeight / 2
      drag(settings, 'dragstart')
      drag(models, 'dragover', middle + 5)
      drag(models, 'drop', middle + 5)

      const [handle, sidebar] = [document.querySelector('.resize-handle'), document.querySelector('.sidebar')]
      // The browser rejects the pointer id of a simulated event
      handle.setPointerCapture = () => {}
      const point = (type, clientX) => handle.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX }))
      const widths = [['pointerdown', 220], ['pointermove', 300], ['pointermove', 9000], ['pointerup', 9000]].map(([type, x]) => {
        point(type, x)
        return sidebar.offsetWidth
      })
      handle.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft' }))
      return {
        entries: app._getNavLayout().slice(0, 3).map(entry => entry.id),
        widths: [...widths, sidebar.offsetWidth, Number(localStorage.getItem('vessarine_sidebar_width_v1'))],
      }
    })()`)
    // The width follows the pointer from 220 to 300, stops at 420 although the pointer goes on to
    // 9000, and keeps that on release. One press of the left arrow then takes off 12, and the
    // resulting 408 is also what is stored.
    expect(result).toEqual({ entries: ['models', 'settings', 'live-presets'], widths: [220, 300, 420, 420, 408, 408] })
    await launcher.evaluate(`document.querySelector('.resize-handle').dispatchEvent(new MouseEvent('dblclick'))`)
  })

  test('slow mode is switched by keys, and speaks the language of its user', async () => {
    await launcher.evaluate(`i18n.setLanguage('ja-JP')`)
    // These are pieces of page script, not values. They are inserted into later evaluations, so
    // each use reads the toasts and the stored flag afresh.
    const toasts = `[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`
    const slowMode = `localStorage.getItem('slow_mode_enabled')`
    // The keys work once the first page is ready
    await waitFor(async () => {
      // Repeating this key is harmless while slow mode is off: it stores nothing and only reports
      // that there is nothing to cancel. The loop ends with exactly one toast, which the list
      // below counts as its first entry.
      await user.press('Control+Shift+Alt+C')
      return launcher.evaluate(`${toasts}.length === 1`)
    })
    await user.press('Control+Shift+Alt+S')
    await waitFor(() => launcher.evaluate(`${slowMode} === 'true'`))
    await user.press('Control+Shift+Alt+C')
    // Cancelling removes the stored flag instead of writing 'false', so the expected value is
    // null.
    expect(await launcher.evaluate(slowMode)).toBeNull()
    expect(await launcher.evaluate(toasts)).toEqual([
      '低速モードは有効になっていません',
      expect.stringMatching(/^低速モードを有効にしました/),
      '低速モードを取り消しました。次回の起動から通常モードに戻ります',
    ])

    // If models run in slow mode, the user is asked first
    await launcher.evaluate(`void (localStorage.setItem('slow_mode_enabled', 'true'),
      app.checkSlowModeStatus = async () => ({ enabled: true, active_models: ['Yuzu', 'Inky'] }))`)
    const box = `document.querySelector('dialog.active')`
    // The order of the cases matters. Cancelling leaves the flag at 'true', which the second round
    // needs in order to be asked again, and confirming then removes it.
    for (const [button, left] of [
      ['cancel', 'true'],
      ['confirm', null],
    ] as const) {
      // The second press comes while the question may already be open or on its way. It must not
      // add another box, since after one answer no active dialog may be left.
      for (const _ of [1, 2]) await user.press('Control+Shift+Alt+S')
      await waitFor(() => launcher.evaluate(`${box}?.textContent.includes('使用中のモデル: 2') ?? false`))
      // Finds the button by its translated text, so the lookup follows whatever language is set at
      // the moment.
      await launcher.evaluate(`[...${box}.querySelectorAll('button')].find(({ textContent }) =>
        textContent === i18n.t('dialog.${button}')).click()`)
      await waitFor(() => launcher.evaluate(`${box} === null`))
      expect(await launcher.evaluate(slowMode)).toBe(left)
    }
    // Clears the toasts because later tests read the first one they find. The wait allows for
    // toasts that take a moment to leave after the click.
    await launcher.evaluate(`document.querySelectorAll('.toast').forEach(toast => toast.click())`)
    await waitFor(() => launcher.evaluate(`!document.querySelector('.toast')`))
    await launcher.evaluate(`i18n.setLanguage('en-US')`)
  })

  test('a dialog holds the keyboard until it is answered', async () => {
    // Collects keys that bubble up to the document. The list must stay empty, which shows that an
    // open dialog keeps its keys from shortcuts listening there.
    await launcher.evaluate(
      `(globalThis.heard = [], document.addEventListener('keydown', ({ key }) => heard.push(key)))`,
    )
    // Gives the focus a known place before the dialog opens, so that its return there can be
    // checked afterwards.
    await launcher.evaluate(`document.querySelector('[data-page=models]').focus()`)
    await openDialog(
      `{ fields: [{ name: 'name', label: 'Name', required: true }, { name: 'agreed', label: 'Agreed', type: 'checkbox' }] }`,
    )
    // The required name is still empty, so this Enter must not close the dialog, and the typing
    // that follows must still reach the name field.
    await user.press('Enter')
    await user.type(' Nagi ')
    // Tab moves to the checkbox and the space ticks it. Two more Tabs reach the button on which
    // Enter submits. The answer holds 'Nagi' without the typed spaces around it.
    for (const key of ['Tab', ' ', 'Tab', 'Tab', 'Enter']) await user.press(key)
    expect(await launcher.evaluate('answer')).toEqual({ name: 'Nagi', agreed: true })
    expect(await launcher.evaluate('[heard, document.activeElement.dataset.page]')).toEqual([[], 'models'])

    await openDialog(`{ message: 'Sure?' }`)
    // A request made while a dialog is open resolves to null at once. The open one stays, and the
    // following Escape still answers it.
    expect(await launcher.evaluate('dialogManager.show({})')).toBeNull()
    await user.press('Escape')
    expect(await launcher.evaluate('answer')).toBeNull()
  })

  test('a dialog that could not be built or was taken away does not block the next one', async () => {
    // A select without options makes show reject while the dialog is being built. The manager must
    // not count that dialog as open, or the next openDialog would not get the focus it waits for.
    const broken = `dialogManager.show({ fields: [{ name: 'a', label: 'A', type: 'select' }] })`
    expect(await launcher.evaluate(`${broken}.catch(error => error.message)`)).toMatch(/no options/)
    await openDialog('{}')
    // Takes the element away without answering it, as foreign code might. The manager has to
    // notice this when the next dialog is requested.
    await launcher.evaluate('dialogManager.activeDialog.remove()')
    await openDialog('{}')
    await user.press('Escape')
    expect(await launcher.evaluate('[answer, dialogManager.isShowing]')).toEqual([null, false])
  })

  test('a toast lies above dialogs and the loading overlay, and a click closes only the toast', async () => {
    await openDialog(`{ message: 'Sure?' }`)
    // The second showLoading replaces the text of the first, and the calls are not counted: a
    // single hideLoading further down ends both. The tags in the texts must appear as plain
    // characters.
    await launcher.evaluate(`showLoading('A'); showLoading('<b>B</b>'); showError('<i>Gone</i>')`)
    expect(await launcher.evaluate(`document.querySelector('.loading-overlay > span[role=status]').textContent`)).toBe(
      '<b>B</b>',
    )
    expect(await launcher.evaluate(`document.querySelector('.toast').textContent`)).toBe('<i>Gone</i>')
    await user.clickOn('.toast')
    await waitFor(() => launcher.evaluate(`!document.querySelector('.toast')`))
    // While the overlay is up, Escape must not reach the dialog beneath it, so the answer is still
    // 'open'. The same key works after hideLoading.
    await user.press('Escape')
    expect(await launcher.evaluate('answer')).toBe('open')
    await launcher.evaluate('hideLoading()')
    await user.press('Escape')
    expect(await launcher.evaluate('answer')).toBeNull()
  })

  test('one press of Escape closes one dialog, and the focus goes back to the one below', async () => {
    await openDialog(`{ fields: [{ name: 'name', label: 'Name' }] }`)
    // The void drops the promise, which may not settle before the question is answered, so the
    // evaluation can return while the second dialog is still open.
    await launcher.evaluate(`void modelsActions.modelsRestorePrevious(modelsPage)`)
    await waitFor(() =>
      launcher.evaluate(
        `document.activeElement.textContent.includes(i18n.t('models.reset.askRestore').split('\\n')[0])`,
      ),
    )
    await user.press('Escape')
    // The first Escape closes just the upper question. The lower dialog is unanswered and has the
    // focus back in its field, ready for the next key.
    expect(await launcher.evaluate(`[answer, document.activeElement.id]`)).toEqual(['open', 'dialog-field-name'])
    await user.press('Escape')
    expect(await launcher.evaluate('answer')).toBeNull()
  })

  test('a double click that closes a dialog does not press what lies below, and turns a switch once', async () => {
    // A click on the label's text reaches the box as a second event
    await launcher.evaluate(`void (globalThis.heard = [], document.body.addEventListener('click', ({ target, detail }) =>
      target.matches('input, button') && heard.push(target.id || target.className, detail)))`)
    await openDialog(`{ fields: [{ name: 'sure', label: 'Sure?', type: 'checkbox' }] }`)
    // If both clicks counted, the box would be ticked and unticked again. The log shows one click
    // with detail 1, the browser's click count, and no second one with detail 2.
    await user.clickOn('#dialog-field-sure', 2)
    expect(await launcher.evaluate(`document.querySelector('#dialog-field-sure').checked`)).toBe(true)
    await user.clickOn('.dialog-overlay.active .btn-ghost', 2)
    expect(await launcher.evaluate('[heard, answer]')).toEqual([['dialog-field-sure', 1, 'btn btn-ghost', 1], null])
  })

  test('a button stays under the pointer while the illustration above it loads', async () => {
    // The query gives the picture an address of its own, so a copy loaded earlier under the plain
    // address is not reused. The first measurement is taken before decode() has waited for it, and
    // both are relative to the section, so scrolling does not matter.
    const [before, after] = (await launcher.evaluate(`(async () => {
      document.body.insertAdjacentHTML('beforeend',
        '<section id="note"><img src="assets/spot-link.svg?new" alt="" width="96"><br><button></button></section>')
      const top = () => note.querySelector('button').getBoundingClientRect().top - note.getBoundingClientRect().top
      const before = top()
      await note.querySelector('img').decode()
      const after = top()
      note.remove()
      return [before, after]
    })()`)) as number[]
    // The positions agree only if the picture's height is reserved before it has loaded, as the
    // markup gives nothing but a width.
    expect(after).toBe(before)
  })

  test('each of several quick presses counts on a button that goes one step further', async () => {
    await launcher.evaluate(`void (globalThis.steps = 0,
      document.querySelector('.sidebar-brand').insertAdjacentHTML('afterend', '<button id="further" data-each-click>+</button>'),
      further.addEventListener('click', () => (steps += 1)))`)
    // The attribute data-each-click exempts a button from the rule that drops quick repeated
    // clicks, so three clicks make three steps.
    await user.clickOn('#further', 3)
    expect(await launcher.evaluate(`(further.remove(), steps)`)).toBe(3)
  })

  test('a second press counts once its user can have seen what the first has done', async () => {
    // Sends a click with detail 1 and, after the pause, one with detail 2, as in a double click.
    // After 10 ms the second is dropped, and after 350 ms it counts, so the limit must lie between
    // the two.
    const presses = (pause: number) =>
      launcher.evaluate(`(async () => {
        let presses = 0
        const button = document.querySelector('.sidebar-brand').appendChild(document.createElement('button'))
        button.addEventListener('click', () => (presses += 1))
        const click = detail => button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }))
        click(1)
        await new Promise(resolve => setTimeout(resolve, ${pause}))
        click(2)
        button.remove()
        return presses
      })()`)
    // Two clicks at the very same time would count as one click on a label and its field
    expect([await presses(10), await presses(350)]).toEqual([1, 2])
  })

  test('a dialog that opens during a long operation waits below until that has ended', async () => {
    await launcher.evaluate(`showLoading('Working')`)
    // Does not use openDialog, which waits until the focus is inside an active dialog. That cannot
    // happen while the overlay holds this one back.
    await launcher.evaluate(
      `void (globalThis.answer = 'open', dialogManager.show({}).then(values => { answer = values }))`,
    )
    // Gives the dialog time to come forward by mistake. Without the pause, the checks could pass
    // merely because nothing had happened yet.
    await new Promise(resolve => setTimeout(resolve, 100))
    await user.press('Escape')
    expect(await launcher.evaluate(`[answer, document.elementFromPoint(300, 300).className]`)).toEqual([
      'open',
      'loading-overlay',
    ])
    await launcher.evaluate('hideLoading()')
    expect(await launcher.evaluate(`document.activeElement.className`)).toBe('dialog')
    await user.press('Escape')
    expect(await launcher.evaluate('answer')).toBeNull()
  })

  test('an open box and a message speak the new language at once', async () => {
    const read = () =>
      launcher.evaluate(`[
        document.querySelector('#modal-progress .dialog-title').textContent,
        modelsPage.elements.progressText.textContent,
        document.querySelector('.toast').textContent
      ]`)
    // Messages are passed in as Chinese source text and translated for display. The page must
    // remember that source, or it could not translate what is already on screen when the language
    // changes.
    await launcher.evaluate(`modelsPage.showProgress('启动完成！', 100)`)
    await launcher.evaluate(`showSuccess('未找到结果')`)
    const english = await read()
    await launcher.evaluate(`i18n.setLanguage('ja-JP')`)
    const japanese = await read()
    await launcher.evaluate(`(document.querySelector('.toast').click(), modelsPage.hideProgress())`)
    await launcher.evaluate(`i18n.setLanguage('en-US')`)
    expect([english, japanese]).toEqual([
      ['Launching Model', 'Launch complete!', "The launcher's background program gave no answer. Please try again"],
      [
        'モデルを起動中',
        '起動が完了しました！',
        'ランチャーのバックグラウンドプログラムから応答がありませんでした。もう一度お試しください',
      ],
    ])
  })

  // Takes the options as source text, since they are inserted into a script. The global answer
  // stays 'open' until the dialog settles, then holds its values, or null if it was dismissed.
  // Waiting for the focus makes sure that the next key reaches the dialog.
  async function openDialog(options: string) {
    await launcher.evaluate(
      `void (globalThis.answer = 'open', dialogManager.show(${options}).then(values => { answer = values }))`,
    )
    await waitFor(() => launcher.evaluate(`document.activeElement.closest('.dialog-overlay.active') !== null`))
  }
})

test('the Chinese edition starts in Chinese, with its own pages', async () => {
  const launcher = await startLauncher({ edition: 'cn' })
  try {
    await waitFor(() => launcher.evaluate(`!document.documentElement.classList.contains('is-starting')`))
    expect(await launcher.evaluate('document.title')).toBe('Tavrin启动器')
    expect(await shownPages(launcher)).toEqual([
      '模型管理',
      '直播预设',
      '模型商城',
      '|',
      '周边插图',
      '使用教程',
      '申请授权书',
      '免费活动',
      '|',
      '设置',
    ])
    // This launcher has no addresses of the web services
    await launcher.evaluate(`app.switchPage('free-models')`)
    // Without an address for the list, the page has to say that it is not set up instead of
    // staying empty.
    await waitFor(async () =>
      String(await launcher.evaluate(`document.querySelector('#free-model-list').textContent`)).includes('未设置'),
    )
  } finally {
    await launcher.close()
  }
})

/** Turns off the warning of the live-presets page, which would disturb tests that count messages. */
const withoutPresetWarning = `void (livePresetsPage.sync.showEmptyCatalogSyncWarning = () => {},
  document.querySelectorAll('.toast').forEach(toast => toast.remove()))`

/** Names in the sidebar. A bar stands for a divider, and a plus for a collapsed one. */
function shownPages(launcher: Launcher): Promise<unknown> {
  // An entry with a label gives its text. One without is a divider, and its class tells whether
  // its group is folded.
  return launcher.evaluate(`[...document.querySelectorAll('.nav-list > *')].map(entry =>
    entry.querySelector('.nav-label')?.textContent ?? (entry.matches('.is-collapsed') ? '+' : '|'))`)
}

function currentPage(launcher: Launcher): Promise<unknown> {
  return launcher.evaluate(`document.querySelector('.page.active').id`)
}

/**
 * Accepts nothing but true itself, so conditions must return a boolean, not just something truthy.
 * A condition that throws counts as not yet met and is tried again every 20 ms, for up to a
 * minute.
 */
async function waitFor(condition: () => Promise<unknown>): Promise<void> {
  await vi.waitFor(async () => expect(await condition()).toBe(true), { timeout: 60_000, interval: 20 })
}
