/*
 * Keeps the state of the publish dialog and turns it into the options for publishing. The
 * constructor fills it from the last version, and the installed packages arrive later through
 * `applyInstalledList`. Proposed values are remembered in `#automatic`, so a late proposal
 * replaces a value only while it is still the proposed one. Typed preset fields and ids are stored
 * apart from the saved ones and are merged on reading. `options()` computes its result from the
 * current state and changes nothing, so it can be called repeatedly.
 */
import {
  filledText,
  firstFilledText,
  recordOf,
  recordsIn,
  textOf,
  type UnknownRecord,
} from '../../../../../../shared/records.ts'
import { lengthOr, numberOr } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { AssetOwners } from '../ids/distinct-ids.ts'
import {
  livePresetWorkflowDisplayName,
  nextLivePresetPackageVersion,
  type PackageDefaults,
  packageIdFromTitle,
  uniqueLivePresetId,
} from '../ids/package-names.ts'
import { slug } from '../ids/slug.ts'
import type { PublishGroup, PublishLayout } from '../layout.ts'
import { lostPresets } from '../lost-presets.ts'
import type { LivePresetPublishOptions, PresetOptions } from '../options.ts'
import type { PackageHost } from '../package.ts'
import { isInLastVersion, type PublishMeta } from '../storage/publish-meta.ts'
import { AssetChoices, type AssetRow } from './asset-choices.ts'
import { folderOrders } from './folder-orders.ts'
import {
  defaultAuthor,
  defaultPackageId,
  type FormText,
  idsOfOthers,
  initialGroups,
  initialPresetId,
  initialTexts,
  ownOrder,
} from './initial-content.ts'
import { type Movable, type Side, withMoved } from './order.ts'

export interface PublishFormOptions {
  readonly host: Pick<PackageHost, 'catalog'>
  /** The workflow for which the creator opened the dialog. */
  readonly primary: WorkflowScript
  /** Workflows that can be published, in the order of the workflow list. */
  readonly offered: readonly WorkflowScript[]
  readonly layout: PublishLayout
  /**
   * A filled `packageId` fixes the package's id: `setTitle` then leaves it alone.
   */
  readonly account: PackageDefaults
  readonly meta: PublishMeta
  readonly storedRules: UnknownRecord
  readonly owners: AssetOwners
}

/** Fields that the creator can set for a single preset. */
export type PresetField = keyof Omit<PresetOptions, 'livePresetId' | 'title' | 'folderOrder' | 'hasOwnOrder'>
/**
 * Holds texts even for `displayOrder`, as in input fields. `#presetOptions` converts that one to a
 * number.
 */
export type PresetFields = Readonly<Record<PresetField, string>>

/** Content of the publish dialog. Nothing that the creator has typed or chosen is ever replaced. */
export class PublishForm {
  /**
   * Change the title through `setTitle`, or the proposed package id won't follow it.
   */
  readonly texts: Record<FormText, string>
  /**
   * Computed again by each call of `tick`.
   */
  requiresCameraBinding = false
  requiresVtsRestartForNewBackground = true
  groups: readonly PublishGroup[]
  readonly assets: AssetChoices
  readonly #options: PublishFormOptions
  /**
   * Has just the fields that were typed, by workflow id. A missing field falls back to the last
   * version, while an emptied one stays empty.
   */
  readonly #typed = new Map<string, Partial<PresetFields>>()
  readonly #presetIds = new Map<string, string>()
  /**
   * Ids stay here when their workflow is unticked. `options()` publishes those that still have an
   * asset row.
   */
  readonly #modelIds: Set<unknown>
  /**
   * The latest proposals. A text that differs from its proposal counts as typed by the creator.
   */
  readonly #automatic: { packageId: string; version: string; ticked: ReadonlySet<string> }
  #ticked: ReadonlySet<string>
  /**
   * Empty until the installed packages are read, so `lostPresets` has nothing to compare with
   * before that.
   */
  #installed: readonly UnknownRecord[] = []
  #wasArranged = false

  constructor(options: PublishFormOptions) {
    const { primary, layout, account, meta, host, owners, storedRules } = options
    this.#options = options
    this.assets = new AssetChoices({ host, owners, fromThisPackage: meta.assetRules, fromAllPackages: storedRules })
    this.#modelIds = new Set(Array.isArray(meta.modelIds) ? meta.modelIds : [])
    this.texts = initialTexts(primary, account, meta)
    this.groups = initialGroups(layout.groups, meta)
    // `tick` reads the previous set, so it needs an empty one first. It also reads `groups`, which
    // must be set by now.
    this.#ticked = new Set()
    this.tick([primary, ...this.scripts.filter(({ id }) => isInLastVersion(meta.presets[id]))], true)
    // Must come after `tick`, because `#continueFrom` compares this very set object to see whether
    // the ticks have changed.
    this.#automatic = { packageId: this.texts.packageId, version: this.texts.version, ticked: this.#ticked }
  }

  /** All workflows in the dialog's order, which streamers get as well. */
  get scripts(): readonly WorkflowScript[] {
    return this.groups.flatMap(({ scripts }) => scripts)
  }

  get ticked(): readonly WorkflowScript[] {
    // Gives the dialog's order, not the order in which the workflows were ticked.
    return this.scripts.filter(({ id }) => this.#ticked.has(id))
  }

  stateOf(scripts: readonly WorkflowScript[]): 'on' | 'off' | 'half' {
    const count = scripts.filter(({ id }) => this.#ticked.has(id)).length
    // Comes first so that an empty list is `off`. Otherwise 0 of 0 would count as `on`.
    if (count === 0) return 'off'
    return count === scripts.length ? 'on' : 'half'
  }

  tick(scripts: readonly WorkflowScript[], isTicked: boolean): void {
    const ids = new Set(scripts.map(({ id }) => id))
    const others = [...this.#ticked].filter(id => !ids.has(id))
    // Makes a new set even if the same ids stay ticked. `#continueFrom` relies on that to notice
    // any use of the tick boxes.
    this.#ticked = new Set(isTicked ? [...others, ...ids] : others)
    this.requiresCameraBinding = this.ticked.some(({ steps }) => steps.some(isCameraStep))
  }

  move(moved: Movable, target: Movable, side: Side): void {
    this.groups = withMoved(this.groups, moved, target, side)
  }

  /** Numbers the presets by their position in the list, and drops typed numbers. Call this after a move. */
  numberPresets(): void {
    // The last version's numbers are in `meta`, which stays as it is, so this flag makes
    // `#ownOrder` ignore them.
    this.#wasArranged = true
    for (const [id, { displayOrder: _, ...others }] of this.#typed) this.#typed.set(id, others)
  }

  setTitle(title: string): void {
    this.texts.title = title
    const { packageId } = this.texts
    // An emptied id doesn't count as the creator's own, so the next change of title fills it
    // again.
    const isOwn = packageId !== '' && packageId !== this.#automatic.packageId
    if (this.#options.account.packageId || isOwn) return
    // The proposal must change together with the text, or the next change of title would take this
    // id for a typed one.
    this.#automatic.packageId = packageIdFromTitle(title)
    this.texts.packageId = this.#automatic.packageId
  }

  /**
   * Takes over the installed packages. If no earlier version was published from this page, the installed one is
   * continued.
   */
  applyInstalledList(list: UnknownRecord): void {
    const { primary, account, meta } = this.#options
    // Must be set before `#continueFrom`, which looks up the installed presets here.
    this.#installed = recordsIn(list.livePresets)
    // Looks for the default id, not for the one in the text field, so a typed id doesn't change
    // which package is continued.
    if (!meta.version) this.#continueFrom(defaultPackageId(primary, account), recordsIn(list.packages))
    this.assets.applyInstalledList(list)
  }

  /**
   * Proposes the next version and ticks the presets of the installed one. Keeps what the creator has changed since the
   * dialog opened.
   */
  #continueFrom(ownId: string, packages: readonly UnknownRecord[]): void {
    const installed = packages.find(({ packageId }) => packageId === ownId)
    if (installed?.version && this.texts.version === this.#automatic.version) {
      this.#automatic.version = nextLivePresetPackageVersion(installed.version)
      this.texts.version = this.#automatic.version
    }
    // Compares the sets by identity: any tick since the dialog opened, even one that was undone,
    // keeps the creator's choice.
    if (this.#ticked !== this.#automatic.ticked) return
    const published = this.#installed.filter(({ packageId }) => packageId === ownId)
    const ids = new Set(published.map(({ livePresetId }) => livePresetId))
    // Compares by the id under which each workflow would be published now.
    const known = this.scripts.filter(script => ids.has(slug(this.#presetIdOf(script))))
    // Adds to the ticks, so the primary workflow stays ticked even if the installed package lacks
    // it.
    if (known.length > 0) this.tick(known, true)
  }

  /**
   * Merges the last version's fields with the typed ones, which win because they are spread later.
   * `displayOrder` comes last so that an empty number shows the place in the list, such as 2 for
   * the second workflow.
   */
  presetFields(script: WorkflowScript): PresetFields {
    const known = recordOf(this.#options.meta.presets[script.id])
    return {
      coverPath: textOf(known.coverPath),
      previewPath: textOf(known.previewPath),
      noteImagePath: textOf(known.noteImagePath),
      authorNote: textOf(known.authorNote),
      folderName: firstFilledText(known.folderName, this.#options.layout.folderByScriptId[script.id]),
      ...this.#typed.get(script.id),
      displayOrder: this.#ownOrder(script) || String(this.scripts.indexOf(script) + 1),
    }
  }

  /** Returns the number that the creator has typed, also for an earlier version. Empty if the place counts. */
  #ownOrder({ id }: WorkflowScript): string {
    const earlier = this.#wasArranged ? null : ownOrder(this.#options.meta.presets[id])
    // `??` lets an emptied field win over an earlier number: with 7 from the last version and a
    // typed empty text, the place counts again.
    return this.#typed.get(id)?.displayOrder ?? String(earlier ?? '')
  }

  setPresetField(script: WorkflowScript, field: PresetField, value: string): void {
    this.#typed.set(script.id, { ...this.#typed.get(script.id), [field]: value })
  }

  /** The ticked workflow, if it is the only one. Its preset id can then be edited. */
  get singleTicked(): WorkflowScript | null {
    const [first, ...others] = this.ticked
    return first && others.length === 0 ? first : null
  }

  presetId(script: WorkflowScript): string {
    // `??` keeps an emptied id field empty instead of filling in the proposal while the creator is
    // typing.
    return this.#presetIds.get(script.id) ?? initialPresetId(script, this.#options.meta, this.#options.offered)
  }

  setPresetId(script: WorkflowScript, id: string): void {
    this.#presetIds.set(script.id, id)
  }

  /** Returns the assets that go into the package. */
  assetRows(): readonly AssetRow[] {
    return this.#allAssetRows().filter(row => this.isIncluded(row))
  }

  #allAssetRows(): readonly AssetRow[] {
    return this.assets.rowsOf(this.ticked, this.#inListOrder)
  }

  /** Returns the encrypted models that the ticked workflows use, whether or not they go into the package. */
  encryptedModels(): readonly AssetRow[] {
    return this.#allAssetRows().filter(row => row.isEncryptedModel)
  }

  isIncluded({ assetId, isEncryptedModel }: AssetRow): boolean {
    // Rows other than encrypted models go in without being asked for.
    return !isEncryptedModel || this.#modelIds.has(assetId)
  }

  includeModel({ assetId }: AssetRow, isIncluded: boolean): void {
    if (isIncluded) this.#modelIds.add(assetId)
    else this.#modelIds.delete(assetId)
  }

  /** The ticked workflows in the order in which they are packed. */
  get #inListOrder(): readonly WorkflowScript[] {
    // Follows the workflow list, so moving rows in the dialog doesn't change this order.
    return this.#options.offered.filter(({ id }) => this.#ticked.has(id))
  }

  /** Returns the names of presets that streamers would lose with the new version. */
  lostPresets(): readonly string[] {
    return lostPresets(this.#inListOrder, this.options(), this.#installed)
  }

  options(): LivePresetPublishOptions {
    const { primary } = this.#options
    // Title, version and author are taken out because they have fallbacks below. The other texts
    // are passed on trimmed.
    const { title, version, authorName, ...texts } = trimmed(this.texts)
    const rows = this.assetRows()
    // An asset without a rule gets no entry at all.
    const rules = rows.flatMap(({ assetId, rule }) => (rule ? [[assetId, rule]] : []))
    return {
      ...texts,
      title: title || primary.name || '直播预设',
      version: version || '1.0.0',
      authorName: authorName || defaultAuthor,
      livePresetId: this.presetId(this.singleTicked ?? primary).trim(),
      primaryScriptId: primary.id,
      scriptIds: this.ticked.map(({ id }) => id),
      presetOptions: this.#presetOptions(),
      requiresCameraBinding: this.requiresCameraBinding,
      requiresVtsRestartForNewBackground: this.requiresVtsRestartForNewBackground,
      assetRules: Object.fromEntries(rules),
      modelIds: rows.filter(row => row.isEncryptedModel).map(({ assetId }) => assetId),
    }
  }

  #presetOptions(): LivePresetPublishOptions['presetOptions'] {
    const { presets } = this.#options.meta
    // Numbers come from the place among all workflows, not just the ticked ones: with the first
    // and third ticked, they are 1 and 3.
    const rows = this.ticked.map(script => ({ script, fields: trimmed(this.presetFields(script)) }))
    const filed = rows.map(({ script: { id }, fields: { folderName } }) => {
      return { scriptId: id, folderName, publishedOrder: lengthOr(recordOf(presets[id]).folderOrder) }
    })
    const orders = folderOrders(this.groups, filed)
    // `hasOwnOrder` tells the next version whether to keep the number or to count places again. A
    // negative number such as -3 is published as 0.
    return Object.fromEntries(
      rows.map(({ script, fields }) => [
        script.id,
        {
          ...fields,
          livePresetId: this.#presetIdOf(script),
          title: livePresetWorkflowDisplayName(script),
          folderOrder: orders.get(script.id) ?? 0,
          displayOrder: Math.max(0, numberOr(fields.displayOrder, 0)),
          hasOwnOrder: this.#ownOrder(script) !== '',
        },
      ]),
    )
  }

  #presetIdOf(script: WorkflowScript): string {
    const { id, name, meta } = script
    // The id of these workflows includes the proposal of `presetId`. For the others, only a typed
    // id counts here.
    const isShown = script === this.singleTicked || id === this.#options.primary.id
    const own = isShown ? this.presetId(script).trim() : this.#presetIds.get(id)?.trim()
    const stored = recordOf(this.#options.meta.presets[id]).livePresetId
    if (own || stored) return filledText(own, stored)
    const wanted = filledText(meta.livePresetId, meta.importedFromLivePresetId, id, name)
    // Reached if there is neither a typed nor a stored id. The wish is then made distinct from the
    // other workflows' ids.
    return uniqueLivePresetId(wanted, idsOfOthers(script, this.#options.meta.presets, this.#options.offered))
  }
}

function isCameraStep({ moduleId, type }: WorkflowScript['steps'][number]): boolean {
  return moduleId === 'cameras' || type === 'camera'
}

/**
 * Returns a new object, so the form keeps the spaces that the creator is still typing.
 */
function trimmed<Field extends string>(texts: Readonly<Record<Field, string>>): Record<Field, string> {
  const entries = Object.entries<string>(texts).map(([field, text]) => [field, text.trim()])
  return Object.fromEntries(entries) as Record<Field, string>
}
