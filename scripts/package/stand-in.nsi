; In place of Node.js in tests: notes how it was started, and runs as long as there is a file "busy".
Target amd64-unicode
OutFile "${OUT}"
SilentInstall silent
RequestExecutionLevel user
!include "LogicLib.nsh"

!macro Note text
  FileOpen $1 "$APPDATA\lumivane\notes.txt" a
  FileSeek $1 0 END
  FileWriteUTF16LE $1 "${text}$\n"
  FileClose $1
!macroend

Section
  System::Call 'kernel32::GetCommandLineW() w.r0'
  !insertmacro Note "$0"
  ${While} ${FileExists} "$APPDATA\lumivane\busy"
    Sleep 100
  ${EndWhile}
  !insertmacro Note "ended"
SectionEnd
