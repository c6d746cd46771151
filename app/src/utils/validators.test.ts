/*
 * Checks which complaint each kind of wrong input gets, and that valid input gives null.
 */
import { expect, test } from 'vitest'
import { validateEmail, validateOrderId } from './validators.ts'

const general = /^邮箱格式不正确，请检查格式（例如：.+@.+）$/

// Without an @, or with two, the check for a missing dot is skipped, so those addresses get the
// general complaint.
test.each<[string, RegExp | null]>([
  ['name@qq.com', null],
  ['first.last+live@mail.example.co', null],
  ['', /^邮箱不能为空$/],
  ['name。qq', /^邮箱中不能使用中文句号/],
  ['name@qqcom', /^邮箱格式错误：应该是 @qq\.com 而不是 @qqcom$/],
  ['name@example', /^邮箱格式错误：example 缺少点号$/],
  ['name', general],
  ['a@b@qq.com', general],
  ['name@qq.c', general],
  ['名字@qq.com', general],
])('a form checks the mail address "%s"', (email, complaint) => {
  const answer = validateEmail(email)
  if (complaint) expect(answer).toMatch(complaint)
  else expect(answer).toBeNull()
})

test('an order number has three characters or more', () => {
  // "12" is just below the limit and "123" just on it.
  expect(['', '12', '123'].map(validateOrderId)).toEqual(['订单号不能为空', '订单号格式不正确', null])
})
