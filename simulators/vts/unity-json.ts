import { isRecord } from '../../shared/records.ts'

export function parseUnityJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}

export function unityJson(value: unknown): string {
  return `${JSON.stringify(value, null, 4)}\n`
}

/**
 * What Unity makes of a file: the template's members in their order, unknown ones dropped, missing or mistyped ones
 * filled in. An empty object or list in the template takes any content; a list with one entry gives the shape of all.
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
