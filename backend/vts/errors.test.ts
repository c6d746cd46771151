import { expect, test } from 'vitest'
import { ConnectionLost, failureOf, texts, VtsRefusal } from './errors.ts'

const lostConnection = /websocket|connection|timeout|timed out/i
const noModel = /no model|当前没有加载模型/i

test('the words that callers compare stand only where they hold', () => {
  const errorOf = (errorID: number) => failureOf(new VtsRefusal(errorID, 'Connection timeout, no model'))?.error ?? ''
  const ids = Array.from({ length: 1300 }, (_, errorID) => errorID)
  expect(ids.filter(errorID => lostConnection.test(errorOf(errorID)))).toEqual([1])
  expect(ids.filter(errorID => noModel.test(errorOf(errorID)))).toEqual([201, 250, 300, 652, 700])

  const { connectionLost, noModel: withoutModel, ...others } = texts
  expect(failureOf(new ConnectionLost('x'))).toMatchObject({ error: expect.stringMatching(lostConnection) })
  for (const { zh, en } of Object.values(others)) expect(zh + en).not.toMatch(/websocket|connection|time|no model/i)
  expect(connectionLost.en).not.toMatch(noModel)
  expect(withoutModel.en).toMatch(noModel)
})
