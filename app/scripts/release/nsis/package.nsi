; One program, installed for one user. Compiled twice: first with BUILD_UNINSTALLER, since an uninstaller can be signed
; only before it is packed, then as the installer. `installer.ts` gives the values in capitals.

Unicode true
Target amd64-unicode
RequestExecutionLevel user
ManifestDPIAware true
ManifestSupportedOS Win10
!if ${COMPRESSION} == "none"
  SetCompress off
!else
  ; the programs have most of their content in common, and this reaches from one to the next
  SetCompressor /SOLID lzma
  SetCompressorDictSize 128
!endif

; a version with a file left out would count as installed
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
!include MUI2.nsh

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_WELCOMEFINISHPAGE_BITMAP "side.bmp"
!define MUI_ABORTWARNING
!ifdef BUILD_UNINSTALLER
  Var isUpdated ; 1: an installer runs this uninstaller to make room for a newer version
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

Var entryInUse ; empty when all could go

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
  !insertmacro customUnInstall
  ${If} $isUpdated = 0
    Delete "$SMPROGRAMS\${PRODUCT_NAME}.lnk"
    Delete "$DESKTOP\${PRODUCT_NAME}.lnk"
    DeleteRegKey HKCU "${UNINSTALL_REGISTRY_KEY}"
    DeleteRegKey HKCU "${INSTALL_REGISTRY_KEY}"
  ${EndIf}
SectionEnd

; A program that has just ended may hold its file for a moment. Where something stays, the uninstaller stays too.
Function un.removeFiles
  SetOutPath $TEMP
  ${If} $isUpdated = 0
    RMDir /r "$INSTDIR\.new"
  ${EndIf}
  StrCpy $2 0
  ${Do}
    Call un.removeEntries
    ${If} $entryInUse == ""
      ${Break}
    ${EndIf}
    IntOp $2 $2 + 1
    ${If} $2 < 20
      Sleep 500
    ${ElseIf} $isUpdated = 1
      ; the installer that started this replaces what it can
      Return
    ${ElseIf} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(tvrFilesRemain)" /SD IDCANCEL IDCANCEL`
      !insertmacro tvrEnd
    ${EndIf}
  ${Loop}
  Delete "$INSTDIR\${UNINSTALLER_FILENAME}"
  RMDir "$INSTDIR"
FunctionEnd

; Everything but what a user may have put there: live presets can have many gigabytes. A newer version waits in `.new`.
Function un.removeEntries
  StrCpy $entryInUse ""
  FindFirst $0 $1 "$INSTDIR\*.*"
  ${While} $1 != ""
    ${Select} $1
      ${Case5} "." ".." ".new" "TavrinLivePresets" "live_preset_data"
      ${Case} "${UNINSTALLER_FILENAME}"
      ${CaseElse}
        ${If} ${FileExists} "$INSTDIR\$1\*.*"
          RMDir /r "$INSTDIR\$1"
        ${Else}
          Delete "$INSTDIR\$1"
        ${EndIf}
        ${If} ${FileExists} "$INSTDIR\$1"
          StrCpy $entryInUse "$INSTDIR\$1"
        ${EndIf}
    ${EndSelect}
    FindNext $0 $1
  ${EndWhile}
  FindClose $0
FunctionEnd

!else

Function .onInit
  SetShellVarContext current
  ; two installers would write into each other's folder
  System::Call 'kernel32::CreateMutexW(p 0, i 0, w "${APP_ID}.installer") p .r0 ?e'
  Pop $0
  ${If} $0 = 183 ; it exists already
    ; each page adds a blank to the title
    FindWindow $0 "#32770" "$(^SetupCaption) "
    System::Call 'user32::SetForegroundWindow(p r0)'
    !insertmacro tvrEnd
  ${EndIf}
FunctionEnd

Function .onInstFailed
  SetOutPath $TEMP
  RMDir /r "$INSTDIR\.new"
FunctionEnd

Section
  !insertmacro customCheckAppRunning
  RMDir /r "$INSTDIR\.new"
  SetOutPath "$INSTDIR\.new"
  File /r "${APPLICATION}/*.*"
  File "/oname=${UNINSTALLER_FILENAME}" "${UNINSTALLER_OUT_FILE}"
  SetOutPath $TEMP
  Call findEarlierVersion
  Call putInPlace
  Call removeEarlierVersion
  RMDir "$INSTDIR\.new"
  Call registerInstallation
  !insertmacro customInstall
SectionEnd

Var earlierUninstaller
Var earlierFolder ; empty when no version is registered

Function findEarlierVersion
  ReadRegStr $0 HKCU "${UNINSTALL_REGISTRY_KEY}" "UninstallString"
  ${WordFind2X} $0 '"' '"' "+1" $earlierUninstaller
  ${If} $0 != ""
  ${AndIf} ${FileExists} $earlierUninstaller
    ${GetParent} $earlierUninstaller $earlierFolder
  ${EndIf}
FunctionEnd

!macro moveEntries FROM TO
  StrCpy $R0 "${FROM}"
  StrCpy $R1 "${TO}"
  Call moveEntries
!macroend
!define moveEntries "!insertmacro moveEntries"

; Both versions lie there whole until the new one stands in its place. Where a file is in use, all go back.
Function putInPlace
  ${Do}
    ${If} $earlierFolder != ""
      ; unpacking takes a while, and the user may have started the launcher again
      ${tvrStop} "launcher"
      ${tvrStop} "backend,vfs"
    ${EndIf}
    RMDir /r "$INSTDIR\.old"
    ${moveEntries} "$INSTDIR" "$INSTDIR\.old"
    ${If} $entryInUse == ""
      ${moveEntries} "$INSTDIR\.new" "$INSTDIR"
      ${If} $entryInUse == ""
        ${Break}
      ${EndIf}
      Push $entryInUse
      ${moveEntries} "$INSTDIR" "$INSTDIR\.new"
    ${Else}
      Push $entryInUse
    ${EndIf}
    ${moveEntries} "$INSTDIR\.old" "$INSTDIR"
    Pop $entryInUse
    ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(tvrFilesInUse)" /SD IDCANCEL IDCANCEL`
      RMDir /r "$INSTDIR\.new"
      RMDir "$INSTDIR\.old"
      !insertmacro tvrEnd
    ${EndIf}
  ${Loop}
  ${If} $earlierFolder != $INSTDIR
    ; what else lay there was never ours
    StrCpy $R2 "where free"
    ${moveEntries} "$INSTDIR\.old" "$INSTDIR"
  ${EndIf}
  RMDir /r "$INSTDIR\.old"
FunctionEnd

; Moves what lies in $R0 to $R1, but for what a user may have put there, up to the first entry that refuses.
Function moveEntries
  StrCpy $entryInUse ""
  CreateDirectory $R1
  FindFirst $0 $1 "$R0\*.*"
  ${While} $1 != ""
    ${Select} $1
      ${Case5} "." ".." ".new" "TavrinLivePresets" "live_preset_data"
      ${Case} ".old"
      ${CaseElse}
        ${If} $R2 != "where free"
        ${OrIfNot} ${FileExists} "$R1\$1"
          Call moveEntry
        ${EndIf}
    ${EndSelect}
    ${If} $entryInUse != ""
      ${Break}
    ${EndIf}
    FindNext $0 $1
  ${EndWhile}
  FindClose $0
FunctionEnd

Function moveEntry
  ClearErrors
  Rename "$R0\$1" "$R1\$1"
  ${IfNot} ${Errors}
    Return
  ${EndIf}
  ${If} ${FileExists} "$R0\$1\*.*"
    ; a folder that somebody has open stays, but its files can go
    Push $0
    Push $1
    Push $R0
    Push $R1
    StrCpy $R0 "$R0\$1"
    StrCpy $R1 "$R1\$1"
    Call moveEntries
    RMDir $R0
    Pop $R1
    Pop $R0
    Pop $1
    Pop $0
    Return
  ${EndIf}
  ; a virus scanner may hold a new file for a moment, and a program its own that has just ended
  StrCpy $2 0
  ${Do}
    Sleep 300
    ClearErrors
    Rename "$R0\$1" "$R1\$1"
    ${IfNot} ${Errors}
      Return
    ${EndIf}
    IntOp $2 $2 + 1
  ${LoopUntil} $2 = 10
  StrCpy $entryInUse "$R0\$1"
FunctionEnd

; One in another folder has its own uninstaller. In this folder stands the new version by now, and `.new` tells which it is,
; by whatever name the folder was registered.
Function removeEarlierVersion
  ${If} $earlierFolder != ""
  ${AndIfNot} ${FileExists} "$earlierFolder\.new"
    ; from here it can remove its own folder too
    CopyFiles /SILENT $earlierUninstaller "$PLUGINSDIR\earlier-uninstaller.exe"
    ExecWait '"$PLUGINSDIR\earlier-uninstaller.exe" /S --updated _?=$earlierFolder'
  ${EndIf}
FunctionEnd

; A shortcut that the user has removed does not come back with an update.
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
