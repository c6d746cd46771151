/*
 * Turns the id of an effect or setting into a label for the current language. `effectName` looks
 * the id up in one table shared by effects and settings, picks the text for the language, and
 * otherwise falls back to the text that came with the effect. Nothing is cached, so a change of
 * language shows at the next call.
 */
import type { PostProcessingConfigEntry, PostProcessingEffect } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { idOf } from './effect-draft.ts'

/**
 * Returns the name of an effect or setting in the user's language. Without a translation, it is VTube Studio's own
 * text.
 */
export function effectName(effect: PostProcessingEffect | PostProcessingConfigEntry): string {
  // The table is keyed by what `idOf` returns: `enumID`, or `internalID` only if `enumID` is
  // empty.
  const id = idOf(effect)
  // `hasOwn` keeps an id such as "constructor" from finding an inherited member, which can't be
  // destructured as a list. An unknown id gives an empty list and so three undefined names.
  const [english, japanese, chinese] = (Object.hasOwn(names, id) && names[id]) || []
  // A language other than these three gives undefined and takes the fallback below.
  const name = { 'en-US': english, 'ja-JP': japanese, 'zh-CN': chinese }[i18n.getLanguage()]
  // `||` also passes over empty texts. In English, "AnalogGlitch" has no name here, so its
  // `explanation` is shown, or the id if that is empty too.
  return name || effect.explanation || id
}

/**
 * The order within a row must match the destructuring in `effectName`. English may be undefined
 * where VTube Studio's own text will do, but the type demands Japanese and Chinese. Effects come
 * first, then settings, whose ids start with that of their effect; a setting without a row keeps
 * its own text.
 */
const names: Readonly<Record<string, readonly [english: string | undefined, japanese: string, chinese: string]>> = {
  AnalogGlitch: [undefined, 'アナロググリッチ', '模拟信号故障'],
  Ascii: ['ASCII Text', 'アスキーアート', 'ASCII 字符画'],
  BackgroundShift: [undefined, '背景の動き', '背景移动'],
  Backlight: ['Backlight and Rim Light', '逆光とリムライト', '逆光和轮廓光'],
  Bloom: ['Bloom and Lighting', 'ブルームと照明', '泛光和光照'],
  BlurEffects: ['Blur Effects', 'ぼかし', '模糊'],
  ChromaticAberration: [undefined, '色収差', '色差'],
  ColorGrading: ['Color Grading', 'カラーグレーディング', '调色'],
  CustomParticles: [undefined, 'カスタムパーティクル', '自定义粒子'],
  Datamosh: [undefined, 'データモッシュ', '数据融帧'],
  DigitalGlitch: [undefined, 'デジタルグリッチ', '数字故障'],
  FoggyWindow: [undefined, '曇った窓', '起雾的窗户'],
  Grain: ['TV Noise', 'テレビノイズ', '电视雪花'],
  LensDistortion: [undefined, 'レンズの歪み', '镜头畸变'],
  Letterbox: [undefined, 'レターボックス', '电影黑边'],
  LineScanner: [undefined, 'ラインスキャン', '扫描线'],
  Lowfps: [undefined, '低フレームレート', '低帧率'],
  ModelGlitch: ['Model Glitch - Experimental', 'モデルグリッチ（実験的）', '模型故障（实验性）'],
  OldFilm: [undefined, '古いフィルム', '老电影'],
  Outline: ['Outline', '輪郭線', '描边'],
  ParticleShower: [undefined, 'パーティクルシャワー', '粒子雨'],
  Pixelation: [undefined, 'ピクセル化', '像素化'],
  Posterize: ['Posterize', 'ポスタライズ', '色调分离'],
  SimpleOverlay: [undefined, '画像オーバーレイ', '图片叠加'],
  Speedlines: [undefined, '集中線', '集中线'],
  Vhs: ['VHS / Old TV', 'VHS・古いテレビ', 'VHS / 老电视'],
  Vignette: [undefined, 'ビネット', '暗角'],
  WaveDistortion: [undefined, '波の歪み', '波浪扭曲'],
  WeatherEffects: ['Weather Effects', '天気', '天气'],

  Bloom_Strength: ['Effect On/Off', 'エフェクトのオン／オフ', '特效开关'],
  Bloom_MainIntensity: ['Bloom Intensity', 'ブルームの強さ', '泛光强度'],
  Bloom_MainThreshold: ['Bloom Threshold', 'ブルームのしきい値', '泛光阈值'],
  Bloom_MainColorTint: ['Bloom Color', 'ブルームの色', '泛光颜色'],
  Bloom_StreakIntensity: ['Streak Intensity', '光条の強さ', '光条强度'],
  Bloom_StreakThreshold: ['Streak Threshold', '光条のしきい値', '光条阈值'],
  Bloom_StreakColorTint: ['Streak Tint', '光条の色', '光条颜色'],
  Bloom_StreakVertical: ['Vertical Streaks', '縦の光条', '竖向光条'],
  Bloom_ModelColorDarken: ['Darken Model Color', 'モデルを暗くする', '压暗模型'],
  Bloom_BackgroundColorDarken: ['Darken Background Color', '背景を暗くする', '压暗背景'],
  Bloom_MicIncreasesBloom: [
    'Mic Effect - Volume Boost Strength',
    'マイク連動：音量で強くする',
    '麦克风联动：音量越大越强',
  ],
  Bloom_Quality: ['Quality - Bloom Quality', '品質：ブルームの品質', '画质：泛光质量'],
  ColorGrading_Strength: ['Effect On/Off', 'エフェクトのオン／オフ', '特效开关'],
  ColorGrading_Brightness: ['Brightness', '明るさ', '亮度'],
  ColorGrading_Contrast: ['Contrast', 'コントラスト', '对比度'],
  ColorGrading_Saturation: ['Saturation', '彩度', '饱和度'],
  ColorGrading_HueShift: ['Hue Shift', '色相', '色相'],
  ColorGrading_ColorFilter: ['Color Filter', 'カラーフィルター', '颜色滤镜'],
  ColorGrading_Invert: ['Invert', '反転', '反相'],
  ColorGrading_WhitebalanceTemperature: ['White Balance Temperature', 'ホワイトバランスの色温度', '白平衡色温'],
  ColorGrading_WhitebalanceTint: ['White Balance Tint', 'ホワイトバランスの色かぶり', '白平衡色调'],
  WeatherEffects_RainStrength: ['Rain Strength', '雨の強さ', '雨的强度'],
  WeatherEffects_RainInFront: ['Rain - In Front', '雨：手前に表示', '雨：显示在前面'],
  WeatherEffects_SnowStrength: ['Snow Strength', '雪の強さ', '雪的强度'],
  WeatherEffects_SnowInFront: ['Snow - In Front', '雪：手前に表示', '雪：显示在前面'],
}
