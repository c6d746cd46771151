import { isPictureOrVideo, isSound } from '../../shared/media-files.ts'

/**
 * What strangers put into a folder beside an asset's own files stays out of VTube Studio's folders: Windows would start some
 * of it at a double click, or look into it as soon as the folder is opened.
 */

/** To a Live2D model or item, or to an animation. */
export function belongsToFigure(file: string): boolean {
  return isPictureOrVideo(file) || isSound(file) || /\.(json|moc3|txt)$/i.test(file)
}

/** To a page that VTube Studio shows as an item. Nobody can list what pages are made of, so only what harms stays out. */
export function belongsToPage(file: string): boolean {
  const ending = /\.([^./]+)$/.exec(file)?.[1] ?? ''
  return !harmful.has(ending.toLowerCase()) && !/(^|\/)desktop\.ini$/i.test(file)
}

/** Scripts that end in `js` would run at a double click, too, but hardly a page does without them. */
const harmful: ReadonlySet<string> = new Set(
  [
    // programs
    'exe com scr pif cpl dll sys drv ocx msi msp mst msix msixbundle appx appxbundle appinstaller application appref-ms',
    // scripts
    'bat cmd ps1 ps2 ps1xml ps2xml psc1 psc2 psd1 psm1 vb vbs vbe jse ws wsf wsc wsh sct hta htc ahk py pyw pyc pyz jar jnlp',
    // what changes Windows, or opens as a drive
    'reg inf msc job gadget diagcab chm hlp theme themepack deskthemepack iso img vhd vhdx',
    // documents with programs inside
    'xll xlam xlsm docm dotm pptm ppam mdb ade adp',
    // what leads elsewhere, perhaps to a stranger's server for the picture of a file
    'lnk url website scf library-ms search-ms searchconnector-ms settingcontent-ms',
  ].flatMap(endings => endings.split(' ')),
)
