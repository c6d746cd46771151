; Folders and registrations of earlier installations.

!ifdef BUILD_UNINSTALLER

; The whole folder is going to be removed, so it must be the program's own.
Function un.tvrRequireOwnFolder
  ${GetFileName} "$INSTDIR" $0
  ${If} $0 != "${APP_FILENAME}"
    MessageBox MB_OK|MB_ICONSTOP "${TEXT_UNSAFE_UNINSTALL_FOLDER}" /SD IDOK
    !insertmacro tvrEnd
  ${EndIf}
FunctionEnd

; The installed backend is about to be removed, so a copy of it does the work. An installer brings its own: the backend
; of an earlier version may not know how.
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

; Windows must not start a program that is gone. The backend knows its own entry, so this comes before the files go.
Function un.tvrRemoveStartupEntry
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
    ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "${TEXT_UNREGISTER_FAILURE}" /SD IDCANCEL IDCANCEL`
      !insertmacro tvrEnd
    ${EndIf}
  ${Loop}
FunctionEnd

!else

; Any other folder that the user picks becomes the parent of the program's own.
Function tvrMakeOwnFolder
  ${GetFileName} "$INSTDIR" $0
  ${If} $INSTDIR != ""
  ${AndIf} $0 != "${APP_FILENAME}"
    StrCpy $1 $INSTDIR 1 -1
    ${If} $1 == "\"
      StrCpy $INSTDIR $INSTDIR -1
    ${EndIf}
    StrCpy $INSTDIR "$INSTDIR\${APP_FILENAME}"
  ${EndIf}
  ${GetFileName} "$INSTDIR" $0
  ${If} $0 != "${APP_FILENAME}"
    MessageBox MB_OK|MB_ICONSTOP "${TEXT_UNSAFE_INSTALL_FOLDER}" /SD IDOK
    !insertmacro tvrEnd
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

; Earlier uninstallers ended programs by their names. This package's own takes the place of the registered one, before
; `package.nsi` runs it.
Function tvrPrepareEarlierUninstaller
  ReadRegStr $0 HKCU "${UNINSTALL_REGISTRY_KEY}" "UninstallString"
  ${If} $0 == ""
    Return
  ${EndIf}
  ClearErrors
  ${WordFind2X} $0 '"' '"' "E+1" $1
  ${If} ${Errors}
    ${tvrContinueOrEnd} "${TEXT_MIGRATION_FAILURE}"
  ${ElseIf} ${FileExists} $1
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
  DetailPrint "Removing stale launcher uninstall registration before forced install..."
  DeleteRegKey HKCU "${UNINSTALL_REGISTRY_KEY}"
  DeleteRegKey HKCU "${INSTALL_REGISTRY_KEY}"
FunctionEnd

!endif
