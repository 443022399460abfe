; Installs for one user, without an administrator. The application updates itself with "/S --updated --force-run".
Target amd64-unicode
Name "Lumivane"
OutFile "${OUT}"
Icon "${ICON}"
UninstallIcon "${ICON}"
!include "about.nsh"
!include "FileFunc.nsh"
!include "LogicLib.nsh"

!define ENTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\Lumivane"
!define RUN "Software\Microsoft\Windows\CurrentVersion\Run"
!define KIND "Software\Classes\Lumivane.File"
!define COMMAND "$LOCALAPPDATA\Microsoft\WindowsApps\lumivane.cmd"
!define SHORTCUT "$SMPROGRAMS\Lumivane.lnk"

RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\Lumivane"
InstallDirRegKey HKCU "${ENTRY}" "InstallLocation"
ShowInstDetails nevershow
ShowUninstDetails nevershow
AutoCloseWindow true
ChangeUI all "${NSISDIR}/Contrib/UIs/sdbarker_tiny.exe"
Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

${Text} installing "Installing Lumivane ${VERSION}…" "正在安装 Lumivane ${VERSION}…"
${Text} running "Lumivane is still running. Quit it, also in the tray, then try again." "Lumivane 还开着。请先退出它（托盘里也要退出），再重试。"
${Text} full "There is too little room on the disk: this needs $1 MB in $R0. Nothing was changed." "磁盘空间不够：$R0 里需要 $1 MB。什么都没有改动。"
${Text} held "Another program holds the files in $INSTDIR. Nothing was changed. Restart the computer, then try again." "别的程序占着 $INSTDIR 里的文件。什么都没有改动。请重启电脑后再试。"
${Text} kept "This removes the program. Your settings, and the library if it lies there, stay in $APPDATA\lumivane." "这会删除程序本身。你的设置，以及放在那里的书库，仍留在 $APPDATA\lumivane。"
UninstallText "$(kept)"

Var updates
Var opens
Var old

Function .onInit
  ; Files of others are safe only in a folder of its own.
  ${GetFileName} $INSTDIR $0
  ${If} $0 != "Lumivane"
    StrCpy $INSTDIR "$INSTDIR\Lumivane"
  ${EndIf}
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "--updated" $1
  ${IfNot} ${Errors}
    StrCpy $updates 1
  ${EndIf}
  ClearErrors
  ${GetOptions} $0 "--force-run" $1
  ${IfNot} ${Errors}
    StrCpy $opens 1
  ${EndIf}
  ; An update asks nothing, but shows how far it is.
  ${If} $updates == 1
    SetSilent normal
  ${EndIf}
FunctionEnd

; Windows lets nobody write to a program that runs. Sets the error flag when it still does after `$R0` half seconds.
!macro WaitForEnd prefix
Function ${prefix}WaitForEnd
  ${Do}
    ${IfNot} ${FileExists} "$INSTDIR\app\node.exe"
      ClearErrors
      Return
    ${EndIf}
    ClearErrors
    FileOpen $R1 "$INSTDIR\app\node.exe" a
    ${IfNot} ${Errors}
      FileClose $R1
      Return
    ${EndIf}
    Sleep 500
    IntOp $R0 $R0 - 1
  ${LoopUntil} $R0 <= 0
  SetErrors
FunctionEnd
!macroend
!insertmacro WaitForEnd ""
!insertmacro WaitForEnd "un."

; Moves the folder `$R0` to `$R1`, which Windows refuses while something in it is in use. Sets the error flag after a minute.
Function Move
  StrCpy $R2 120
  ${Do}
    ClearErrors
    Rename $R0 $R1
    ${IfNot} ${Errors}
      Return
    ${EndIf}
    Sleep 500
    IntOp $R2 $R2 - 1
  ${LoopUntil} $R2 <= 0
  SetErrors
FunctionEnd

; Leaves what was installed before as it is, and says why: `$0`.
Function GiveUp
  Call Abandon
  MessageBox MB_OK|MB_ICONSTOP "$0" /SD IDOK
  SetErrorLevel 2
  Quit
FunctionEnd

Function Abandon
  SetOutPath "$PROFILE"
  RMDir /r "$INSTDIR\new"
  RMDir "$INSTDIR\old"
  RMDir "$INSTDIR"
  ${If} $opens == 1
    Exec '"$INSTDIR\Lumivane.exe"'
  ${EndIf}
FunctionEnd

Section "" program
  DetailPrint "$(installing)"
  SetDetailsPrint none
  StrCpy $R0 4
  ${If} $updates == 1
    StrCpy $R0 120
  ${EndIf}
  ${Do}
    Call WaitForEnd
    ${IfNot} ${Errors}
      ${ExitDo}
    ${EndIf}
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(running)" /SD IDCANCEL IDRETRY +3
      SetErrorLevel 2
      Quit
    StrCpy $R0 4
  ${Loop}

  RMDir /r "$INSTDIR\new"
  RMDir /r "$INSTDIR\old"
  CreateDirectory "$INSTDIR"
  StrCpy $R0 "$INSTDIR"
  Call CheckRoom
  ; Unpacking takes the same room there for a while.
  StrCpy $R0 "$TEMP"
  Call CheckRoom

  SetOutPath "$INSTDIR\new"
  File "/oname=Lumivane.exe" "${LAUNCHER}"
  WriteUninstaller "$INSTDIR\new\Uninstall.exe"
  SetOutPath "$INSTDIR\new\app"
  File /r "${APP}/*"
  ; Its current folder is in use, too.
  SetOutPath "$INSTDIR"

  CreateDirectory "$INSTDIR\old"
  GetTempFileName $old "$INSTDIR\old"
  Delete $old
  StrCpy $0 "$(held)"
  ${If} ${FileExists} "$INSTDIR\app"
    StrCpy $R0 "$INSTDIR\app"
    StrCpy $R1 $old
    Call Move
    ${If} ${Errors}
      Call GiveUp
    ${EndIf}
  ${EndIf}
  StrCpy $R0 "$INSTDIR\new\app"
  StrCpy $R1 "$INSTDIR\app"
  Call Move
  ${If} ${Errors}
    Rename $old "$INSTDIR\app"
    Call GiveUp
  ${EndIf}
  Delete "$INSTDIR\Lumivane.exe"
  Rename "$INSTDIR\new\Lumivane.exe" "$INSTDIR\Lumivane.exe"
  Delete "$INSTDIR\Uninstall.exe"
  Rename "$INSTDIR\new\Uninstall.exe" "$INSTDIR\Uninstall.exe"

  WriteRegStr HKCU "${ENTRY}" "DisplayName" "Lumivane"
  WriteRegStr HKCU "${ENTRY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${ENTRY}" "DisplayIcon" "$INSTDIR\Lumivane.exe"
  WriteRegStr HKCU "${ENTRY}" "Publisher" "Lumivane"
  WriteRegStr HKCU "${ENTRY}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${ENTRY}" "UninstallString" '"$INSTDIR\Uninstall.exe"'
  WriteRegStr HKCU "${ENTRY}" "QuietUninstallString" '"$INSTDIR\Uninstall.exe" /S'
  SectionGetSize ${program} $1
  WriteRegDWORD HKCU "${ENTRY}" "EstimatedSize" $1
  WriteRegDWORD HKCU "${ENTRY}" "NoModify" 1
  WriteRegDWORD HKCU "${ENTRY}" "NoRepair" 1
  ; The folder that it starts in.
  SetOutPath "$PROFILE"
  CreateShortcut "${SHORTCUT}" "$INSTDIR\Lumivane.exe"
SectionEnd

Function CheckRoom
  SectionGetSize ${program} $1
  ; Both folders usually lie on one disk.
  IntOp $1 $1 / 512
  System::Call 'kernel32::GetDiskFreeSpaceExW(w R0, *l.r2, p 0, p 0)'
  System::Int64Op $2 / 1048576
  Pop $2
  ${If} $2 < $1
    StrCpy $0 "$(full)"
    Call GiveUp
  ${EndIf}
FunctionEnd

Function .onInstSuccess
  ${If} $opens == 1
  ${OrIfNot} ${Silent}
    Exec '"$INSTDIR\Lumivane.exe"'
  ${EndIf}
  RMDir /r "$INSTDIR\new"
  RMDir /r "$INSTDIR\old"
FunctionEnd

Function .onInstFailed
  Call Abandon
FunctionEnd

Function un.onInit
  ; It may come with a backslash at its end.
  GetFullPathName $INSTDIR "$INSTDIR\."
FunctionEnd

; Sets the error flag unless the command `$0` runs a program of this folder, and not of another Lumivane.
Function un.IsOurs
  StrCpy $1 "$INSTDIR\"
  StrLen $2 $1
  StrCpy $3 $0 $2
  StrCpy $4 $0 $2 1
  ClearErrors
  ${If} $3 != $1
  ${AndIf} $4 != $1
    SetErrors
  ${EndIf}
FunctionEnd

Section "un."
  ${Do}
    StrCpy $R0 4
    Call un.WaitForEnd
    ${IfNot} ${Errors}
      ${ExitDo}
    ${EndIf}
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(running)" /SD IDCANCEL IDRETRY +3
      SetErrorLevel 2
      Quit
  ${Loop}
  SetOutPath "$PROFILE"
  RMDir /r "$INSTDIR\app"
  RMDir /r "$INSTDIR\new"
  RMDir /r "$INSTDIR\old"
  Delete "$INSTDIR\Lumivane.exe"
  Delete "$INSTDIR\Uninstall.exe"
  RMDir "$INSTDIR"
  Delete "${SHORTCUT}"
  DeleteRegKey HKCU "${ENTRY}"

  ; What the application has put there itself: its start at login, its offer to open files, and its command.
  ReadRegStr $0 HKCU "${RUN}" "Lumivane"
  Call un.IsOurs
  ${IfNot} ${Errors}
    DeleteRegValue HKCU "${RUN}" "Lumivane"
  ${EndIf}
  ReadRegStr $0 HKCU "${KIND}\shell\open\command" ""
  Call un.IsOurs
  ${IfNot} ${Errors}
    DeleteRegKey HKCU "${KIND}"
    Delete "$APPDATA\lumivane\open-with.reg"
  ${EndIf}
  FileOpen $R0 "${COMMAND}" r
  ${Do}
    ClearErrors
    FileRead $R0 $0
    ${If} ${Errors}
      ${ExitDo}
    ${EndIf}
    Call un.IsOurs
    ${IfNot} ${Errors}
      FileClose $R0
      Delete "${COMMAND}"
      ${ExitDo}
    ${EndIf}
  ${Loop}
SectionEnd
