; Hooks that `package.nsi` calls, besides copying files: they save and stop a running model runtime, install the driver
; if the package contains one, and write the registry.

!include "hidden-run.nsh"
!include "running-programs.nsh"
!include "earlier-version.nsh"
!ifdef DRIVER_SETUP
  !include "driver.nsh"
!endif

; Called before any file is written or deleted.
!macro customCheckAppRunning
  !ifdef BUILD_UNINSTALLER
    Call un.tvrRequireOwnFolder
    ; An earlier attempt may have done this before it met a file in use
    ${If} $isUpdated = 1
    ${OrIf} ${FileExists} "$INSTDIR\resources\backend\backend.exe"
      Call un.tvrUnpackCleanup
      Call un.tvrCloseAll
    ${EndIf}
    ${If} $isUpdated = 0
      Call un.tvrRemoveStartupEntry
    ${EndIf}
  !else
    Call tvrMakeOwnFolder
    Call tvrUnpackCleanup
    Call tvrCloseAll
    ; The user may still use models of the installation in the last folder
    ReadRegStr $0 HKCU "${INSTALL_REGISTRY_KEY}" "InstallLocation"
    ${If} $0 != ""
    ${AndIf} $0 != $INSTDIR
      Push $INSTDIR
      StrCpy $INSTDIR $0
      Call tvrCloseAll
      Pop $INSTDIR
    ${EndIf}
    Call tvrPrepareEarlierUninstaller
  !endif
!macroend

; Called after the files have been written.
!macro customInstall
  !ifdef DRIVER_SETUP
    Call tvrInstallDriver
  !endif
  DetailPrint "${TEXT_REGISTRY_WRITING}"
  WriteRegStr HKCU "${LAUNCHER_KEY}" "ExePath" "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  WriteRegStr HKCU "${LAUNCHER_KEY}" "Version" "${VERSION}"
  DetailPrint "${TEXT_COMPLETE}"
!macroend

; Called after the files have been deleted. The user's changes to models are kept.
!macro customUnInstall
  DeleteRegKey HKCU "${LAUNCHER_KEY}"
!macroend
