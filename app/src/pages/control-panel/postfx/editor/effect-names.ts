import type { PostProcessingConfigEntry, PostProcessingEffect } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { idOf } from './effect-desk.ts'

/** In Chinese, and where a name is missing here, VTube Studio's own words stand. */
export function effectName(effect: PostProcessingEffect | PostProcessingConfigEntry): string {
  const id = idOf(effect)
  const [english, japanese] = (Object.hasOwn(names, id) && names[id]) || []
  const name = { 'en-US': english, 'ja-JP': japanese, 'zh-CN': undefined }[i18n.getLanguage()]
  return name || effect.explanation || id
}

const names: Readonly<Record<string, readonly [english: string | undefined, japanese: string]>> = {
  AnalogGlitch: [undefined, 'アナロググリッチ'],
  Ascii: ['ASCII Text', 'アスキーアート'],
  BackgroundShift: [undefined, '背景の動き'],
  Backlight: ['Backlight and Rim Light', '逆光とリムライト'],
  Bloom: ['Bloom and Lighting', 'ブルームと照明'],
  BlurEffects: ['Blur Effects', 'ぼかし'],
  ChromaticAberration: [undefined, '色収差'],
  ColorGrading: ['Color Grading', 'カラーグレーディング'],
  CustomParticles: [undefined, 'カスタムパーティクル'],
  Datamosh: [undefined, 'データモッシュ'],
  DigitalGlitch: [undefined, 'デジタルグリッチ'],
  FoggyWindow: [undefined, '曇った窓'],
  Grain: ['TV Noise', 'テレビノイズ'],
  LensDistortion: [undefined, 'レンズの歪み'],
  Letterbox: [undefined, 'レターボックス'],
  LineScanner: [undefined, 'ラインスキャン'],
  Lowfps: [undefined, '低フレームレート'],
  ModelGlitch: ['Model Glitch - Experimental', 'モデルグリッチ（実験的）'],
  OldFilm: [undefined, '古いフィルム'],
  Outline: ['Outline', '輪郭線'],
  ParticleShower: [undefined, 'パーティクルシャワー'],
  Pixelation: [undefined, 'ピクセル化'],
  Posterize: ['Posterize', 'ポスタライズ'],
  SimpleOverlay: [undefined, '画像オーバーレイ'],
  Speedlines: [undefined, '集中線'],
  Vhs: ['VHS / Old TV', 'VHS・古いテレビ'],
  Vignette: [undefined, 'ビネット'],
  WaveDistortion: [undefined, '波の歪み'],
  WeatherEffects: ['Weather Effects', '天気'],

  Bloom_Strength: ['Effect On/Off', 'エフェクトのオン／オフ'],
  Bloom_MainIntensity: ['Bloom Intensity', 'ブルームの強さ'],
  Bloom_MainThreshold: ['Bloom Threshold', 'ブルームのしきい値'],
  Bloom_MainColorTint: ['Bloom Color', 'ブルームの色'],
  Bloom_StreakIntensity: ['Streak Intensity', '光条の強さ'],
  Bloom_StreakThreshold: ['Streak Threshold', '光条のしきい値'],
  Bloom_StreakColorTint: ['Streak Tint', '光条の色'],
  Bloom_StreakVertical: ['Vertical Streaks', '縦の光条'],
  Bloom_ModelColorDarken: ['Darken Model Color', 'モデルを暗くする'],
  Bloom_BackgroundColorDarken: ['Darken Background Color', '背景を暗くする'],
  Bloom_MicIncreasesBloom: ['Mic Effect - Volume Boost Strength', 'マイク連動：音量で強くする'],
  Bloom_Quality: ['Quality - Bloom Quality', '品質：ブルームの品質'],
  ColorGrading_Strength: ['Effect On/Off', 'エフェクトのオン／オフ'],
  ColorGrading_Brightness: ['Brightness', '明るさ'],
  ColorGrading_Contrast: ['Contrast', 'コントラスト'],
  ColorGrading_Saturation: ['Saturation', '彩度'],
  ColorGrading_HueShift: ['Hue Shift', '色相'],
  ColorGrading_ColorFilter: ['Color Filter', 'カラーフィルター'],
  ColorGrading_Invert: ['Invert', '反転'],
  ColorGrading_WhitebalanceTemperature: ['White Balance Temperature', 'ホワイトバランスの色温度'],
  ColorGrading_WhitebalanceTint: ['White Balance Tint', 'ホワイトバランスの色かぶり'],
  WeatherEffects_RainStrength: ['Rain Strength', '雨の強さ'],
  WeatherEffects_RainInFront: ['Rain - In Front', '雨：手前に表示'],
  WeatherEffects_SnowStrength: ['Snow Strength', '雪の強さ'],
  WeatherEffects_SnowInFront: ['Snow - In Front', '雪：手前に表示'],
}
