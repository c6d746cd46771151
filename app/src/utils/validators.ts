/** Each of these checks returns what is wrong with a value, or null. */

/** Domains of mail providers without their dot, a common typing error. */
const domainsWithoutPoint: ReadonlyMap<string, string> = new Map(
  ['qq.com', '163.com', '126.com', 'gmail.com', 'outlook.com', 'foxmail.com'].map(domain => [
    domain.replace('.', ''),
    domain,
  ]),
)

export function validateEmail(email: string): string | null {
  if (!email) return '邮箱不能为空'
  if (email.includes('。')) return '邮箱中不能使用中文句号，请使用英文句号(.)'
  const [, domain, ...more] = email.split('@')
  if (domain !== undefined && more.length === 0 && !domain.includes('.')) {
    const meant = domainsWithoutPoint.get(domain)
    return meant ? `邮箱格式错误：应该是 @${meant} 而不是 @${domain}` : `邮箱格式错误：${domain} 缺少点号`
  }
  if (/^[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}$/.test(email)) return null
  return '邮箱格式不正确，请检查格式（例如：name@qq.com）'
}

export function validateOrderId(orderId: string): string | null {
  if (!orderId) return '订单号不能为空'
  return orderId.length < 3 ? '订单号格式不正确' : null
}

export function validateStreamerId(streamerId: string): string | null {
  return streamerId ? null : '主播ID不能为空'
}
