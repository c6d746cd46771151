import type { RunningProcess } from '../../platform/processes.ts'
import { ActionFailure } from '../failures.ts'

/**
 * Throws when VTube Studio runs as administrator: the launcher can't close it then, and it doesn't see the virtual
 * drive.
 */
export function refuseOutOfReach(vts: RunningProcess | null): void {
  if (vts?.isOutOfReach) throw new ActionFailure(runsAsAdministrator, { code: 'VTS_OUT_OF_REACH' })
}

const runsAsAdministrator = {
  zh: 'VTube Studio 正以管理员身份运行，启动器无法操作它。请关闭 VTube Studio，再以普通方式（不使用管理员权限）启动',
  en: 'VTube Studio runs as administrator, where the launcher cannot reach it. Close it and start it without administrator rights',
  ja: 'VTube Studio が管理者として実行されているため、ランチャーから操作できません。VTube Studio を終了し、管理者権限なしで起動してください',
}
