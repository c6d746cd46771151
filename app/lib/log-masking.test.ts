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
  ['a letter', '{"order_id": "SECRET", "streamer_name": "SECRET", "mail": "SECRET", "is_auth": 1}', '"is_auth": 1'],
  ['an order', 'backend --user_email SECRET --party_name SECRET --orderId=SECRET --character 宵', '宵'],
  ['a sentence about a mailbox', '该邮箱(SECRET.a+b@stream.example.cn)尚未注册', '尚未注册'],
  ['a text that was cut', '{"ticket": "SECRET and no end', 'ticket'],
])('the log masks the secret in %s, and nothing else', (_, text, kept) => {
  expect(maskText(text)).not.toContain('SECRET')
  expect(maskText(text)).toContain(kept)
})

test.each([
  ['code', 123456, '***'],
  ['orders', ['4021883622'], '***'],
  ['captcha_id', 'SECRET', '***'],
  ['barcode', 'shown', 'shown'],
  ['opts_json', { page: 1, inner: [{ code: 1 }] }, '{"page":1,"inner":[{"code":"***"}]}'],
])('the argument %s = %j is logged as %s', (name, value, shown) => {
  expect(maskArgument('free-list', name, value)).toBe(shown)
})

test('nothing that an account command is given or answers is logged', () => {
  expect(maskArgument('account-webview-ticket', 'opts_json', { locale: 'zh-CN' })).toBe('***')
  expect(maskOutput('account-me', '{"profile": {"user": {"mail": "a@b.c"}}}')).toBe('***')
  expect(maskOutput('shop-list', '{"products": []}')).toBe('{"products": []}')
})

test('a long text is masked within a second', () => {
  const started = performance.now()
  maskText('token'.repeat(60_000))
  expect(performance.now() - started).toBeLessThan(1000)
})
