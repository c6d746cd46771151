import { isImageOrVideo, isSound } from '../../shared/media-files.ts'

/**
 * Decides which files of an imported asset get into VTube Studio's folders. Strangers can put others beside them:
 * Windows runs some of these at a double click, or reads them as soon as the folder is opened.
 */

/** True for files that a Live2D model, a Live2D item or an animation can use, and for documents such as a licence. */
export function isModelOrItemFile(file: string): boolean {
  return isShownFile(file) || /\.(txt|md|pdf|rtf)$/i.test(file)
}

/** Like `isModelOrItemFile`, but false for texts, which VTube Studio doesn't show. */
export function isShownFile(file: string): boolean {
  return isImageOrVideo(file) || isSound(file) || /\.(json|moc3)$/i.test(file)
}

/**
 * True for files that a web page item may have. A page can need files of any kind, so only harmful ones are refused.
 */
export function isWebItemFile(file: string): boolean {
  const extension = /\.([^./]+)$/.exec(file)?.[1] ?? ''
  return !harmfulExtensions.has(extension.toLowerCase()) && !/(^|\/)desktop\.ini$/i.test(file)
}

/**
 * Extensions that are refused in web page items. `js` can also run at a double click, but hardly any page works without
 * it.
 */
const harmfulExtensions: ReadonlySet<string> = new Set(
  [
    // programs that Windows starts
    'exe com scr pif cpl dll sys drv ocx msi msp mst msix msixbundle appx appxbundle appinstaller application appref-ms',
    // scripts that Windows runs
    'bat cmd ps1 ps2 ps1xml ps2xml psc1 psc2 psd1 psm1 vb vbs vbe jse ws wsf wsc wsh sct hta htc ahk py pyw pyc pyz jar jnlp',
    // files that change Windows, or open as a drive
    'reg inf msc job gadget diagcab chm hlp theme themepack deskthemepack iso img vhd vhdx',
    // documents that can contain macros
    'xll xlam xlsm docm dotm pptm ppam mdb ade adp',
    // link elsewhere, perhaps to a stranger's server for the file's icon
    'lnk url website scf library-ms search-ms searchconnector-ms settingcontent-ms',
  ].flatMap(extensions => extensions.split(' ')),
)
