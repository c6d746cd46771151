; Runs a console program without a window, and waits for it. Replaces the plug-in nsExec, which starts a modified copy
; of itself: its signature is invalid then, and new versions of Windows refuse to run it.

Var tvrExitCode ; exit code of the last program; "error" when it could not start
Var tvrOutput ; output of the last program, cut to the length of a variable

!macro tvrRun COMMAND
  Push `${COMMAND}`
  Call ${UN}tvrRun
!macroend
!define tvrRun "!insertmacro tvrRun"

Function ${UN}tvrRun
  System::Store S
  Pop $0
  StrCpy $tvrExitCode "error"
  StrCpy $tvrOutput ""
  InitPluginsDir
  GetTempFileName $1 $PLUGINSDIR
  ; Redirect the output to a shared file, which the program's children may keep open for longer
  System::Call '*(i 24, i 0, p 0, i 1, i 0) p .r2'
  System::Call 'kernel32::CreateFileW(w r1, i 0xC0000000, i 3, p r2, i 2, i 0x80, p 0) p .r3'
  System::Call '*(i 104, i 0, p 0, p 0, p 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0, i 0x100, i 0, i 0, p 0, p 0, p r3, p r3) p .r4'
  System::Call '*(p 0, p 0, i 0, i 0) p .r5'
  System::Call 'kernel32::CreateProcessW(p 0, w r0, p 0, p 0, i 1, i 0x08000000, p 0, p 0, p r4, p r5) i .r6'
  ${If} $6 <> 0
    System::Call '*$5(p .r7, p .r8)'
    System::Call 'kernel32::WaitForSingleObject(p r7, i -1)'
    System::Call 'kernel32::GetExitCodeProcess(p r7, *i .r9)'
    System::Call 'kernel32::CloseHandle(p r7)'
    System::Call 'kernel32::CloseHandle(p r8)'
    StrCpy $tvrExitCode $9
    FileSeek $3 0
    ${Do}
      ClearErrors
      FileRead $3 $6
      ${If} ${Errors}
        ${Break}
      ${EndIf}
      StrCpy $tvrOutput "$tvrOutput$6"
    ${Loop}
  ${EndIf}
  FileClose $3
  System::Free $2
  System::Free $4
  System::Free $5
  Delete $1
  System::Store L
FunctionEnd
