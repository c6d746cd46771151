; Saves the changes of a running model runtime, and closes this installation's programs. `cleanup.exe`, a copy of the
; backend, finds them by their full paths. They are ended by their names only if the user agrees.

Var tvrTools ; folder with cleanup.exe
Var tvrMountLetter
Var tvrUserAppData
Var tvrVtsRoot
Var tvrSavedAt ; date of the model settings that are left after a loss; empty if uncertain
Var tvrStillRunning ; 1 when a program could not be closed; "unknown" when Windows can't list the programs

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

!macro tvrFindRunning NAME
  Push "${NAME}"
  Call ${UN}tvrFindRunning
!macroend
!define tvrFindRunning "!insertmacro tvrFindRunning"

!ifndef TVR_SILENT_ANSWER
  !define TVR_SILENT_ANSWER IDCANCEL
!endif

; Shows a message with OK and Cancel. Ends the installer on Cancel, and when it runs silently.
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

; Escapes a value from the registry, so that it stays one argument of a command line.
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
      ; The installer that started this uninstaller has saved all changes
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
      ${tvrFindRunning} "${APP_EXECUTABLE_FILENAME}"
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

; Backs up the user's changes to encrypted models. Replaces the last backup only when the new one is complete.
Function ${UN}tvrBackUpCache
  StrCpy $0 "$tvrUserAppData\TavrinLauncher\encrypted_cache"
  StrCpy $1 "$tvrUserAppData\TavrinLauncher\recovery_backups\before-installer-update"
  ${IfNot} ${FileExists} "$0\*.*"
    Return
  ${EndIf}
  StrCpy $2 0
  RMDir /r "$1.new"
  ClearErrors
  CreateDirectory "$1.new"
  !macro tvrCopyKind PATTERN
    ${If} ${FileExists} "$0\${PATTERN}"
      CopyFiles /SILENT /FILESONLY "$0\${PATTERN}" "$1.new"
      StrCpy $2 1
    ${EndIf}
  !macroend
  !insertmacro tvrCopyKind "*.cache"
  !insertmacro tvrCopyKind "*.manifest"
  !insertmacro tvrCopyKind "*.cache.bak"
  !insertmacro tvrCopyKind "*.manifest.bak"
  ${If} ${Errors}
  ${OrIf} $2 = 0 ; keep the last backup: the user may be reinstalling to restore it
    RMDir /r "$1.new"
    Return
  ${EndIf}
  RMDir /r "$1.old"
  Rename "$1" "$1.old"
  ClearErrors
  Rename "$1.new" "$1"
  ${If} ${Errors}
    Rename "$1.old" "$1"
  ${Else}
    RMDir /r "$1.old"
  ${EndIf}
FunctionEnd

; Has the installed backend save the changes of a running runtime. If that fails, tells the user what may be lost.
Function ${UN}tvrSaveRuntime
  Call ${UN}tvrFindUserFolders
  Call ${UN}tvrBackUpCache
  ${isDeleted} $INSTDIR $0
  ${If} $0 = 1
    ; No program can run from a deleted folder
    Return
  ${EndIf}
  ${tvrCleanup} check-runtime '-InstallDir "$INSTDIR" -Kinds "backend,vfs" -LauncherName "${APP_EXECUTABLE_FILENAME}"'
  ${If} $tvrExitCode == 0
    Return
  ${EndIf}
  ${If} $tvrExitCode != 10
    ; cleanup.exe could not list the programs, such as when a virus scanner blocks it
    ${tvrFindRunning} "backend.exe"
    ${tvrFindRunning} "DokanVFS.exe"
    ${If} $tvrStillRunning == 0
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
    ; End the launcher first, since it could start the others again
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

; Sets $tvrStillRunning to 1 if a program of this installation runs that has the given name, or one whose folder Windows
; doesn't tell; to "unknown" if Windows can't list the programs.
Function ${UN}tvrFindRunning
  System::Store S
  Pop $5
  System::Call 'kernel32::CreateToolhelp32Snapshot(i 2, i 0) p .r0'
  ${If} $0 = -1
    StrCpy $tvrStillRunning "unknown"
  ${Else}
    ; Windows names running programs by their real folders
    StrCpy $6 $INSTDIR
    System::Call 'kernel32::CreateFileW(w r6, i 0, i 7, p 0, i 3, i 0x02000000, p 0) p .r7'
    System::Call 'kernel32::GetFinalPathNameByHandleW(p r7, w .r6, i ${NSIS_MAX_STRLEN}, i 0)'
    System::Call 'kernel32::CloseHandle(p r7)'
    StrLen $7 "$6\"
    System::Alloc 568
    Pop $1
    System::Call '*$1(i 568)'
    System::Call 'kernel32::Process32FirstW(p r0, p r1) i .r2'
    ${While} $2 <> 0
      IntPtrOp $3 $1 + 44
      System::Call '*$3(&w260 .r4)'
      ${If} $4 == $5
        System::Call '*$1(i, i, i .r3)'
        System::Call 'kernel32::OpenProcess(i 0x1000, i 0, i r3) p .r3'
        StrCpy $4 ""
        System::Call 'kernel32::QueryFullProcessImageNameW(p r3, i 0, w .r4, *i ${NSIS_MAX_STRLEN})'
        System::Call 'kernel32::CloseHandle(p r3)'
        StrCpy $8 "\\?\$4" $7
        ${If} $4 == ""
        ${OrIf} $8 == "$6\"
          StrCpy $tvrStillRunning 1
        ${EndIf}
      ${EndIf}
      System::Call 'kernel32::Process32NextW(p r0, p r1) i .r2'
    ${EndWhile}
    System::Free $1
    System::Call 'kernel32::CloseHandle(p r0)'
  ${EndIf}
  System::Store L
FunctionEnd

Function ${UN}tvrEndByName
  ${tvrContinueOrEnd} "${TEXT_FORCE_INSTALL}"
  DetailPrint "User accepted emergency process cleanup for forced installation"
  ${tvrRun} '"$SYSDIR\taskkill.exe" /F /T /IM backend.exe'
  ${tvrRun} '"$SYSDIR\taskkill.exe" /F /T /IM DokanVFS.exe'
  ; Without its children: this installer may be one of them
  ${tvrRun} '"$SYSDIR\taskkill.exe" /F /IM "${APP_EXECUTABLE_FILENAME}"'
  Sleep 1000
FunctionEnd
