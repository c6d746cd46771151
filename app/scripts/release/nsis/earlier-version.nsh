; Handles folders and registry entries of earlier installations.

!ifdef BUILD_UNINSTALLER

; Ends the uninstaller unless its folder has the program's name or contains the program: the folder comes from the
; command line.
Function un.tvrRequireOwnFolder
  ${GetFileName} "$INSTDIR" $0
  ${If} $0 != "${APP_FILENAME}"
  ${AndIfNot} ${FileExists} "$INSTDIR\${UNINSTALLER_FILENAME}"
    MessageBox MB_OK|MB_ICONSTOP "${TEXT_UNSAFE_UNINSTALL_FOLDER}" /SD IDOK
    !insertmacro tvrEnd
  ${EndIf}
FunctionEnd

; Copies the backend to a temporary folder, since the installed one is deleted. Prefers the installer's copy: an earlier
; backend may not know these commands.
Function un.tvrUnpackCleanup
  InitPluginsDir
  StrCpy $tvrTools $PLUGINSDIR
  ${If} $isUpdated = 1
  ${AndIf} ${FileExists} "$EXEDIR\cleanup.exe"
    StrCpy $tvrTools $EXEDIR
  ${Else}
    CopyFiles /SILENT "$INSTDIR\resources\backend\backend.exe" "$PLUGINSDIR\cleanup.exe"
    CopyFiles /SILENT "$INSTDIR\node_modules" "$PLUGINSDIR"
  ${EndIf}
FunctionEnd

!ifndef TVR_SILENT_RETRY
  !define TVR_SILENT_RETRY IDCANCEL
!endif

; Has the backend remove its autostart entry before its files are deleted. A damaged or blocked backend can't do it:
; after a retry, goes on if none of its programs runs. `un.tvrRemoveDeadStartupEntries` then removes the entry.
Function un.tvrRemoveStartupEntry
  StrCpy $2 "first try"
  ${Do}
    ${IfNot} ${FileExists} "$INSTDIR\resources\backend\backend.exe"
      ${Break}
    ${EndIf}
    ReadRegStr $0 HKCU "SOFTWARE\Tavrin\VTubeStudio" "VirtualDrive"
    ${If} $0 == ""
      StrCpy $0 "X"
    ${EndIf}
    ${tvrMakeArgument} $0
    ${tvrRun} '"$INSTDIR\resources\backend\backend.exe" runtime-unregister-autostart --owner_root "$INSTDIR\resources" --stop_runtime --mount "$0"'
    ${WordReplace} $tvrOutput '"success": true' "" "+" $1
    ${If} $tvrOutput != $1
      ${Break}
    ${EndIf}
    ${If} $2 != "first try"
      StrCpy $tvrStillRunning 0
      ${tvrFindRunning} "backend.exe"
      ${tvrFindRunning} "DokanVFS.exe"
      ${If} $tvrStillRunning == 0
        ${Break}
      ${EndIf}
    ${EndIf}
    ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "${TEXT_UNREGISTER_FAILURE}" /SD ${TVR_SILENT_RETRY} IDCANCEL`
      !insertmacro tvrEnd
    ${EndIf}
    StrCpy $2 "retry"
  ${Loop}
FunctionEnd

; Sets RESULT to 1 when a registered program no longer exists, or is this one under an earlier drive letter.
!macro tvrIsGone PROGRAM RESULT
  Push "${PROGRAM}"
  Call un.tvrIsGone
  Pop ${RESULT}
!macroend
!define tvrIsGone "!insertmacro tvrIsGone"

Function un.tvrIsGone
  System::Store S
  Pop $0
  ${isDeleted} $0 $1
  StrCpy $2 "$INSTDIR\" "" 1
  StrLen $3 $2
  StrCpy $4 $0 $3 1
  StrCpy $5 $0 1
  StrCpy $6 $INSTDIR 1
  ${If} $4 == $2
  ${AndIf} $5 != $6
  ${AndIfNot} ${FileExists} $0
  ${OrIf} $0 == ""
    StrCpy $1 1
  ${EndIf}
  Push $1
  System::Store L
FunctionEnd

; Sets RESULT to the program that a shortcut starts; empty when it can't be read.
!macro tvrReadShortcut FILE RESULT
  Push "${FILE}"
  Call un.tvrReadShortcut
  Pop ${RESULT}
!macroend
!define tvrReadShortcut "!insertmacro tvrReadShortcut"

Function un.tvrReadShortcut
  System::Store S
  Pop $0
  StrCpy $5 ""
  !insertmacro ComHlpr_CreateInProcInstance ${CLSID_ShellLink} ${IID_IShellLink} r1 ""
  ${If} $1 P<> 0
    ${IUnknown::QueryInterface} $1 '("${IID_IPersistFile}", .r2)'
    ${If} $2 P<> 0
      ${IPersistFile::Load} $2 '(r0, ${STGM_READ}) .r3'
      ${If} $3 = 0
        ${IShellLink::GetPath} $1 '(.r5, ${NSIS_MAX_STRLEN}, 0, 4)'
      ${EndIf}
      ${IUnknown::Release} $2 ""
    ${EndIf}
    ${IUnknown::Release} $1 ""
  ${EndIf}
  Push $5
  System::Store L
FunctionEnd

!define RUN_KEY "Software\Microsoft\Windows\CurrentVersion\Run"
!define STARTUP_ENTRY "QuorelModelRuntime"

; Removes autostart entries whose program no longer exists, in case the backend could not do it.
Function un.tvrRemoveDeadStartupEntries
  ReadRegStr $0 HKCU "${RUN_KEY}" "${STARTUP_ENTRY}"
  ExpandEnvStrings $0 $0
  ${WordReplace} $0 '"' "" "+" $0
  ${WordFind} $0 ".exe" "+1{" $1
  ${tvrIsGone} "$1.exe" $1
  ${If} $0 != ""
  ${AndIf} $1 = 1
    DeleteRegValue HKCU "${RUN_KEY}" "${STARTUP_ENTRY}"
  ${EndIf}
  ${tvrReadShortcut} "$SMSTARTUP\${STARTUP_ENTRY}.lnk" $0
  ${tvrIsGone} $0 $1
  ${If} $0 != ""
  ${AndIf} $1 = 1
    Delete "$SMSTARTUP\${STARTUP_ENTRY}.lnk"
  ${EndIf}
FunctionEnd

!else

; Appends the program's name to the folder that the user has chosen, unless it ends with it. A renamed folder of the
; program stays as it is.
Function tvrMakeOwnFolder
  ${GetFileName} "$INSTDIR" $0
  ${If} $INSTDIR != ""
  ${AndIf} $0 != "${APP_FILENAME}"
  ${AndIfNot} ${FileExists} "$INSTDIR\${UNINSTALLER_FILENAME}"
    StrCpy $1 $INSTDIR 1 -1
    ${If} $1 == "\"
      StrCpy $INSTDIR $INSTDIR -1
    ${EndIf}
    StrCpy $INSTDIR "$INSTDIR\${APP_FILENAME}"
  ${EndIf}
  ${If} $INSTDIR == ""
    MessageBox MB_OK|MB_ICONSTOP "${TEXT_UNSAFE_INSTALL_FOLDER}" /SD IDOK
    !insertmacro tvrEnd
  ${EndIf}
  ; If an update is given a subfolder of the installation, use the installation's folder
  ReadRegStr $0 HKCU "${INSTALL_REGISTRY_KEY}" "InstallLocation"
  StrLen $1 "$0\"
  StrCpy $2 $INSTDIR $1
  ${If} $2 == "$0\"
  ${AndIf} ${FileExists} "$0\${UNINSTALLER_FILENAME}"
    StrCpy $INSTDIR $0
  ${EndIf}
FunctionEnd

Function tvrUnpackCleanup
  InitPluginsDir
  StrCpy $tvrTools $PLUGINSDIR
  File "/oname=$PLUGINSDIR\cleanup.exe" "${APPLICATION}/resources/backend/backend.exe"
  File "/oname=$PLUGINSDIR\tvr-safe-uninstaller.exe" "${UNINSTALLER_OUT_FILE}"
  SetOutPath "$PLUGINSDIR\node_modules"
  File /r "${APPLICATION}/node_modules/*.*"
  SetOutPath $TEMP
FunctionEnd

; Replaces the registered uninstaller by this version's before `package.nsi` runs it: earlier ones ended all programs of
; the same name.
Function tvrPrepareEarlierUninstaller
  ReadRegStr $0 HKCU "${UNINSTALL_REGISTRY_KEY}" "UninstallString"
  ${If} $0 == ""
    Return
  ${EndIf}
  ClearErrors
  ${WordFind2X} $0 '"' '"' "E+1" $1
  ${If} ${Errors}
    ${tvrContinueOrEnd} "${TEXT_MIGRATION_FAILURE}"
  ${Else}
    ${isDeleted} $1 $2
    ${If} $2 = 0
      ReadRegStr $2 HKCU "${INSTALL_REGISTRY_KEY}" "InstallLocation"
      ${If} $2 == ""
        ${GetParent} $1 $2
      ${EndIf}
      ${tvrMakeArgument} $2
      ${tvrCleanup} replace-uninstaller '-InstallDir "$2" -SafeUninstaller "$PLUGINSDIR\tvr-safe-uninstaller.exe" -UninstallerPath "$1"'
      ${If} $tvrExitCode == 0
        Return
      ${EndIf}
      ${tvrContinueOrEnd} "${TEXT_MIGRATION_FAILURE}"
    ${EndIf}
  ${EndIf}
  DetailPrint "Removing stale launcher uninstall registration before forced install..."
  DeleteRegKey HKCU "${UNINSTALL_REGISTRY_KEY}"
  DeleteRegKey HKCU "${INSTALL_REGISTRY_KEY}"
FunctionEnd

!endif
