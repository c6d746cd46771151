; Installs the program for one user. Compiled twice: first with BUILD_UNINSTALLER, since an uninstaller must be signed
; before it is packed, then as the installer. `installer.ts` defines the values in capitals.

Unicode true
Target amd64-unicode
RequestExecutionLevel user
ManifestDPIAware true
ManifestSupportedOS Win10
!if ${COMPRESSION} == "none"
  SetCompress off
!else
  ; A dictionary this large finds what the programs have in common
  SetCompressor /SOLID lzma
  SetCompressorDictSize 128
!endif

; Don't let the user skip a file: the version would be incomplete, but count as installed
AllowSkipFiles off

!define APP_FILENAME "${PRODUCT_NAME}"
!define APP_EXECUTABLE_FILENAME "${PRODUCT_NAME}.exe"
!define UNINSTALLER_FILENAME "Uninstall ${PRODUCT_NAME}.exe"
!define UNINSTALL_REGISTRY_KEY "Software\Microsoft\Windows\CurrentVersion\Uninstall\${APP_ID}"
!define INSTALL_REGISTRY_KEY "Software\${APP_ID}"

Name "${PRODUCT_NAME}"
BrandingText "${PRODUCT_NAME} ${VERSION}"
OutFile "${OUT_FILE}"
InstallDir "$LOCALAPPDATA\Programs\${APP_FILENAME}"
InstallDirRegKey HKCU "${INSTALL_REGISTRY_KEY}" "InstallLocation"
VIProductVersion "${VERSION}.0"
VIAddVersionKey /LANG=0 "ProductName" "${PRODUCT_NAME}"
VIAddVersionKey /LANG=0 "ProductVersion" "${VERSION}"
VIAddVersionKey /LANG=0 "FileDescription" "${PRODUCT_NAME}"
VIAddVersionKey /LANG=0 "FileVersion" "${VERSION}"
VIAddVersionKey /LANG=0 "LegalCopyright" "${PRODUCT_NAME}"

!include LogicLib.nsh
!include FileFunc.nsh
!include TextFunc.nsh
!include WordFunc.nsh
!include WinVer.nsh
!include Win\COM.nsh
!include MUI2.nsh

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_WELCOMEFINISHPAGE_BITMAP "side.bmp"
!define MUI_ABORTWARNING
!ifdef BUILD_UNINSTALLER
  Var isUpdated ; 1 when an installer runs this uninstaller before it installs a newer version
  !insertmacro MUI_UNPAGE_CONFIRM
  !insertmacro MUI_UNPAGE_INSTFILES
!else
  !insertmacro MUI_PAGE_DIRECTORY
  !insertmacro MUI_PAGE_INSTFILES
  !define MUI_FINISHPAGE_RUN "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  !insertmacro MUI_PAGE_FINISH
!endif
!if ${EDITION} == "global"
  !insertmacro MUI_LANGUAGE "English"
  !insertmacro MUI_LANGUAGE "Japanese"
!endif
!insertmacro MUI_LANGUAGE "SimpChinese"

!ifdef BUILD_UNINSTALLER
  !define UN "un."
!else
  !define UN ""
!endif

!include "installed-files.nsh"
!include "${INSTALLER_INCLUDE}"

!ifdef BUILD_UNINSTALLER

!uninstfinalize 'cp "%1" "${UNINSTALLER_OUT_FILE}"' = 0

Section
  WriteUninstaller "$TEMP\uninstaller.exe"
SectionEnd

Function un.onInit
  SetShellVarContext current
  StrCpy $isUpdated 0
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "--updated" $1
  ${IfNot} ${Errors}
    StrCpy $isUpdated 1
  ${EndIf}
FunctionEnd

Section Uninstall
  !insertmacro customCheckAppRunning
  Call un.removeFiles
  ${If} $isUpdated = 0
    Call un.tvrRemoveDeadStartupEntries
    ; Only remove the registration if the registered program is gone: this may be a copy of it
    ReadRegStr $0 HKCU "${UNINSTALL_REGISTRY_KEY}" "UninstallString"
    ${WordFind2X} $0 '"' '"' "+1" $0
    ${tvrIsGone} $0 $0
    ${If} $0 = 0
      Return
    ${EndIf}
    Delete "$SMPROGRAMS\${PRODUCT_NAME}.lnk"
    Delete "$DESKTOP\${PRODUCT_NAME}.lnk"
    DeleteRegKey HKCU "${UNINSTALL_REGISTRY_KEY}"
    DeleteRegKey HKCU "${INSTALL_REGISTRY_KEY}"
  ${EndIf}
  !insertmacro customUnInstall
SectionEnd

; Deletes the program's files. Retries, since a program that has just ended may lock its file for a moment. The
; uninstaller is the last file on its list, so it stays if another one does.
Function un.removeFiles
  SetOutPath $TEMP
  StrCpy $2 0
  ${Do}
    Call un.readFileLists
    ${If} $entryInUse == ""
      StrCpy $fromFolder $INSTDIR
      ${forEachEntry} removeEntry
    ${EndIf}
    ${If} $entryInUse == ""
      ${Break}
    ${EndIf}
    IntOp $2 $2 + 1
    ${If} $2 < 20
      Sleep 500
    ${ElseIf} $isUpdated = 1
      ; The installer that started this uninstaller asks the user
      !insertmacro tvrEnd
    ${ElseIf} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(tvrFilesRemain)" /SD IDCANCEL IDCANCEL`
      !insertmacro tvrEnd
    ${EndIf}
  ${Loop}
  ; Left by an interrupted update
  StrCpy $fromFolder "$INSTDIR\.old"
  ${forEachEntry} deleteEntry
  RMDir "$INSTDIR\.old"
  ${If} $isUpdated = 0
    RMDir /r "$INSTDIR\.new"
  ${EndIf}
  Delete "$INSTDIR\.tvr-*-uninstaller-*"
  Delete "$INSTDIR\${FILE_LIST_NAME}"
  ${removeIfEmpty} "$INSTDIR\resources"
  ${removeIfEmpty} $INSTDIR
FunctionEnd

Function un.removeEntry
  ${If} $entry == "${FILE_LIST_NAME}"
    Return
  ${EndIf}
  Call un.deleteEntry
  StrCpy $0 $entry 1 -1
  ${If} $0 != "\"
    ${isDeleted} "$INSTDIR\$entry" $0
    ${If} $0 = 0
      StrCpy $entryInUse "$INSTDIR\$entry"
    ${EndIf}
  ${EndIf}
FunctionEnd

!else

Function .onInit
  SetShellVarContext current
  ${IfNot} ${AtLeastWin10}
    MessageBox MB_OK|MB_ICONSTOP "$(tvrWindowsTooOld)" /SD IDOK
    !insertmacro tvrEnd
  ${EndIf}
  ; Allow one installer at a time
  System::Call 'kernel32::CreateMutexW(p 0, i 0, w "${APP_ID}.installer") p .r0 ?e'
  Pop $0
  ${If} $0 = 183 ; another installer runs
    ; Every page of the installer adds a blank to the window's title
    FindWindow $0 "#32770" "$(^SetupCaption) "
    System::Call 'user32::SetForegroundWindow(p r0)'
    !insertmacro tvrEnd
  ${EndIf}
  Call findMovedProgram
FunctionEnd

; Proposes the folder of the launcher that ran last, if the user has moved or renamed the registered folder.
Function findMovedProgram
  ReadRegStr $0 HKCU "${INSTALL_REGISTRY_KEY}" "InstallLocation"
  ReadRegStr $1 HKCU "${LAST_LAUNCHER_KEY}" "ExePath"
  ${GetParent} $1 $1
  ${If} $INSTDIR == $0
  ${AndIfNot} ${FileExists} "$0\${APP_EXECUTABLE_FILENAME}"
  ${AndIf} ${FileExists} "$1\${UNINSTALLER_FILENAME}"
    StrCpy $INSTDIR $1
  ${EndIf}
FunctionEnd

Function .onInstFailed
  SetOutPath $TEMP
  RMDir /r "$INSTDIR\.new"
FunctionEnd

Section
  !insertmacro customCheckAppRunning
  ; Left by an interrupted update
  RMDir /r "$INSTDIR\.new"
  Call readFileLists
  Call removeOldFiles
  SetOutPath "$INSTDIR\.new"
  File /r "${APPLICATION}/*.*"
  File "/oname=${UNINSTALLER_FILENAME}" "${UNINSTALLER_OUT_FILE}"
  SetOutPath $TEMP
  Call findEarlierVersion
  Call putInPlace
  Call removeEarlierVersion
  RMDir /r "$INSTDIR\.new"
  Call registerInstallation
  !insertmacro customInstall
SectionEnd

Var earlierUninstaller
Var earlierFolder ; folder of the registered version; empty when there is none

Function findEarlierVersion
  ReadRegStr $0 HKCU "${UNINSTALL_REGISTRY_KEY}" "UninstallString"
  ${WordFind2X} $0 '"' '"' "+1" $earlierUninstaller
  ${If} $0 != ""
  ${AndIf} ${FileExists} $earlierUninstaller
    ${GetParent} $earlierUninstaller $earlierFolder
  ${EndIf}
FunctionEnd

; Deletes the program's empty folders in FOLDER.
!macro removeFolders FOLDER
  StrCpy $fromFolder "${FOLDER}"
  ${forEachEntry} removeFolder
  ${removeIfEmpty} "${FOLDER}"
!macroend
!define removeFolders "!insertmacro removeFolders"

Var toFolder

!macro moveFiles FROM TO
  StrCpy $fromFolder "${FROM}"
  StrCpy $toFolder "${TO}"
  ${forEachEntry} moveEntry
!macroend
!define moveFiles "!insertmacro moveFiles"

; Replaces the installed version by the new one, which is completely unpacked in `.new`.
Function putInPlace
  ${Do}
    ${If} $earlierFolder != ""
      ; The user may have started the launcher again while the files were unpacked
      ${tvrStop} "launcher"
      ${tvrStop} "backend,vfs"
    ${EndIf}
    Call readFileLists
    ${If} $entryInUse == ""
      Call replaceFiles
    ${EndIf}
    ${If} $entryInUse == ""
      ${Break}
    ${EndIf}
    ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(tvrFilesInUse)" /SD IDCANCEL IDCANCEL`
      RMDir /r "$INSTDIR\.new"
      ${removeFolders} "$INSTDIR\.old"
      !insertmacro tvrEnd
    ${EndIf}
  ${Loop}
  Call removeOldFiles
  ${removeFolders} $INSTDIR
  Delete "$INSTDIR\.tvr-*-uninstaller-*"
FunctionEnd

; Moves the old files to `.old` and the new ones to $INSTDIR. Moves all back if a file is in use.
Function replaceFiles
  ${moveFiles} "$INSTDIR" "$INSTDIR\.old"
  ${If} $entryInUse == ""
    ${moveFiles} "$INSTDIR\.new" "$INSTDIR"
    ${If} $entryInUse == ""
      Return
    ${EndIf}
    Push $entryInUse
    ${moveFiles} "$INSTDIR" "$INSTDIR\.new"
  ${Else}
    Push $entryInUse
  ${EndIf}
  ${moveFiles} "$INSTDIR\.old" "$INSTDIR"
  Pop $entryInUse
FunctionEnd

Function removeOldFiles
  StrCpy $fromFolder "$INSTDIR\.old"
  ${forEachEntry} deleteEntry
  RMDir "$INSTDIR\.old"
FunctionEnd

; Moves the file $entry from $fromFolder to $toFolder. Skips folders, since other programs may have them open.
Function moveEntry
  StrCpy $0 "$fromFolder\$entry"
  StrCpy $1 $entry 1 -1
  ${If} $1 == "\"
  ${OrIfNot} ${FileExists} $0
    Return
  ${EndIf}
  ${GetParent} "$toFolder\$entry" $1
  CreateDirectory $1
  ; Retry: a virus scanner may lock a new file for a moment, and so may a program that has just ended
  StrCpy $2 0
  ${Do}
    ClearErrors
    Rename $0 "$toFolder\$entry"
    ${IfNot} ${Errors}
      Return
    ${EndIf}
    Sleep 300
    IntOp $2 $2 + 1
  ${LoopUntil} $2 = 10
  StrCpy $entryInUse $0
FunctionEnd

; Runs the uninstaller of a version in another folder. A folder with `.new` in it is the one that was just updated.
Function removeEarlierVersion
  ${If} $earlierFolder == ""
  ${OrIf} ${FileExists} "$earlierFolder\.new"
    Return
  ${EndIf}
  ; A copy can delete the uninstaller's own folder, too
  CopyFiles /SILENT $earlierUninstaller "$PLUGINSDIR\earlier-uninstaller.exe"
  ${Do}
    StrCpy $0 "error"
    ExecWait '"$PLUGINSDIR\earlier-uninstaller.exe" /S --updated _?=$earlierFolder' $0
    ${If} $0 == 0
      Return
    ${EndIf}
  ${LoopWhile} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(tvrEarlierVersionRemains)" /SD IDCANCEL IDRETRY`
FunctionEnd

; Registers the program and creates its shortcuts. An update doesn't restore a desktop shortcut that the user has
; deleted.
Function registerInstallation
  SetOutPath $INSTDIR
  CreateShortCut "$SMPROGRAMS\${PRODUCT_NAME}.lnk" "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  ${If} $earlierFolder == ""
  ${OrIf} ${FileExists} "$DESKTOP\${PRODUCT_NAME}.lnk"
    CreateShortCut "$DESKTOP\${PRODUCT_NAME}.lnk" "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  ${EndIf}
  WriteRegStr HKCU "${INSTALL_REGISTRY_KEY}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${UNINSTALL_REGISTRY_KEY}" "DisplayName" "${PRODUCT_NAME}"
  WriteRegStr HKCU "${UNINSTALL_REGISTRY_KEY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${UNINSTALL_REGISTRY_KEY}" "DisplayIcon" "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  WriteRegStr HKCU "${UNINSTALL_REGISTRY_KEY}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${UNINSTALL_REGISTRY_KEY}" "UninstallString" '"$INSTDIR\${UNINSTALLER_FILENAME}"'
  WriteRegStr HKCU "${UNINSTALL_REGISTRY_KEY}" "QuietUninstallString" '"$INSTDIR\${UNINSTALLER_FILENAME}" /S'
  WriteRegDWORD HKCU "${UNINSTALL_REGISTRY_KEY}" "NoModify" 1
  WriteRegDWORD HKCU "${UNINSTALL_REGISTRY_KEY}" "NoRepair" 1
  SectionGetSize 0 $0
  WriteRegDWORD HKCU "${UNINSTALL_REGISTRY_KEY}" "EstimatedSize" $0
FunctionEnd

!endif
