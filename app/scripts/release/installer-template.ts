/*
 * Joins the heading and texts of one edition with the hooks that both editions share into one NSIS
 * script, in this order. The files are read anew at each call, and a missing one makes the call
 * throw.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Edition } from '../build-page.ts'
import { sourceRoot } from './workshop.ts'

/** Returns the script with an edition's texts and behaviour, which `package.nsi` includes. */
export function createInstallerNsh(edition: Edition): string {
  const texts = readFileSync(path.join(scriptFolder, `texts-${edition}.nsh`), 'utf8')
  const hooks = readFileSync(path.join(sourceRoot, 'app', 'installer.nsh'), 'utf8')
  return [...headings[edition], '', texts, hooks].join('\n')
}

/**
 * Also holds `earlier-files.txt`, which `writeFileLists` reads.
 */
export const scriptFolder = path.join(import.meta.dirname, 'nsis')

const headings: Readonly<Record<Edition, readonly string[]>> = {
  cn: ['; Tavrin启动器 - 自定义安装脚本', '; 用于安装Dokan和写入注册表'],
  global: ['; Quorel Launcher - Custom Install Script', '; For Dokan installation and registry'],
}
