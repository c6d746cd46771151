/*
 * Runs the letter commands against simulated services and checks both their answers and the user
 * info file they leave behind. The tests share one `place`, so state carries over from one to the
 * next: the second test moves the letter that the first one applied for and had approved, and
 * fails when run alone. `run` adds the simulated VTube Studio folder to the arguments, and
 * `records` reads back what the letter service holds.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { withServices } from '../../simulators/services/with-services.ts'
import type { CommandName } from './index.ts'

const place = withServices()
const letter = { order_id: '4021883622', character: '琥珀狐' }
const streamer = { streamer_name: '星野小满', streamer_id: '88421706', party_name: '', mail: 'a@stream.example' }
const application = { ...letter, platform: '抖音', wherebuy: '淘宝', ...streamer }

test('a letter is applied for, refused, mended, approved and downloaded', async () => {
  expect(await run('check-auth-status', letter)).toMatchObject({ success: false, code: 'NOT_FOUND' })
  expect(await run('apply-douyin-auth', application)).toMatchObject({ success: true })
  expect(await run('check-auth-status', letter)).toMatchObject({ success: true, can_download: false, is_auth: 0 })
  expect(await run('download-auth-images', letter)).toMatchObject({ success: false, code: 'PENDING_REVIEW' })

  place.services.letters.refuse(letter.order_id)
  expect(await run('download-auth-images', letter)).toMatchObject({ success: false, code: 'REJECTED' })
  expect(await run('apply-douyin-auth', { ...application, streamer_name: '小满' })).toMatchObject({ success: true })
  // Applying again after a refusal replaces the entry instead of adding one: there is still a
  // single record, with the new name and `is_auth` back at 0.
  expect(await records()).toMatchObject([{ is_auth: 0, streamer_name: '小满', characterenum: '琥珀狐' }])

  place.services.letters.approve(letter.order_id)
  expect(await run('check-auth-status', letter)).toMatchObject({ can_download: true, is_auth: 1, is_allowed: 1 })
  const { images } = await run('download-auth-images', letter)
  expect(images).toHaveLength(2)
  // `toContainEqual` leaves open which of the two images comes first.
  expect(images).toContainEqual({
    filename: '授权书_琥珀狐.png',
    data: expect.stringMatching(/^data:image\/png;base64,iVBOR/),
  })
  expect(await records()).toMatchObject([{ live_companion_state: 'authorized' }])
})

test('only the buyer can move an approved letter to another streamer', async () => {
  const moved = { ...application, streamer_id: '555555' }
  // Only the mail differs from the approved application's buyer. The answer still says `success:
  // true`, so a caller has to look at `uid_change_rejected` to learn that nothing moved.
  const other = await run('apply-douyin-auth', { ...moved, mail: 'b@stream.example' })
  expect(other).toMatchObject({ success: true, uid_change_rejected: true, uid_change_message: expect.any(String) })
  expect(await records()).toMatchObject([{ streamer_id: '88421706', is_auth: 1 }])
  // With the original mail the move goes through at once, and the letter stays approved instead of
  // returning to `is_auth: 0`.
  expect(await run('apply-douyin-auth', moved)).toMatchObject({
    success: true,
    live_companion: { state: 'authorized' },
  })
  expect(await records()).toMatchObject([{ streamer_id: '555555', is_auth: 1 }])
})

test.each([
  ['88421706', '抖音', { valid: true, blocking: false, nickname: '星野小满' }],
  ['xiaoman', '抖音', { valid: false, blocking: true, message: expect.any(String) }],
  ['xiaoman', 'TT语音', { blocking: false, applicable: false, code: 'NOT_APPLICABLE' }],
])('the streamer %s on %s', async (streamer_id, platform, expected) => {
  expect(await run('verify-douyin-streamer-id', { streamer_id, platform })).toMatchObject(expected)
})

// The last case answers with members of the wrong type. `streamerCheck` turns the text 'true' and
// the number 1 into false, so neither blocks nor confirms anybody.
test.each([
  { kind: 'broken', status: 502 } as const,
  { kind: 'refusal', error: 'limit reached', code: 'LIMIT' } as const,
  { kind: 'lie', members: { blocking: 'true', valid: 1 } } as const,
])('a check that goes wrong refuses nobody: $kind', async fault => {
  place.services.faults.add('letters/check-streamer', fault)
  const check = await run('verify-douyin-streamer-id', { streamer_id: '88421706', platform: '抖音' })
  expect(check).toMatchObject({ valid: false, blocking: false })
})

test('what was told last is read from the file that earlier launchers wrote, and stays readable for them', async () => {
  const file = path.join(place.vts, 'user_info.json')
  const earlier = { characterenum: '琥珀狐', order_id: 'old', skin: 2 }
  // `JSON.parse` rejects a leading byte order mark, so the reader has to remove it first.
  writeFileSync(file, `\uFEFF${JSON.stringify({ characters: [earlier, { name: '糯米兔', order_id: '7' }], theme: 1 })}`)
  await run('apply-douyin-auth', application)
  // `toEqual` shows that unrelated members such as `theme` and `skin` survive. The same character
  // with another order number gets an entry of its own, and the old one stays.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    theme: 1,
    user_info: streamer,
    characters: [
      earlier,
      { name: '糯米兔', order_id: '7' },
      { characterenum: '琥珀狐', order_id: letter.order_id, where_buy: '淘宝' },
    ],
  })
  expect(await run('get-user-info', {})).toMatchObject({ success: true, user_info: streamer })
})

async function records() {
  return (await run('get-auth-records', { order_id: letter.order_id })).records
}

function run(command: CommandName, args: Record<string, string>) {
  return place.run(command, { vts: place.vts, ...args })
}
