; Lumivane.exe: starts the application without a console window, and hands over what it is asked to open.
Target amd64-unicode
Name "Lumivane"
OutFile "${OUT}"
Icon "${ICON}"
!include "about.nsh"
RequestExecutionLevel user
SilentInstall silent
CRCCheck off

${Text} incomplete "Lumivane can’t start: some of its files are missing. Install it anew; your data stays." "Lumivane 没法启动：缺了一些文件。请重新安装，你的数据不受影响。"

!define CREATE_NO_WINDOW 0x08000000

Section
  ; The command line may be far longer than a text of NSIS.
  System::Alloc 131072
  Pop $0
  System::Alloc 104
  Pop $1
  System::Alloc 24
  Pop $2
  System::Call '*$1(i 104)'
  StrCpy $3 '"$EXEDIR\app\node.exe" "$EXEDIR\app\start.mjs" '
  System::Call 'kernel32::lstrcpyW(p r0, w r3)'
  System::Call 'kernel32::GetCommandLineW() p.r4'
  System::Call 'shlwapi::PathGetArgsW(p r4) p.r4'
  System::Call 'kernel32::lstrcatW(p r0, p r4)'
  ; What it opens may come to the front, also by a Lumivane that runs already.
  System::Call 'user32::AllowSetForegroundWindow(i -1)'
  System::Call 'kernel32::CreateProcessW(p 0, p r0, p 0, p 0, i 0, i ${CREATE_NO_WINDOW}, p 0, p 0, p r1, p r2) i.r5'
  StrCmp $5 0 0 +2
    MessageBox MB_OK|MB_ICONSTOP "$(incomplete)"
SectionEnd
