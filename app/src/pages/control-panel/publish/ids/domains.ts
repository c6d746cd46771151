import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { kindOfDomain, kindOfTab } from '../../tab-definitions.ts'
import type { UsedResource } from './used-resource.ts'

/** Where packages file what belongs to a module. */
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

/** A single one, no folder. */
export function isCameraResource(resource: UsedResource): boolean {
  const types = [resource.type, recordOf(resource.raw).type]
  return livePresetResourceDomain(resource) === 'cameras' && !types.includes('cameraFolder')
}

/** Pages and films are shown by a web view; everything else VTube Studio shows itself. */
export function itemSceneDependencyDomain({ kind }: UnknownRecord): 'webCompositions' | 'items' {
  return ['html_composition', 'web_media'].includes(String(kind ?? '').trim()) ? 'webCompositions' : 'items'
}

/** The others are called as their cards are. */
const labels: Readonly<Record<string, string>> = {
  itemScenes: 'Item Scene',
  webCompositions: 'HTML/Web Item',
  colorOverlay: '光效/色彩叠加',
  effects: '后处理/特效',
  audio: '音频',
}

export function livePresetDomainLabel(domain: string): string {
  return (Object.hasOwn(labels, domain) && labels[domain]) || kindOfDomain(domain)?.moduleLabel || domain || '素材'
}
