; Installs the virtual drive's driver if there is none. Never touches an old or incomplete one, since other programs may
; use it.

!ifndef BUILD_UNINSTALLER

!define TVR_DOKAN_MIN_VERSION_HIGH 0x00020003

Var tvrDriver ; missing, incompatible, outdated or ready
Var tvrDriverResult ; result of the last driver setup: a word or an exit code

; Runs the vendor's driver setup, then looks for the driver, since the exit code is unreliable. On some machines the
; setup fails when it starts in a temporary folder.
!macro tvrRunDriverSetup PARAMETERS
  ${If} ${FileExists} "$INSTDIR\resources\DokanSetup.exe"
    SetOutPath "$INSTDIR\resources"
    ClearErrors
    ExecWait '"$INSTDIR\resources\DokanSetup.exe"${PARAMETERS}' $0
    ${IfNot} ${Errors}
      StrCpy $tvrDriverResult $0
    ${EndIf}
    SetOutPath $INSTDIR
  ${EndIf}
  ${If} $tvrDriverResult == 3010
    StrCpy $tvrDriver "after restart"
  ${Else}
    Call tvrDetectDokan
    ${If} $tvrDriver == "ready"
      ${If} $tvrDriverResult == 0
        DetailPrint "${TEXT_DRIVER_INSTALLED}"
      ${Else}
        DetailPrint "${TEXT_DRIVER_PRESENT}$tvrDriverResult"
      ${EndIf}
    ${EndIf}
  ${EndIf}
!macroend

Function tvrInstallDriver
  DetailPrint "${TEXT_DRIVER_CHECKING}"
  Call tvrDetectDokan
  StrCpy $tvrDriverResult ""
  ${If} $tvrDriver == "missing"
    DetailPrint "${TEXT_DRIVER_INSTALLING}"
    StrCpy $tvrDriverResult "not_started"
    !insertmacro tvrRunDriverSetup " /quiet /norestart"
  ${EndIf}
  ${If} $tvrDriver == "missing"
    DetailPrint "${TEXT_DRIVER_FAILED}$tvrDriverResult"
    DetailPrint "${TEXT_DRIVER_OPENING}"
    StrCpy $tvrDriverResult "interactive_not_started"
    !insertmacro tvrRunDriverSetup ""
  ${EndIf}

  ${Select} $tvrDriver
    ${Case} "ready"
      DetailPrint "${TEXT_DRIVER_READY}"
      WriteRegDWORD HKCU "${LAUNCHER_KEY}" "DokanReady" 1
      DeleteRegValue HKCU "${LAUNCHER_KEY}" "DokanLastInstallExit"
      Return
    ${Case} "after restart"
      DetailPrint "${TEXT_DRIVER_RESTART}"
      SetRebootFlag true
    ${Case} "missing"
      DetailPrint "${TEXT_DRIVER_FAILED}$tvrDriverResult"
      ${tvrContinueOrEnd} "${TEXT_DRIVER_FAILURE}$\r$\n${TEXT_DRIVER_RETURN_CODE}$tvrDriverResult"
      DetailPrint "${TEXT_DRIVER_CONTINUED}"
    ${CaseElse}
      StrCpy $tvrDriverResult "incompatible_manual_repair"
      DetailPrint "${TEXT_DRIVER_MIXED}"
      ${tvrContinueOrEnd} "${TEXT_DRIVER_REPAIR}"
      DetailPrint "${TEXT_DRIVER_CONTINUED}"
  ${EndSelect}
  WriteRegDWORD HKCU "${LAUNCHER_KEY}" "DokanReady" 0
  WriteRegStr HKCU "${LAUNCHER_KEY}" "DokanLastInstallExit" $tvrDriverResult
FunctionEnd

; Sets $tvrDriver. A library without its driver, or the reverse, is left from another version and counts as
; incompatible.
Function tvrDetectDokan
  StrCpy $tvrDriver "missing"
  ${If} ${FileExists} "$SYSDIR\dokan2.dll"
  ${OrIf} ${FileExists} "$SYSDIR\drivers\dokan2.sys"
    StrCpy $tvrDriver "incompatible"
  ${EndIf}
  ClearErrors
  GetDLLVersion "$SYSDIR\dokan2.dll" $0 $2
  GetDLLVersion "$SYSDIR\drivers\dokan2.sys" $1 $2
  ${If} ${Errors}
    Return
  ${EndIf}
  StrCpy $tvrDriver "ready"
  ${If} $0 U< ${TVR_DOKAN_MIN_VERSION_HIGH}
  ${OrIf} $1 U< ${TVR_DOKAN_MIN_VERSION_HIGH}
    StrCpy $tvrDriver "outdated"
  ${EndIf}
FunctionEnd

!endif
