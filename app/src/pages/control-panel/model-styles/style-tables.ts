interface StandardGroup {
  /** The name that model authors give to this group of art meshes. */
  readonly name: string
  /** If groups share art meshes and were changed at the same time, the higher number wins. */
  readonly priority: number
  readonly label: string
}

/** Groups that exist in many models under the same name, so that one setting works for all of them. */
export const CP_MODEL_STYLE_STANDARDS: Readonly<Record<string, StandardGroup>> = Object.freeze({
  'hair.all': { name: 'TVR_HAIR', priority: 100, label: 'cp.modelStyles.standard.hairAll' },
  'hair.bangs': { name: 'TVR_HAIR_BANGS', priority: 200, label: 'cp.modelStyles.standard.hairBangs' },
  'hair.front': { name: 'TVR_HAIR_FRONT', priority: 210, label: 'cp.modelStyles.standard.hairFront' },
  'hair.back': { name: 'TVR_HAIR_BACK', priority: 210, label: 'cp.modelStyles.standard.hairBack' },
  'hair.side.left': { name: 'TVR_HAIR_SIDE_LEFT', priority: 220, label: 'cp.modelStyles.standard.hairSideLeft' },
  'hair.side.right': { name: 'TVR_HAIR_SIDE_RIGHT', priority: 220, label: 'cp.modelStyles.standard.hairSideRight' },
  'eyes.all': { name: 'TVR_EYES', priority: 100, label: 'cp.modelStyles.standard.eyesAll' },
  'eye.left': { name: 'TVR_EYE_LEFT', priority: 200, label: 'cp.modelStyles.standard.eyeLeft' },
  'eye.right': { name: 'TVR_EYE_RIGHT', priority: 200, label: 'cp.modelStyles.standard.eyeRight' },
  'eyes.highlights': { name: 'TVR_EYE_HIGHLIGHTS', priority: 300, label: 'cp.modelStyles.standard.eyeHighlights' },
  'eye.highlight.left': {
    name: 'TVR_EYE_HIGHLIGHT_LEFT',
    priority: 400,
    label: 'cp.modelStyles.standard.eyeHighlightLeft',
  },
  'eye.highlight.right': {
    name: 'TVR_EYE_HIGHLIGHT_RIGHT',
    priority: 400,
    label: 'cp.modelStyles.standard.eyeHighlightRight',
  },
  'outfit.top': { name: 'TVR_OUTFIT_TOP', priority: 200, label: 'cp.modelStyles.standard.outfitTop' },
  'outfit.bottom': { name: 'TVR_OUTFIT_BOTTOM', priority: 200, label: 'cp.modelStyles.standard.outfitBottom' },
})

export function standardGroupOf(key: string): StandardGroup | undefined {
  return Object.hasOwn(CP_MODEL_STYLE_STANDARDS, key) ? CP_MODEL_STYLE_STANDARDS[key] : undefined
}

interface PaletteColor {
  readonly id: string
  readonly color: string
  readonly label: string
  /** Workflows that are made from this colour contain no colour. */
  readonly workflowInherit?: true
}

export const CP_MODEL_STYLE_FREE_PALETTE: readonly PaletteColor[] = Object.freeze([
  { id: 'original', color: '#ffffff', label: 'cp.modelStyles.inheritColor', workflowInherit: true },
  { id: 'rose', color: '#ff7a9e', label: 'cp.modelStyles.palette.rose' },
  { id: 'coral', color: '#ff8a65', label: 'cp.modelStyles.palette.coral' },
  { id: 'amber', color: '#ffc857', label: 'cp.modelStyles.palette.amber' },
  { id: 'mint', color: '#58d6a3', label: 'cp.modelStyles.palette.mint' },
  { id: 'sky', color: '#5fb7ff', label: 'cp.modelStyles.palette.sky' },
  { id: 'violet', color: '#9a7bff', label: 'cp.modelStyles.palette.violet' },
  { id: 'charcoal', color: '#4b5068', label: 'cp.modelStyles.palette.charcoal' },
])
