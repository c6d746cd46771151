import { recordOf, trimmedText, type UnknownRecord } from '../../../../../../shared/records.ts'
import { kindOfDomain, kindOfTab } from '../../tab-definitions.ts'
import type { UsedResource } from './used-resource.ts'

/** Returns the domain under which packages list the resources of a module. */
export function livePresetDomain(moduleId: unknown): string {
  const module = String(moduleId || 'assets')
  return module === 'itemScene' ? 'itemScenes' : (kindOfTab(module)?.domain ?? module)
}

export function livePresetResourceDomain(resource: UsedResource): string {
  const owner = resource.moduleId || resource.domain
  if (resource.type === 'itemScene') return 'itemScenes'
  if (owner === 'postfx' && resource.type === 'co_light') return 'colorOverlay'
  return livePresetDomain(owner)
}

/** Returns true for a single camera, and false for a folder of cameras. */
export function isCameraResource(resource: UsedResource): boolean {
  const types = [resource.type, recordOf(resource.raw).type]
  return livePresetResourceDomain(resource) === 'cameras' && !types.includes('cameraFolder')
}

/** Returns `webCompositions` for web pages and videos, which VTube Studio shows as web items. */
export function itemSceneDependencyDomain({ kind }: UnknownRecord): 'webCompositions' | 'items' {
  return ['html_composition', 'web_media'].includes(trimmedText(kind)) ? 'webCompositions' : 'items'
}

/** Labels of domains that differ from those of their cards. */
const labels: Readonly<Record<string, string>> = {
  itemScenes: '挂件场景',
  webCompositions: '网页挂件',
  colorOverlay: '光效/色彩叠加',
  effects: '后处理/特效',
  audio: '音频',
}

export function livePresetDomainLabel(domain: string): string {
  return (Object.hasOwn(labels, domain) && labels[domain]) || kindOfDomain(domain)?.moduleLabel || domain || '素材'
}
