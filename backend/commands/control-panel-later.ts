import type { Command } from '../command.ts'
import { failed } from '../vts/errors.ts'

export const notAvailableYet: Command = async () => failed({ zh: '此功能尚未提供', en: 'This is not available yet' })
