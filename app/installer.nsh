; What installing and uninstalling mean for this program besides files: a running model runtime is saved and ended, the
; driver is installed when the package brings one for its drive program, and the registry tells what is there.
; `package.nsi` calls the three hooks.

!include "hidden-run.nsh"
!include "running-programs.nsh"
!include "earlier-version.nsh"
!ifdef DRIVER_SETUP
  !include "driver.nsh"
!endif

; Before any file is written or removed.
!macro customCheckAppRunning
  !ifdef BUILD_UNINSTALLER
    Call un.tvrRequireOwnFolder
    ; an earlier attempt that was stopped by a file in use has done this already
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
    ; whoever picks another folder this time may still use the models of the last one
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

; After the files have been written.
!macro customInstall
  !ifdef DRIVER_SETUP
    Call tvrInstallDriver
  !endif
  DetailPrint "${TEXT_REGISTRY_WRITING}"
  WriteRegStr HKCU "${LAUNCHER_KEY}" "ExePath" "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  WriteRegStr HKCU "${LAUNCHER_KEY}" "Version" "${VERSION}"
  DetailPrint "${TEXT_COMPLETE}"
!macroend

; After the files have been removed. The users' model changes stay.
!macro customUnInstall
  DeleteRegKey HKCU "${LAUNCHER_KEY}"
!macroend
