import type { ItemLoadSettings } from '../load-settings.ts'

export type FormNumber = 'positionX' | 'positionY' | 'size' | 'fadeTime' | 'rotation' | 'order'
export type FormFlag = 'uniqueInstance' | 'useTransform' | 'locked' | 'unpinFromModel' | 'flipped'

/** Contents of the form for load settings. Numbers are kept as typed. */
export interface SettingsForm {
  readonly numbers: Readonly<Record<FormNumber, string>>
  readonly flags: Readonly<Record<FormFlag, boolean>>
}

export function formOf(settings: ItemLoadSettings): SettingsForm {
  const { positionX, positionY, size, fadeTime, rotation, order, ...flags } = settings
  return {
    numbers: {
      positionX: typed(positionX),
      positionY: typed(positionY),
      size: typed(size),
      fadeTime: typed(fadeTime),
      rotation: typed(rotation),
      order: order === null ? '' : typed(order),
    },
    flags,
  }
}

/** Returns the settings in a form. Empty and invalid fields get the default value. */
export function settingsIn({ numbers, flags }: SettingsForm): ItemLoadSettings {
  const number = (name: FormNumber) => (numbers[name].trim() === '' ? Number.NaN : Number(numbers[name]))
  const or = (value: number, otherwise: number) => (Number.isFinite(value) ? value : otherwise)
  const order = number('order')
  return {
    ...flags,
    positionX: or(number('positionX'), 0),
    positionY: or(number('positionY'), 0),
    size: or(number('size'), 0.32),
    fadeTime: or(number('fadeTime'), 0.5),
    rotation: or(number('rotation'), 0),
    order: Number.isFinite(order) ? order : null,
  }
}

/** Changes the position in a form, and switches on `useTransform`, so that the position is used. */
export function withPosition(
  form: SettingsForm,
  change: Partial<Readonly<Record<FormNumber, number | string>>>,
): SettingsForm {
  const texts = Object.entries(change).map(([name, value]) => [name, typeof value === 'number' ? typed(value) : value])
  return {
    numbers: { ...form.numbers, ...Object.fromEntries(texts) },
    flags: { ...form.flags, useTransform: true },
  }
}

function typed(value: number): string {
  return String(Number(value.toFixed(3)))
}
