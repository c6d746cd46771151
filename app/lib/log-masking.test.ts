import { expect, test } from 'vitest'
import { maskArgument, maskOutput, maskText } from './log-masking.ts'

test.each([
  ['a member', '{"success": true, "session_token": "SEC\\"RET", "name": "宵"}', '宵'],
  ['secrets under other names inside it', '{"success": true, "tokens": {"access": "SECRET"}}', 'success'],
  ['a one-time address', '{"redirect_url": "https://site/once/SECRET", "code": "OK"}', '"OK"'],
  ['a payment', '{"payment_info": {"pay_url": "https://pay/SECRET", "amount": 128}}', '128'],
  ['a cloud disk', '{"download_url": "https://disk/SECRET", "extractCode": "SECRET", "file_name": "a.zip"}', 'a.zip'],
  ['a cloud disk of another time', '{"link": "https://disk/SECRET", "pwd": "SECRET", "links": 2}', 'links": 2'],
  ['all of a cloud disk', '{"success": true, "download_info": {"desc": "SECRET"}}', 'success'],
  [
    'what a cloud disk says to people',
    '{"instructions": "链接 https://disk/SECRET 提取码 SECRET", "file_name": "a.zip"}',
    'a.zip',
  ],
  ['JSON inside JSON', '{"opts": "{\\"password\\": \\"SECRET\\", \\"page\\": 1}"}', 'page'],
  ['a record as Python prints it', "{'update_token': 'SECRET', 'page': 1}", 'page'],
  ['an address', 'GET https://site/login?ticket=SECRET&page=1#access_token=SECRET', 'page=1'],
  ['a log line', 'redirect_url: https://site/once/SECRET (302)', '302'],
  ['a command line', 'backend --update_token SECRET --vts /folder', '/folder'],
  ['a text that was cut', '{"ticket": "SECRET and no end', 'ticket'],
])('%s loses its secret and nothing else', (_, text, kept) => {
  expect(maskText(text)).not.toContain('SECRET')
  expect(maskText(text)).toContain(kept)
})

test.each([
  ['code', 123456, '***'],
  ['captcha_code', 'SECRET', '***'],
  ['barcode', 'shown', 'shown'],
  ['opts_json', { mail: 'a@b.c', inner: [{ code: 1 }] }, '{"mail":"a@b.c","inner":[{"code":"***"}]}'],
])('the argument %s = %j is logged as %s', (name, value, shown) => {
  expect(maskArgument(name, value)).toBe(shown)
})

test('nothing that an account command answers is logged', () => {
  expect(maskOutput('account-me', '{"profile": {"user": {"mail": "a@b.c"}}}')).toBe('***')
  expect(maskOutput('shop-list', '{"products": []}')).toBe('{"products": []}')
})

test('a long text without an end is masked in no time', () => {
  const started = performance.now()
  maskText('token'.repeat(60_000))
  expect(performance.now() - started).toBeLessThan(1000)
})
