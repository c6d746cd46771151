/*
 * Holds the official framings, with texts in three languages, the name of their layout and the
 * aliases by which cameras may refer to them. The table is filled when the module loads: `names`
 * takes finished texts, while `hints` puts fragments into a fixed sentence about dragging and
 * zooming.
 */
import type { TextsByLanguage } from '../camera-record.ts'

/** A section of the model that viewers should see. Users of a package match it with their own model. */
export interface Framing {
  /**
   * Written with hyphens, unlike the key with its underscores: `close_face` has the layout
   * `close-face`.
   */
  readonly layout: string
  readonly nameI18n: TextsByLanguage
  /**
   * Whole sentences, as built by `hints`.
   */
  readonly hintI18n: TextsByLanguage
  /** Other names of this framing in cameras. */
  readonly aliases: readonly string[]
}

/** The official framings. The key of each is its full key without the prefix `official:`. */
export const framings: Readonly<Record<string, Framing>> = {
  close_face: {
    layout: 'close-face',
    nameI18n: names('脸部特写', 'Close-up Face', '顔アップ'),
    hintI18n: hints(
      '脸部位于画面中央，头顶和下巴下方留少量空白',
      'the face is in the centre, with a little space above the head and below the chin',
      '顔が中央に入り、頭の上とあごの下に少し余白が残る',
    ),
    aliases: ['close_face', 'face_close', '脸部 close'],
  },
  half_body: {
    layout: 'half-body',
    nameI18n: names('半身镜头', 'Half Body', '上半身'),
    hintI18n: hints(
      '头部和上半身完整入镜，画面下边缘在胸口附近',
      'head and upper body fit, with the lower edge around the chest',
      '頭と上半身が入り、画面の下端が胸のあたりに来る',
    ),
    aliases: ['half_body', 'upper_body', '半身', '半身镜头'],
  },
  full_body: {
    layout: 'full-body',
    nameI18n: names('全身镜头', 'Full Body', '全身'),
    hintI18n: hints(
      '整个角色完整入镜，头顶和脚下留少量空白',
      'the whole model fits, with a little space above the head and below the feet',
      '全身が入り、頭の上と足の下に少し余白が残る',
    ),
    aliases: ['full_body', '全身', '全身镜头'],
  },
  left_face: {
    layout: 'left-face',
    nameI18n: names('左侧脸部', 'Left Face', '左寄せ顔'),
    hintI18n: hints(
      '脸部位于画面左侧，右侧留出文字、道具或场景元素的空间',
      'the face sits on the left and leaves room on the right for text, props or scene elements',
      '顔が左側に入り、右側に文字やアイテムのための余白が残る',
    ),
    aliases: ['left_face', '左半脸', '左侧脸部'],
  },
  right_face: {
    layout: 'right-face',
    nameI18n: names('右侧脸部', 'Right Face', '右寄せ顔'),
    hintI18n: hints(
      '脸部位于画面右侧，左侧留出文字、道具或场景元素的空间',
      'the face sits on the right and leaves room on the left for text, props or scene elements',
      '顔が右側に入り、左側に文字やアイテムのための余白が残る',
    ),
    aliases: ['right_face', '右半脸', '右侧脸部'],
  },
  desk_talk: {
    layout: 'desk-talk',
    nameI18n: names('桌面聊天', 'Desk Talk', 'デスクトーク'),
    hintI18n: hints(
      '上半身位于画面中央偏下，底部留出桌子或前景道具的空间',
      'the upper body sits low in the middle and leaves room at the bottom for a desk or props',
      '上半身が中央の低い位置に入り、下に机や小物のための余白が残る',
    ),
    aliases: ['desk_talk', '桌面聊天', '桌面'],
  },
}

/**
 * All three parameters are strings, so the compiler doesn't notice swapped languages. As a
 * function declaration, it can be called by the table above it; a `const` would not be ready yet.
 */
function names(chinese: string, english: string, japanese: string): TextsByLanguage {
  return { 'zh-CN': chinese, 'en-US': english, 'ja-JP': japanese }
}

/**
 * Takes only the end of each sentence, so leave out the final full stop and begin the English part
 * in lower case. The Japanese part must end in a plain verb form, since `ように` follows it.
 */
function hints(chinese: string, english: string, japanese: string): TextsByLanguage {
  // For `full_body`, the English text becomes "Drag your model (left mouse button) and zoom
  // (wheel) until the whole model fits, with a little space above the head and below the feet."
  return {
    'zh-CN': `参照示意图，按住鼠标左键拖动模型、用滚轮缩放，让${chinese}。`,
    'en-US': `Drag your model (left mouse button) and zoom (wheel) until ${english}.`,
    'ja-JP': `見本に合わせて、左ドラッグでモデルを動かし、ホイールで拡大縮小し、${japanese}ようにしてください。`,
  }
}
