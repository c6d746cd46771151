; Moves and deletes the program's files, but none of the user's own files in the same folder. Each version installs a
; list of its files.

!define FILE_LIST_NAME "resources\installed-files.txt"

Var entry ; current entry of a file list: a file, or a folder whose name ends with "\"
Var entryInUse ; full path of a file in use that could not be moved or deleted; otherwise empty
Var fromFolder

; Sets RESULT to 1 when the path doesn't exist; to 0 also when Windows refuses access or the disk isn't connected.
!macro isDeleted PATH RESULT
  Push "${PATH}"
  Call ${UN}isDeleted
  Pop ${RESULT}
!macroend
!define isDeleted "!insertmacro isDeleted"

Function ${UN}isDeleted
  System::Store S
  Pop $0
  StrCpy $3 0
  System::Call 'kernel32::GetFileAttributesW(w r0) i .r1 ? e'
  Pop $2
  ${If} $1 = -1
    ${If} $2 = 2 ; file not found
      StrCpy $3 1
    ${ElseIf} $2 = 3 ; folder not found
      ${GetRoot} $0 $0
      System::Call 'kernel32::GetFileAttributesW(w "$0\") i .r1'
      ${If} $1 <> -1
        StrCpy $3 1
      ${EndIf}
    ${EndIf}
  ${EndIf}
  Push $3
  System::Store L
FunctionEnd

; Calls ACTION for each file and folder that the installed version or this one brings. Stops when one is in use.
!macro forEachEntry ACTION
  StrCpy $entryInUse ""
  GetFunctionAddress $R2 "${UN}${ACTION}"
  StrCpy $R3 "$PLUGINSDIR\earlier-files.txt"
  Call ${UN}forEachEntry
  ${If} $entryInUse == ""
    StrCpy $R3 "$PLUGINSDIR\files.txt"
    Call ${UN}forEachEntry
  ${EndIf}
!macroend
!define forEachEntry "!insertmacro forEachEntry"

Function ${UN}forEachEntry
  ClearErrors
  FileOpen $R4 $R3 r
  FileReadUTF16LE $R4 $entry
  ${If} ${Errors}
    StrCpy $entryInUse $R3
    Return
  ${EndIf}
  ${Do}
    ClearErrors
    FileReadUTF16LE $R4 $entry
    ${If} ${Errors}
      ${Break}
    ${EndIf}
    ${TrimNewLines} $entry $entry
    ${WordFind} "\$entry" "\..\" "E#" $0
    ${If} ${Errors} ; the path stays inside the folder
    ${AndIf} $entry != ""
      Call $R2
    ${EndIf}
  ${LoopUntil} $entryInUse != ""
  FileClose $R4
FunctionEnd

; Reads the file list of the version in $INSTDIR. Sets $entryInUse when Windows refuses.
Function ${UN}readFileLists
  System::Store S
  StrCpy $entryInUse ""
  InitPluginsDir
  File "/oname=$PLUGINSDIR\files.txt" "${FILE_LIST}"
  StrCpy $0 "$INSTDIR\${FILE_LIST_NAME}"
  StrCpy $1 "$PLUGINSDIR\earlier-files.txt"
  System::Call 'kernel32::CopyFileW(w r0, w r1, i 0) i .r2'
  ${If} $2 = 0
    ${isDeleted} $0 $2
    ${If} $2 = 0
      StrCpy $entryInUse $0
    ${EndIf}
  ${Else}
    ; After a power cut, the list can be there without its content
    FileOpen $3 $1 r
    FileReadUTF16LE $3 $4
    FileClose $3
    ${If} $4 != ""
      StrCpy $2 0
    ${EndIf}
  ${EndIf}
  ${If} $2 <> 0 ; there is no list
    ${If} ${FileExists} "$INSTDIR\${UNINSTALLER_FILENAME}"
      ; Versions up to 2.5 installed no list
      File "/oname=$1" "${EARLIER_FILE_LIST}"
    ${Else}
      CopyFiles /SILENT "$PLUGINSDIR\files.txt" $1
    ${EndIf}
  ${EndIf}
  System::Store L
FunctionEnd

; Deletes the file or folder $entry in $fromFolder.
Function ${UN}deleteEntry
  StrCpy $0 $entry 1 -1
  ${If} $0 == "\"
    Call ${UN}removeFolder
  ${Else}
    ; Unlike `Delete`, this call accepts no wildcards
    StrCpy $0 "$fromFolder\$entry"
    SetFileAttributes $0 NORMAL
    System::Call 'kernel32::DeleteFileW(w r0)'
  ${EndIf}
FunctionEnd

; Deletes an empty folder. Windows would also delete a link to a folder with files in it, such as one on another disk.
!macro removeIfEmpty FOLDER
  ${DirState} "${FOLDER}" $0
  ${If} $0 = 0
    RMDir "${FOLDER}"
  ${EndIf}
!macroend
!define removeIfEmpty "!insertmacro removeIfEmpty"

; Deletes the folder $entry in $fromFolder if it is empty.
Function ${UN}removeFolder
  StrCpy $0 $entry 1 -1
  ${If} $0 == "\"
    StrCpy $1 $entry -1
    ${removeIfEmpty} "$fromFolder\$1"
  ${EndIf}
FunctionEnd
