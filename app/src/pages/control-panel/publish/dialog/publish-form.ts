import { recordOf, recordsIn, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { filledText, lengthOr, numberOr } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { AssetOwners } from '../ids/distinct-ids.ts'
import {
  livePresetWorkflowDisplayName,
  nextLivePresetPackageVersion,
  type PackageDefaults,
  packageIdFromTitle,
} from '../ids/package-names.ts'
import { slug } from '../ids/texts.ts'
import type { PublishGroup, PublishLayout } from '../layout.ts'
import { lostPresets } from '../lost-presets.ts'
import type { PublishMeta } from '../memory/publish-meta.ts'
import type { LivePresetPublishOptions, PresetOptions } from '../options.ts'
import type { PackageHost } from '../package.ts'
import { AssetChoices, type AssetRow } from './asset-choices.ts'
import { folderOrders } from './folder-orders.ts'
import {
  defaultPackageId,
  type FormText,
  openingGroups,
  openingPresetId,
  openingTexts,
  rememberedOrder,
  usualAuthor,
} from './opening.ts'
import { type Movable, type Side, withMoved } from './order.ts'

export interface PublishSubject {
  readonly host: Pick<PackageHost, 'catalog'>
  /** On which the creator has opened the dialog. */
  readonly primary: WorkflowScript
  /** In the order of the workflow list. */
  readonly offered: readonly WorkflowScript[]
  readonly layout: PublishLayout
  readonly account: PackageDefaults
  readonly meta: PublishMeta
  readonly rememberedRules: UnknownRecord
  readonly owners: AssetOwners
}

/** What the creator can say of one preset. */
export type PresetField = keyof Omit<PresetOptions, 'livePresetId' | 'title' | 'folderOrder'>
export type PresetFields = Readonly<Record<PresetField, string>>

/** What stands in the publish dialog. What somebody has typed or chosen stays, whatever else changes. */
export class PublishForm {
  readonly texts: Record<FormText, string>
  requiresCameraBinding = false
  requiresVtsRestartForNewBackground = true
  groups: readonly PublishGroup[]
  readonly assets: AssetChoices
  readonly #subject: PublishSubject
  readonly #typed = new Map<string, Partial<PresetFields>>()
  readonly #presetIds = new Map<string, string>()
  readonly #automatic: { packageId: string; version: string; ticked: ReadonlySet<string> }
  #ticked: ReadonlySet<string>
  #installed: readonly UnknownRecord[] = []
  #wasArranged = false

  constructor(subject: PublishSubject) {
    const { primary, layout, account, meta, host, owners, rememberedRules } = subject
    this.#subject = subject
    this.assets = new AssetChoices({ host, owners, stored: meta.assetRules, remembered: rememberedRules })
    this.texts = openingTexts(primary, account, meta)
    this.groups = openingGroups(layout.groups, meta)
    this.#ticked = new Set()
    this.tick([primary, ...this.scripts.filter(({ id }) => Object.hasOwn(meta.presets, id))], true)
    this.#automatic = { packageId: this.texts.packageId, version: this.texts.version, ticked: this.#ticked }
  }

  // Which workflows

  /** In the order in which streamers will see them. */
  get scripts(): readonly WorkflowScript[] {
    return this.groups.flatMap(({ scripts }) => scripts)
  }

  get ticked(): readonly WorkflowScript[] {
    return this.scripts.filter(({ id }) => this.#ticked.has(id))
  }

  stateOf(scripts: readonly WorkflowScript[]): 'on' | 'off' | 'half' {
    const count = scripts.filter(({ id }) => this.#ticked.has(id)).length
    if (count === 0) return 'off'
    return count === scripts.length ? 'on' : 'half'
  }

  tick(scripts: readonly WorkflowScript[], isTicked: boolean): void {
    const ids = new Set(scripts.map(({ id }) => id))
    const others = [...this.#ticked].filter(id => !ids.has(id))
    this.#ticked = new Set(isTicked ? [...others, ...ids] : others)
    this.requiresCameraBinding = this.ticked.some(({ steps }) => steps.some(isCameraStep))
  }

  move(moved: Movable, target: Movable, side: Side): void {
    this.groups = withMoved(this.groups, moved, target, side)
  }

  /** After a move, the numbers of the presets follow the list. */
  numberPresets(): void {
    this.#wasArranged = true
    for (const [id, { displayOrder: _, ...others }] of this.#typed) this.#typed.set(id, others)
  }

  // The package

  setTitle(title: string): void {
    this.texts.title = title
    const { packageId } = this.texts
    const isOwn = packageId !== '' && packageId !== this.#automatic.packageId
    if (this.#subject.account.packageId || isOwn) return
    this.#automatic.packageId = packageIdFromTitle(title)
    this.texts.packageId = this.#automatic.packageId
  }

  /** Where this page remembers nothing of the package, what is installed here tells of its last version. */
  takeOfficialList(list: UnknownRecord): void {
    const { primary, account, meta } = this.#subject
    this.#installed = recordsIn(list.livePresets)
    if (!meta.version) this.#goOnFrom(defaultPackageId(primary, account), recordsIn(list.packages))
    this.assets.takeOfficialList(list)
  }

  /** What somebody has typed or ticked meanwhile stays. */
  #goOnFrom(ownId: string, packages: readonly UnknownRecord[]): void {
    const installed = packages.find(({ packageId }) => packageId === ownId)
    if (installed?.version && this.texts.version === this.#automatic.version) {
      this.#automatic.version = nextLivePresetPackageVersion(installed.version)
      this.texts.version = this.#automatic.version
    }
    if (this.#ticked !== this.#automatic.ticked) return
    const published = this.#installed.filter(({ packageId }) => packageId === ownId)
    const ids = new Set(published.map(({ livePresetId }) => livePresetId))
    const known = this.scripts.filter(script => ids.has(slug(this.#presetIdOf(script))))
    if (known.length > 0) this.tick(known, true)
  }

  // Its presets

  presetFields(script: WorkflowScript): PresetFields {
    const known = recordOf(this.#subject.meta.presets[script.id])
    const remembered = this.#wasArranged ? null : rememberedOrder(known)
    return {
      coverPath: textOf(known.coverPath),
      previewPath: textOf(known.previewPath),
      noteImagePath: textOf(known.noteImagePath),
      authorNote: textOf(known.authorNote),
      folderName: filledText(known.folderName, this.#subject.layout.folderByScriptId[script.id]).trim(),
      displayOrder: String(remembered === null ? this.scripts.indexOf(script) + 1 : Math.max(0, remembered)),
      ...this.#typed.get(script.id),
    }
  }

  setPresetField(script: WorkflowScript, field: PresetField, value: string): void {
    this.#typed.set(script.id, { ...this.#typed.get(script.id), [field]: value })
  }

  /** Only a workflow that is published alone shows its id. */
  get alone(): WorkflowScript | null {
    const [first, ...others] = this.ticked
    return first && others.length === 0 ? first : null
  }

  presetId(script: WorkflowScript): string {
    return this.#presetIds.get(script.id) ?? openingPresetId(script, this.#subject.meta, this.#subject.offered)
  }

  setPresetId(script: WorkflowScript, id: string): void {
    this.#presetIds.set(script.id, id)
  }

  // Its assets

  assetRows(): readonly AssetRow[] {
    return this.assets.rowsOf(this.ticked, this.#inListOrder)
  }

  /** As the package will be made. */
  get #inListOrder(): readonly WorkflowScript[] {
    return this.#subject.offered.filter(({ id }) => this.#ticked.has(id))
  }

  // The end

  /** Names of presets that streamers would no longer have. */
  lostPresets(): readonly string[] {
    return lostPresets(this.#inListOrder, this.options(), this.#installed)
  }

  options(): LivePresetPublishOptions {
    const { primary } = this.#subject
    const { title, version, authorName, ...texts } = trimmed(this.texts)
    const rules = this.assetRows().flatMap(({ assetId, rule }) => (rule ? [[assetId, rule]] : []))
    return {
      ...texts,
      title: title || primary.name || '直播预设',
      version: version || '1.0.0',
      authorName: authorName || usualAuthor,
      livePresetId: this.presetId(this.alone ?? primary).trim(),
      primaryScriptId: primary.id,
      scriptIds: this.ticked.map(({ id }) => id),
      presetOptions: this.#presetOptions(),
      requiresCameraBinding: this.requiresCameraBinding,
      requiresVtsRestartForNewBackground: this.requiresVtsRestartForNewBackground,
      assetRules: Object.fromEntries(rules),
    }
  }

  #presetOptions(): LivePresetPublishOptions['presetOptions'] {
    const { presets } = this.#subject.meta
    const rows = this.ticked.map(script => ({ script, fields: trimmed(this.presetFields(script)) }))
    const filed = rows.map(({ script: { id }, fields: { folderName } }) => {
      return { scriptId: id, folderName, rememberedOrder: lengthOr(recordOf(presets[id]).folderOrder) }
    })
    const orders = folderOrders(this.groups, filed)
    return Object.fromEntries(
      rows.map(({ script, fields }) => [
        script.id,
        {
          ...fields,
          livePresetId: this.#presetIdOf(script),
          title: livePresetWorkflowDisplayName(script),
          folderOrder: orders.get(script.id) ?? 0,
          displayOrder: Math.max(0, numberOr(fields.displayOrder, 0)),
        },
      ]),
    )
  }

  #presetIdOf(script: WorkflowScript): string {
    const { id, name, meta } = script
    const isShown = script === this.alone || id === this.#subject.primary.id
    const own = isShown ? this.presetId(script).trim() : this.#presetIds.get(id)?.trim()
    const remembered = recordOf(this.#subject.meta.presets[id]).livePresetId
    return filledText(own, remembered, meta.livePresetId, meta.importedFromLivePresetId, id, name) || 'live_preset'
  }
}

function isCameraStep({ moduleId, type }: WorkflowScript['steps'][number]): boolean {
  return moduleId === 'cameras' || type === 'camera'
}

function trimmed<Field extends string>(texts: Readonly<Record<Field, string>>): Record<Field, string> {
  const entries = Object.entries<string>(texts).map(([field, text]) => [field, text.trim()])
  return Object.fromEntries(entries) as Record<Field, string>
}
