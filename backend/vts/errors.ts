/*
 * Turns what goes wrong with VTube Studio into failures with a text in three languages and, for
 * some, a `reason` that code can test. A refusal gets its text from its error code through
 * `refusalText`, while connection failures share one text and differ by reason or class. The
 * shared texts are declared before the table of codes because the table reads them while the
 * module loads.
 */
import { ActionFailure, type FailureText, type Text } from '../failures.ts'

/** VTube Studio refused a request. Its own error message is in free English and only goes to the log. */
export class VtsRefusal extends ActionFailure {
  readonly errorID: number

  /**
   * The user sees the text chosen by the code, so an unfamiliar `message` never decides what is
   * shown.
   */
  constructor(errorID: number, message: string) {
    super(refusalText(errorID), { errorID }, message)
    this.errorID = errorID
  }
}

/** VTube Studio is not running, or has not answered in time. The request may have taken effect all the same. */
export class ConnectionLost extends ActionFailure {
  /**
   * Only the reason can be replaced; the three translations stay those of `connectionLost`. The
   * default is read when an instance is created, which is why `texts` may be declared further
   * down.
   */
  constructor(message: string, reason: string = texts.connectionLost.reason) {
    super({ ...texts.connectionLost, reason }, {}, message)
  }
}

/** VTube Studio accepts no connection: it is closed, is still starting, or its API is off. */
export class ApiClosed extends ConnectionLost {
  /**
   * As a subclass, this is also caught by checks for `ConnectionLost`. Code that needs to tell the
   * two apart can use the reason `api_closed`.
   */
  constructor(message: string) {
    super(message, 'api_closed')
  }
}

/** The launcher itself has closed the session, so a retry is useless. */
export class SessionClosed extends ConnectionLost {}

/**
 * `satisfies` checks each entry against `FailureText`, while `as const` keeps the exact keys and
 * reasons in the type, so a misspelt `texts.noModel` does not compile.
 */
export const texts = {
  connectionLost: {
    reason: 'connection',
    zh: 'VTube Studio 未连接或没有及时回应',
    en: 'VTube Studio connection lost or timed out',
    ja: 'VTube Studio との接続が切れたか、応答が間に合いませんでした',
  },
  noModel: {
    reason: 'no_model',
    zh: '当前没有加载模型',
    en: 'No model loaded',
    ja: 'モデルが読み込まれていません',
  },
  permissionAsked: {
    reason: 'permission_asked',
    zh: '请在 VTube Studio 的提示窗口中点击“允许”',
    en: 'VTube Studio is asking for your permission: click "Allow" there',
    ja: 'VTube Studio が許可を求めています。「許可」をクリックしてください',
  },
  permissionRefused: {
    reason: 'permission_refused',
    zh: 'VTube Studio 中已拒绝本启动器的插件权限。请从启动器重新启动模型或重新进入中控面板，并点击“允许”',
    en: 'The launcher was denied plugin access in VTube Studio. Open the control panel again and click "Allow"',
    ja: 'VTube Studio でランチャーのプラグインアクセスが拒否されています。コントロールパネルを開き直し、「許可」をクリックしてください',
  },
} as const satisfies Record<string, FailureText>

/**
 * This text and the ones below have no `reason`: they inform the user, but code can tell such
 * refusals apart only by `errorID`.
 */
const windowsOpen: Text = {
  zh: 'VTube Studio 中有打开的设置或提示窗口，请先关闭',
  en: 'Close the open settings or dialogs in VTube Studio first',
  ja: '先に VTube Studio で開いている設定やダイアログを閉じてください',
}
const modelUnknown: Text = {
  zh: 'VTube Studio 未找到模型（新模型在重启 VTube Studio 后才会出现）',
  en: 'VTube Studio does not list this model. A new one appears after VTube Studio has been restarted',
  ja: 'VTube Studio の一覧にこのモデルがありません。新しいモデルは VTube Studio の再起動後に表示されます',
}
/**
 * Advises waiting as well as closing windows, unlike `windowsOpen`, which names open windows as
 * the only cause.
 */
const modelBusy: Text = {
  zh: 'VTube Studio 暂时无法切换模型。请关闭其中打开的窗口，或稍后再试',
  en: 'VTube Studio cannot change the model now. Close its open windows, or try again in a moment',
  ja: 'VTube Studio は今モデルを切り替えられません。開いているウィンドウを閉じるか、少し待ってからもう一度お試しください',
}
const tooOld: Text = {
  zh: 'VTube Studio 版本不支持此功能，请更新',
  en: 'This version of VTube Studio cannot do that; please update it',
  ja: 'このバージョンの VTube Studio は対応していません。更新してください',
}
const hotkeyBusy: Text = {
  zh: '快捷键触发过快，请稍后再试',
  en: 'Shortcuts were triggered too quickly; try again',
  ja: 'ショートカットの実行が速すぎます。もう一度お試しください',
}
const hotkeyFailed: Text = {
  zh: 'VTube Studio 未能执行该快捷键',
  en: 'VTube Studio could not run this shortcut',
  ja: 'VTube Studio はこのショートカットを実行できませんでした',
}
const badValue: Text = {
  zh: 'VTube Studio 不接受该数值',
  en: 'VTube Studio does not accept this value',
  ja: 'VTube Studio はこの値を受け付けません',
}

/**
 * Codes that share an entry also share its reason: 201, 250, 300, 652 and 700 all give `no_model`,
 * and a test lists exactly these. Code 1 gives the reason `connection`, yet it arrives as a
 * `VtsRefusal`, so a check with `instanceof ConnectionLost` misses it; test the reason instead.
 * Codes without an entry are handled in `refusalText`.
 */
const byError: Readonly<Record<number, FailureText>> = {
  1: texts.connectionLost,
  7: tooOld,
  8: texts.permissionAsked,
  50: texts.permissionRefused,
  51: texts.permissionAsked,
  150: modelUnknown,
  151: modelUnknown,
  152: modelUnknown,
  153: modelBusy,
  154: modelBusy,
  200: hotkeyBusy,
  201: texts.noModel,
  202: {
    zh: 'VTube Studio 中没有此快捷键，可能需要重新加载模型',
    en: 'VTube Studio does not have this shortcut; the model may need a reload',
    ja: 'VTube Studio にこのショートカットがありません。モデルの再読み込みが必要な場合があります',
  },
  203: hotkeyBusy,
  204: {
    zh: '该快捷键所需的文件不存在',
    en: 'A file that this shortcut needs is missing',
    ja: 'このショートカットに必要なファイルがありません',
  },
  205: windowsOpen,
  206: hotkeyFailed,
  250: texts.noModel,
  300: texts.noModel,
  302: badValue,
  650: { zh: '表情文件名无效', en: 'This is not an expression file', ja: 'これは表情ファイルではありません' },
  651: { zh: '模型中没有此表情', en: 'The model does not have this expression', ja: 'モデルにこの表情がありません' },
  652: texts.noModel,
  700: texts.noModel,
  701: { zh: '当前模型没有物理效果', en: 'This model has no physics', ja: 'このモデルには物理演算がありません' },
  702: {
    zh: '物理效果正由其他插件控制',
    en: 'Another plugin controls the physics',
    ja: '別のプラグインが物理演算を制御しています',
  },
  750: { zh: '未指定挂件文件', en: 'No item file was given', ja: 'アイテムファイルが指定されていません' },
  751: {
    zh: 'VTube Studio 中没有此挂件',
    en: 'VTube Studio does not have this item',
    ja: 'VTube Studio にこのアイテムがありません',
  },
  753: windowsOpen,
  754: {
    zh: '场景中的挂件数量已达上限',
    en: 'The scene is full: no more items fit',
    ja: 'シーンがいっぱいで、これ以上アイテムを置けません',
  },
  755: badValue,
  757: badValue,
  800: {
    zh: 'VTube Studio 暂时无法移除挂件。请关闭其中打开的窗口，或稍后再试',
    en: 'VTube Studio cannot remove items now. Close its open windows, or try again in a moment',
    ja: 'VTube Studio は今アイテムを削除できません。開いているウィンドウを閉じるか、少し待ってからもう一度お試しください',
  },
  900: {
    zh: '场景中已没有此挂件',
    en: 'This item is no longer in the scene',
    ja: 'このアイテムはもうシーンにありません',
  },
  902: {
    zh: '该图层顺序已被占用',
    en: 'This layer is taken by another item',
    ja: 'このレイヤーは別のアイテムが使用しています',
  },
  903: windowsOpen,
  1050: {
    zh: '场景中已没有此挂件',
    en: 'This item is no longer in the scene',
    ja: 'このアイテムはもうシーンにありません',
  },
  1051: badValue,
  1054: badValue,
  1200: windowsOpen,
  1203: {
    zh: 'VTube Studio 无法读取该特效预设',
    en: 'VTube Studio cannot read this effect preset',
    ja: 'VTube Studio はこのエフェクトプリセットを読み取れません',
  },
  1204: badValue,
  1205: badValue,
  1206: {
    zh: 'VTube Studio 未允许受限特效',
    en: 'Restricted effects are not allowed in VTube Studio',
    ja: 'VTube Studio で制限付きエフェクトが許可されていません',
  },
}

/**
 * A code that the table lacks still gets a usable text. For example, 42 gives "VTube Studio
 * refused this, code 42" and no reason, so callers treat it as an ordinary refusal.
 */
export function refusalText(errorID: number): FailureText {
  return (
    byError[errorID] ?? {
      zh: `VTube Studio 拒绝了该操作，代码 ${errorID}`,
      en: `VTube Studio refused this, code ${errorID}`,
      ja: `VTube Studio がこの操作を拒否しました（コード ${errorID}）`,
    }
  )
}
