/*
 * Checks that settings are read, completed, changed and stored correctly, using a fake settings
 * file and fake local storage. `useFakeStorage` has to come before `new ConfigService()`, because
 * the constructor reads the stored settings at once. A second `ConfigService` over the same
 * storage plays the part of a restarted launcher. The tests make their own services, since the
 * exported `configService` is already built during the import.
 */
import { describe, expect, test, vi } from 'vitest'
import { features } from '../config/features.ts'
import { ConfigService } from './config-service.ts'
import { useFakeStorage } from './fake-storage.ts'

/**
 * Both stores use this key: the file holds the record itself, local storage holds it as JSON text.
 * It must equal `settingsKey`, or the service would not find the prepared settings.
 */
const KEY = 'vessarine_config'
/**
 * `fromLater` is a member that this version doesn't know and must keep. `closeVtsOnExit` and
 * `virtualDrive` are left out, so that tests can see them being filled in.
 */
const saved = { vtsPath: 'D:\\VTube Studio', stopModelOnLauncherExit: true, fromLater: 7 }

describe('loading the settings', () => {
  test('uses the defaults at the first start, and writes nothing', () => {
    const storage = useFakeStorage()
    expect(new ConfigService().config).toMatchObject({ vtsPath: null, virtualDrive: 'O', modelLoadRetryInterval: 6 })
    expect(storage).toMatchObject({ file: {}, local: {} })
  })

  test('prefers the file to local storage, and keeps unknown members', () => {
    // The two paths differ to show which store was read.
    useFakeStorage({ file: { [KEY]: saved }, local: { [KEY]: '{"vtsPath":"C:\\\\old"}' } })
    const service = new ConfigService()
    // `closeVtsOnExit` is copied from `stopModelOnLauncherExit`, while `plainTextureFiles` comes
    // from the defaults.
    expect(service.config).toMatchObject({ ...saved, closeVtsOnExit: true, plainTextureFiles: true })
  })

  test('takes over the drive letter of the main process only if none is stored', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved }, drive: 'X' })
    // Any setter would do: it saves the whole record, and with it the letter X that was taken over
    // while loading.
    new ConfigService().setLanguage('ja-JP')
    expect(storage.file[KEY]).toMatchObject({ virtualDrive: 'X' })
    // The main process now names another drive, but the stored X is found first and `driveInUse`
    // is not asked.
    storage.drive = 'P'
    expect(new ConfigService().getVirtualDrive()).toBe('X')
  })

  test('makes a missing copy in local storage, and leaves the file as it is', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    new ConfigService()
    // The copy holds the completed settings, including the drive, whereas the file still has just
    // its three original members.
    expect(JSON.parse(storage.local[KEY] ?? '')).toMatchObject({ ...saved, virtualDrive: 'O' })
    expect(storage.file).toEqual({ [KEY]: saved })
  })

  test('brings members of earlier versions up to date in the file and in local storage', () => {
    // Local storage already has a record here, and the updated settings reach the file without a
    // setter being called. `stopModelOnLauncherExit` is missing, so it becomes false, and
    // `closeVtsOnExit` follows it although true was stored.
    const storage = useFakeStorage({
      file: { [KEY]: { vtsPath: 'D:\\VTS', closeVtsOnExit: true, keepVtsModelLoadedOnExit: true } },
      local: { [KEY]: '{}' },
    })
    new ConfigService()
    // Nothing is awaited after the constructor, so both writes must be done by the time it
    // returns.
    for (const record of [storage.file[KEY], JSON.parse(storage.local[KEY] ?? '')]) {
      expect(record).toMatchObject({ vtsPath: 'D:\\VTS', stopModelOnLauncherExit: false, closeVtsOnExit: false })
      expect(record).not.toHaveProperty('keepVtsModelLoadedOnExit')
    }
  })
})

describe('settings survive', () => {
  test('a damaged file: the local copy takes its place', () => {
    // The file has no entry for the key, as if its content could not be used. The copy is written
    // back to it while loading.
    const storage = useFakeStorage({ local: { [KEY]: JSON.stringify(saved) } })
    expect(new ConfigService().getVtsPath()).toBe(saved.vtsPath)
    expect(storage.file[KEY]).toMatchObject(saved)
  })

  test('a full local storage', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved }, local: { [KEY]: JSON.stringify(saved) }, localFull: true })
    // One save covers both stores, so trouble with local storage must not keep the new path from
    // the file.
    new ConfigService().setVtsPath('E:\\VTS')
    expect(storage.file[KEY]).toMatchObject({ ...saved, vtsPath: 'E:\\VTS' })
  })
})

describe('the settings', () => {
  test('are all still there after a restart', () => {
    useFakeStorage()
    // The values set below differ from the defaults, so a setting that gets lost can't go
    // unnoticed.
    const service = new ConfigService()
    service.setVtsPath('E:\\VTS')
    service.setLanguage('ja-JP')
    service.setVirtualDrive('x')
    service.setHideTutorial(true)
    service.setHideGlobalShop(true)
    service.setStopModelOnLauncherExit(true)
    service.setPlainTextureFiles(false)
    service.setAutoEnterControlPanelAfterLaunch(false)
    service.setUseSteamLaunch(true)
    service.setRuntimeAutostartEnabled(true)
    service.setRuntimeAutostartReminderDismissed(true)
    service.setExpressionGuideDismissed('akari', true)
    service.setVtsLoadWaitTime(12)
    // Out of range on purpose: 99 is limited to 10, and the 0 on the next line is raised to 1. A
    // stored 0 would be read as 3, since the getter takes it for missing.
    service.setModelLoadRetries(99)
    service.setModelLoadRetryInterval(0)
    service.setUserInfo({ streamer_name: 'Aki' })
    service.addCharacter('Akari', { order: 1 })
    // Reads everything back from storage without waiting for a save, as each setter promises to
    // have sent its change when it returns.
    const later = new ConfigService()
    expect({
      places: [later.getVtsPath(), later.getLanguage(), later.getVirtualDrive()],
      hidden: [later.shouldHideTutorial(), later.shouldHideGlobalShop()],
      launch: [later.getUseSteamLaunch(), later.shouldUsePlainTextureFiles()],
      afterwards: [later.shouldAutoEnterControlPanelAfterLaunch(), later.shouldStopModelOnLauncherExit()],
      startup: [later.isRuntimeAutostartEnabled(), later.isRuntimeAutostartReminderDismissed()],
      guide: [later.isExpressionGuideDismissed('akari'), later.isExpressionGuideDismissed('yuzu')],
      times: [later.getVtsLoadWaitTime(), later.getModelLoadRetries(), later.getModelLoadRetryInterval()],
      letters: [later.getUserInfo(), later.getCharacter('Akari')],
    }).toEqual({
      places: ['E:\\VTS', 'ja-JP', 'X'],
      hidden: [true, true],
      launch: [true, false],
      afterwards: [false, true],
      startup: [true, true],
      guide: [true, false],
      times: [12, 10, 1],
      letters: [{ streamer_name: 'Aki' }, { order: 1 }],
    })
  })

  // Only the first text names a drive; it loses its colon and becomes a capital. The others are
  // not repaired, not even " D" by trimming, and the drive in use takes their place.
  test.each([
    ['x:', 'X'],
    ['', 'O'],
    ['OO', 'O'],
    ['1', 'O'],
    [' D', 'O'],
  ])('read the stored drive "%s" as %s', (stored, drive) => {
    useFakeStorage({ file: { [KEY]: { virtualDrive: stored } } })
    expect(new ConfigService().getVirtualDrive()).toBe(drive)
  })

  test('read switches and numbers also when they were stored as text', () => {
    // Left as text, "false" would count as on. "12" becomes the number 12, and the empty text
    // gives no number, so the default of 3 applies.
    const stored = {
      hideTutorial: 'false',
      stopModelOnLauncherExit: 'true',
      vtsLoadWaitTime: '12',
      modelLoadRetries: '',
    }
    useFakeStorage({ file: { [KEY]: stored } })
    const read = { hideTutorial: false, stopModelOnLauncherExit: true, vtsLoadWaitTime: 12, modelLoadRetries: 3 }
    expect(new ConfigService().config).toMatchObject(read)
  })

  test('store no other text as a drive letter', () => {
    useFakeStorage()
    const service = new ConfigService()
    expect(service.setVirtualDrive('d:')).toBe(true)
    // Each refused text leaves the earlier D in place, as the last check shows.
    for (const wrong of ['', 'DD', ' e']) expect(service.setVirtualDrive(wrong)).toBe(false)
    expect(service.getVirtualDrive()).toBe('D')
  })

  test('start VTube Studio through Steam as the edition does until the user chooses', () => {
    useFakeStorage()
    const edition = vi.spyOn(features, 'getConfig').mockReturnValue(true)
    const service = new ConfigService()
    expect(service.getUseSteamLaunch()).toBe(true)
    // The edition's value changes after the service was built, yet the getter follows it: while
    // the user hasn't chosen, it is looked up at each call and not stored.
    edition.mockReturnValue(false)
    expect(service.getUseSteamLaunch()).toBe(false)
    service.setUseSteamLaunch(true)
    expect(service.getUseSteamLaunch()).toBe(true)
  })

  test('remember the five models that were launched last, each once', () => {
    useFakeStorage()
    const service = new ConfigService()
    // After "e" the list is e, d, c, b, a. The second "b" moves to the front instead of appearing
    // twice, and "f" then pushes out "a", the oldest.
    for (const name of ['a', 'b', 'c', 'd', 'e', 'b', 'f']) service.addRecentModel(name)
    expect(service.getRecentModels()).toEqual(['f', 'b', 'e', 'd', 'c'])
  })

  test('find a purchase by its id as a number and as text', () => {
    useFakeStorage()
    const service = new ConfigService()
    // Ids are turned into text before use as keys, so 42 and "42" mean the same purchase when
    // saving, finding and removing.
    service.savePurchasedProduct(42, { order_id: 'A1' })
    expect(service.getPurchasedProduct('42')).toMatchObject({ order_id: 'A1', purchasedAt: expect.any(String) })
    service.removePurchasedProduct('42')
    expect(service.isProductPurchased(42)).toBe(false)
  })

  test('forget edition and address of the start with Windows when it is turned off', () => {
    useFakeStorage()
    const service = new ConfigService()
    service.setRuntimeAutostartEnabled(true, { edition: 'cn', updateApiUrl: 'https://a.example' })
    // Turning it on again without options keeps the stored address but not the edition: "cn" gives
    // way to the launcher's own, "global".
    service.setRuntimeAutostartEnabled(true)
    expect(service.config).toMatchObject({
      runtimeAutostartEdition: 'global',
      runtimeAutostartUpdateApiUrl: 'https://a.example',
    })
    service.setRuntimeAutostartEnabled(false)
    expect(service.config).toMatchObject({ runtimeAutostartEdition: null, runtimeAutostartUpdateApiUrl: '' })
  })
})
