import { isRecord } from '../../shared/records.ts'

export function parseUnityJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}

export function unityJson(value: unknown): string {
  return `${JSON.stringify(value, null, 4)}\n`
}

/**
 * Converts a value to the template's shape, as Unity does: drops unknown members, and fills in missing or mistyped
 * ones. An empty object or list in the template accepts any content. A list with one entry defines the shape of all
 * entries.
 */
export function shaped<Shape>(value: unknown, template: Shape): Shape {
  if (Array.isArray(template)) {
    const entries = Array.isArray(value) ? value : []
    return (template.length === 0 ? entries : entries.map(entry => shaped(entry, template[0]))) as Shape
  }
  if (isRecord(template)) {
    const found = isRecord(value) ? value : {}
    const members = Object.entries(template)
    if (members.length === 0) return found as Shape
    return Object.fromEntries(members.map(([name, part]) => [name, shaped(found[name], part)])) as Shape
  }
  return typeof value === typeof template ? (value as Shape) : template
}
