; Saves a running model runtime and closes the programs of this installation. Each is found by its full path, through the
; installer's mode of the backend program. By their names they are ended only after the user has agreed.

Var tvrTools ; folder with cleanup.exe
Var tvrMountLetter
Var tvrUserAppData
Var tvrVtsRoot
Var tvrSavedAt ; from when the models' settings are that remain; empty when that is not certain
Var tvrStillRunning ; 1: a program could not be closed

!macro tvrCleanup ACTION PARAMETERS
  ${tvrRun} '"$tvrTools\cleanup.exe" owned-process-cleanup -Action ${ACTION} ${PARAMETERS}'
!macroend
!define tvrCleanup "!insertmacro tvrCleanup"

!macro tvrStop KINDS
  ${tvrCleanup} stop '-InstallDir "$INSTDIR" -Kinds "${KINDS}" -VtsRoot "$tvrVtsRoot" -LauncherName "${APP_EXECUTABLE_FILENAME}"'
  ${If} $tvrExitCode != 0
    StrCpy $tvrStillRunning 1
  ${EndIf}
!macroend
!define tvrStop "!insertmacro tvrStop"

!macro tvrFindByName NAME
  StrCpy $5 "${NAME}"
  Call ${UN}tvrFindByName
!macroend
!define tvrFindByName "!insertmacro tvrFindByName"

!ifndef TVR_SILENT_ANSWER
  !define TVR_SILENT_ANSWER IDCANCEL
!endif

; OK goes on. Cancel ends everything here, and so does a silent run.
!macro tvrContinueOrEnd TEXT
  ${If} ${Cmd} `MessageBox MB_OKCANCEL|MB_ICONEXCLAMATION "${TEXT}" /SD ${TVR_SILENT_ANSWER} IDCANCEL`
    !insertmacro tvrEnd
  ${EndIf}
!macroend
!define tvrContinueOrEnd "!insertmacro tvrContinueOrEnd"

!macro tvrEnd
  SetErrorLevel 2
  Quit
!macroend

; What stands in the registry becomes one argument of a command line: it can neither end its quotes nor eat them.
!macro tvrMakeArgument VARIABLE
  ${WordReplace} "${VARIABLE}" '"' "" "+" ${VARIABLE}
  StrCpy $R9 "${VARIABLE}" 1 -1
  ${If} $R9 == "\"
    StrCpy ${VARIABLE} "${VARIABLE}\"
  ${EndIf}
!macroend
!define tvrMakeArgument "!insertmacro tvrMakeArgument"

Function ${UN}tvrCloseAll
  StrCpy $tvrStillRunning 0
  !ifdef BUILD_UNINSTALLER
    ${If} $isUpdated = 1
      ; the installer that started this has saved everything
      ${tvrStop} "backend,vfs"
    ${Else}
      Call un.tvrSaveRuntime
    ${EndIf}
  !else
    Call tvrSaveRuntime
  !endif
  ${If} $tvrStillRunning = 0
    DetailPrint "${TEXT_CLOSING}"
    ${tvrStop} "launcher"
    ${If} $tvrStillRunning = 1
      StrCpy $tvrStillRunning 0
      ${tvrFindByName} "${APP_EXECUTABLE_FILENAME}"
    ${EndIf}
  ${EndIf}
  ${If} $tvrStillRunning = 1
    Call ${UN}tvrEndByName
  ${EndIf}
FunctionEnd

Function ${UN}tvrFindUserFolders
  ${tvrCleanup} resolve-mount '-InstallDir "$INSTDIR"'
  StrCpy $tvrMountLetter "X"
  ${If} $tvrExitCode == 0
    StrCpy $tvrMountLetter $tvrOutput 1
  ${EndIf}
  ReadRegStr $tvrUserAppData HKCU "Software\Microsoft\Windows\CurrentVersion\Explorer\Shell Folders" "AppData"
  ${If} $tvrUserAppData == ""
  ${OrIfNot} ${FileExists} "$tvrUserAppData\*.*"
    StrCpy $tvrUserAppData $APPDATA
  ${EndIf}
  ReadRegStr $tvrVtsRoot HKCU "SOFTWARE\Tavrin\VTubeStudio" "Path"
  ${If} $tvrVtsRoot != ""
    ${tvrMakeArgument} $tvrVtsRoot
  ${EndIf}
FunctionEnd

; Copies what users changed in their models. The last copy gives way only to a complete new one.
Function ${UN}tvrBackUpCache
  StrCpy $0 "$tvrUserAppData\TavrinLauncher\encrypted_cache"
  StrCpy $1 "$tvrUserAppData\TavrinLauncher\recovery_backups\before-installer-update"
  ${IfNot} ${FileExists} "$0\*.*"
    Return
  ${EndIf}
  RMDir /r "$1.new"
  ClearErrors
  CreateDirectory "$1.new"
  !macro tvrCopyKind PATTERN
    ${If} ${FileExists} "$0\${PATTERN}"
      CopyFiles /SILENT /FILESONLY "$0\${PATTERN}" "$1.new"
    ${EndIf}
  !macroend
  !insertmacro tvrCopyKind "*.cache"
  !insertmacro tvrCopyKind "*.manifest"
  !insertmacro tvrCopyKind "*.cache.bak"
  !insertmacro tvrCopyKind "*.manifest.bak"
  ${If} ${Errors}
    RMDir /r "$1.new"
    Return
  ${EndIf}
  RMDir /r "$1.old"
  Rename "$1" "$1.old"
  Rename "$1.new" "$1"
  RMDir /r "$1.old"
FunctionEnd

; Lets the installed backend save a live runtime. Where it cannot, the user learns what may be lost.
Function ${UN}tvrSaveRuntime
  Call ${UN}tvrFindUserFolders
  Call ${UN}tvrBackUpCache
  ${IfNot} ${FileExists} "$INSTDIR\*.*"
    ; nothing can run from here, whatever keeps the next call from saying so
    Return
  ${EndIf}
  ${tvrCleanup} check-runtime '-InstallDir "$INSTDIR" -Kinds "backend,vfs" -LauncherName "${APP_EXECUTABLE_FILENAME}"'
  ${If} $tvrExitCode == 0
    Return
  ${EndIf}
  ${If} $tvrExitCode != 10
    ; it could not look, as where Windows refuses its library; what bears none of the names does not run either
    ${tvrFindByName} "backend.exe"
    ${tvrFindByName} "DokanVFS.exe"
    ${If} $tvrStillRunning = 0
      Return
    ${EndIf}
    StrCpy $tvrStillRunning 0
  ${EndIf}

  StrCpy $tvrSavedAt ""
  StrCpy $tvrExitCode "not possible"
  ${If} $tvrVtsRoot != ""
  ${AndIf} ${FileExists} "$INSTDIR\resources\backend\backend.exe"
    DetailPrint "Checkpointing encrypted runtime..."
    ${tvrCleanup} checkpoint '-InstallDir "$INSTDIR" -VtsRoot "$tvrVtsRoot" -MountLetter "$tvrMountLetter"'
  ${EndIf}

  ${If} $tvrExitCode == 0
    ; a running launcher could start others anew, so it goes first
    ${tvrStop} "launcher"
    ${If} $tvrStillRunning = 0
      ${tvrStop} "backend,vfs"
    ${EndIf}
    ${If} $tvrStillRunning = 0
      ${tvrCleanup} check '-InstallDir "$INSTDIR" -Kinds "backend,vfs" -LauncherName "${APP_EXECUTABLE_FILENAME}"'
      ${If} $tvrExitCode != 0
        StrCpy $tvrStillRunning 1
      ${EndIf}
    ${EndIf}
    Return
  ${EndIf}

  ${If} $tvrExitCode == 51
    ${TrimNewLines} $tvrOutput $tvrSavedAt
    Call ${UN}tvrTellLostChanges
  ${Else}
    ${tvrCleanup} cache-state '-CacheRoot "$tvrUserAppData\TavrinLauncher\encrypted_cache"'
    ${If} $tvrExitCode != 0
      ${If} $tvrExitCode != 10
        ${tvrContinueOrEnd} "${TEXT_FORCE_INSTALL}"
      ${EndIf}
      Call ${UN}tvrTellLostChanges
    ${EndIf}
  ${EndIf}
  ${tvrStop} "launcher"
  ${If} $tvrStillRunning = 0
    ${tvrStop} "vts,backend,vfs"
  ${EndIf}
FunctionEnd

Function ${UN}tvrTellLostChanges
  Call ${UN}tvrBackUpCache
  ${If} $tvrSavedAt == ""
    MessageBox MB_OK|MB_ICONEXCLAMATION "$(tvrLostChanges)" /SD IDOK
  ${Else}
    MessageBox MB_OK|MB_ICONEXCLAMATION "$(tvrLostChangesSaved)" /SD IDOK
  ${EndIf}
FunctionEnd

; Asks the system for all programs; a name alone ends nothing.
Function ${UN}tvrFindByName
  System::Call 'kernel32::CreateToolhelp32Snapshot(i 2, i 0) p .r0'
  System::Alloc 568
  Pop $1
  System::Call '*$1(i 568)'
  System::Call 'kernel32::Process32FirstW(p r0, p r1) i .r2'
  ${While} $2 <> 0
    IntPtrOp $3 $1 + 44
    System::Call '*$3(&w260 .r4)'
    ${If} $4 == $5
      StrCpy $tvrStillRunning 1
    ${EndIf}
    System::Call 'kernel32::Process32NextW(p r0, p r1) i .r2'
  ${EndWhile}
  System::Free $1
  System::Call 'kernel32::CloseHandle(p r0)'
FunctionEnd

Function ${UN}tvrEndByName
  ${tvrContinueOrEnd} "${TEXT_FORCE_INSTALL}"
  DetailPrint "User accepted emergency process cleanup for forced installation"
  ${tvrRun} '"$SYSDIR\taskkill.exe" /F /T /IM backend.exe'
  ${tvrRun} '"$SYSDIR\taskkill.exe" /F /T /IM DokanVFS.exe'
  ; without its children: this installer may be one
  ${tvrRun} '"$SYSDIR\taskkill.exe" /F /IM "${APP_EXECUTABLE_FILENAME}"'
  Sleep 1000
FunctionEnd
