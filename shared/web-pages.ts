import { filledMembers, isRecord, recordOf, textOf, type UnknownRecord, valuesIn } from './records.ts'

/** A page that an item scene shows, such as an alert box. */
export interface WebPage {
  readonly name: string
  /** Often contains a secret key. */
  readonly address: string
  /** True for a page on this computer. It loses only the parameters in its address. */
  readonly isLocal: boolean
}

/** Names of pages in item scenes that were changed because their addresses can contain secret keys. */
export interface ChangedPages {
  /** Pages from the web, which were removed. */
  readonly webPages?: readonly string[]
  /** Pages on this computer, which lost the parameters in their addresses. */
  readonly pagesWithoutParameters?: readonly string[]
}

export function changedPages(found: readonly WebPage[]): ChangedPages {
  const namesOf = (areLocal: boolean) => {
    return [...new Set(found.filter(({ isLocal }) => isLocal === areLocal).map(({ name }) => name))]
  }
  return filledMembers({ webPages: namesOf(false), pagesWithoutParameters: namesOf(true) })
}

/**
 * Removes pages from the web from all item scenes in a record, with their bindings and the user's changes to them.
 * Removes an entry of a list, such as a workflow's step, if its scene shows nothing else. Other pages lose the parameters
 * in their addresses. Adds all these pages to `found`.
 */
export function withoutWebPages<Content>(content: Content, found: WebPage[]): Content {
  return withoutLayers(content, pageIdsIn(templatesIn(content)), found) as Content
}

/** True for a layer of a scene file that shows a page from the web. Files that VTube Studio shows as a page are none. */
export function isWebPage(layer: unknown): boolean {
  return isRecord(layer) && layer.IsWeb === true && isWebAddress(layer.WebItemURL)
}

function isWebAddress(value: unknown): boolean {
  return /^\s*(?!file:)([a-z][a-z\d+.-]+:|\/\/)/i.test(textOf(value))
}

/** `ids` are the binding ids of web pages in the scene to which the value belongs. */
function withoutLayers(value: unknown, ids: ReadonlySet<unknown>, found: WebPage[]): unknown {
  if (Array.isArray(value)) {
    return value.flatMap(entry => {
      const templates = templatesIn(entry)
      const isGone = isWebPage(entry) || ids.has(recordOf(entry).bindingId) || templates.some(showsOnlyPages)
      const pages = isGone ? [entry, ...templates.flatMap(layersOf)].filter(isWebPage) : []
      found.push(...pages.map(describeWebPage))
      if (isGone) return []
      return [withoutLayers(entry, templates.length > 0 ? pageIdsIn(templates) : ids, found)]
    })
  }
  if (!isRecord(value)) return value
  const members = Object.entries(value).map(([name, member]) => [name, withoutLayers(member, ids, found)])
  const address = textOf(value.WebItemURL)
  // A layer that shows a file can still have the address that it showed before
  const WebItemURL = isWebAddress(address) ? '' : withoutParameters(address)
  if (value.IsWeb === true && WebItemURL !== address) found.push(describeWebPage(value))
  return { ...Object.fromEntries(members), ...(address && { WebItemURL }) }
}

/** Returns what follows the path in a page's address. */
export function parametersOf(address: string): string {
  return /[?#].*/s.exec(address)?.[0] ?? ''
}

/** Removes the parameters from a page's address, since they can contain a key, too. */
export function withoutParameters(address: string): string {
  return address.replace(/\?.*|#.*=.*/s, '')
}

/**
 * Returns the scene's templates in a record. A step can have several copies. Ignores lists, since each of their entries
 * has a scene of its own.
 */
function templatesIn(value: unknown): readonly UnknownRecord[] {
  if (!isRecord(value)) return []
  const isTemplate = Array.isArray(value.bindings) && Array.isArray(recordOf(value.scene).Items)
  return isTemplate ? [value] : Object.values(value).flatMap(templatesIn)
}

function layersOf({ scene }: UnknownRecord): readonly unknown[] {
  return valuesIn(recordOf(scene).Items)
}

function showsOnlyPages(template: UnknownRecord): boolean {
  const layers = layersOf(template)
  return layers.length > 0 && layers.every(isWebPage)
}

/** Returns the binding ids of web pages. A template has a binding for each layer. */
function pageIdsIn(templates: readonly UnknownRecord[]): ReadonlySet<unknown> {
  const ids = templates.flatMap(template => {
    const bindings = valuesIn(template.bindings).map(recordOf)
    return layersOf(template).map((layer, index) => (isWebPage(layer) ? textOf(bindings[index]?.bindingId) : ''))
  })
  return new Set(ids.filter(Boolean))
}

function describeWebPage(layer: unknown): WebPage {
  const { ItemName, WebItemURL } = recordOf(layer)
  const [name, address] = [textOf(ItemName).trim(), textOf(WebItemURL).trim()]
  const isLocal = !isWebAddress(address)
  const isNamed = name !== '' && !isWebAddress(name)
  const place = isLocal ? withoutParameters(address).split('/').at(-1) : URL.parse(address)?.hostname
  return { name: isNamed ? name : place || name, address, isLocal }
}
