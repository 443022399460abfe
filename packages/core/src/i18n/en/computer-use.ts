/**
 * Covers letting agents operate desktop apps: permissions, the virtual work screen, approval cards
 * and the Windows display driver. Card texts nest: name = Save and role = button give “Save”
 * (button), which as {object} gives "Click “Save” (button)", which can in turn stand for {what}.
 * Roles are therefore in lower case and steps begin with a capital. The suffix ⟨控件⟩ in two keys
 * marks the word as a kind of control and is left out of the English. Messages quote labels such
 * as “Install virtual display driver” and “Allow for this app”, so renaming a label means changing
 * each message that quotes it.
 */
export default {
  'Lumivane 工作屏': 'Lumivane Work Screen',
  '找不到电脑操作组件（agent-desktop）': 'The computer-use component (agent-desktop) is missing',
  电脑操作没有结果: 'Computer use returned nothing',
  系统里有残留的应用记录: 'The system has stale app records',

  // Tools
  '已操作应用 {n} 步': 'Operated apps: {n} {n|step|steps}',
  查看应用和窗口: 'List apps and windows',
  打开应用: 'Open an app',
  截应用的图: 'Capture an app',
  工作屏: 'Work screen',
  用真的鼠标: 'Use the real mouse',

  // Settings
  不需要: 'Not needed',
  不清楚: 'Unknown',
  系统权限: 'System permissions',
  '系统的列表里没有 Lumivane Computer 的话，点「显示文件」，把它拖进去。':
    'If Lumivane Computer is missing from the system’s list, choose “Show the file” and drag it there.',
  辅助功能: 'Accessibility',
  录屏: 'Screen Recording',
  请求权限: 'Ask for the permissions',
  显示文件: 'Show the file',
  请求: 'Ask',
  状态: 'Status',
  可以用: 'Ready',
  不能用: 'Not available',
  检查: 'Check',
  '智能体第一次碰一个应用时会先问你；发送、删除、付款每次都问。密码、验证码和卡号只能你自己填，管密码的应用它碰不了。':
    'Agents ask you before they touch an app for the first time, and every time before they send, delete or pay. Passwords, codes and card numbers are yours to type, and apps that keep passwords are out of reach.',
  '让 Zarize 和 Bot 操作电脑': 'Let Zarize and bots operate the computer',
  '显示 agent 光标': 'Show the agent’s pointer',

  残留的应用记录: 'Stale app records',
  '{apps}：重启电脑，或者等几分钟再检查': '{apps}: restart the computer, or check again in a few minutes',
  工作屏画面的录屏: 'Recording the work screen’s picture',
  '智能体把要用的窗口移到一块看不见的屏上操作，不占你的屏幕。你随时可以看它的画面，把窗口拿回来。':
    'Agents move the windows they need to a screen that you don’t see, and leave yours to you. You can watch it and take windows back at any time.',
  开着: 'Open',
  关着: 'Closed',
  这台电脑上开不了: 'Not available on this computer',
  分辨率: 'Resolution',
  下次打开时生效: 'Takes effect the next time it opens',
  双倍像素: 'Double pixel density',
  '画面更清楚，也更费电': 'A sharper picture that takes more power',
  'Bot 无人值守时用工作屏': 'Bots use the work screen when they work alone',

  可以操作电脑上的应用: 'May operate apps on this computer',

  // The small picture of the work screen
  看画面: 'Watch',
  拿回主屏: 'Bring back',
  把窗口拿回主屏: 'Bring the window back to the main screen',
  全部窗口: 'All windows',
  需要录屏权限: 'Screen recording permission needed',
  去授权: 'Grant access',
  取不到画面: 'Can’t get the picture',
  正在操作: 'An agent is at work',
  缩回小画面: 'Back to the small picture',
  收成圆点: 'Fold to a dot',

  // Banner
  'Lumivane 正在使用你的鼠标键盘': 'Lumivane is using your mouse',
  '{who} · 剩余 {time}': '{who} · {time} left',

  // Cards
  '借用你的鼠标键盘 {n} 秒？': 'Borrow your mouse and keyboard for {n} {n|second|seconds}?',
  'AI 要用真的鼠标：{what}\n借用期间屏幕右上角有提示条，随时可以点「停止」收回。':
    'The AI wants to use the real mouse: {what}\nWhile it’s borrowed, a banner stays at the top right of the screen; click “Stop” any time to take it back.',
  '在「{app}」里': 'In “{app}”',
  '「{name}」（{role}）': '“{name}” ({role})',
  '按钮⟨控件⟩': 'button',
  '链接⟨控件⟩': 'link',
  菜单项: 'menu item',
  复选框: 'checkbox',
  '窗口「{title}」': 'Window “{title}”',
  '点击 {object}': 'Click {object}',
  '双击 {object}': 'Double-click {object}',
  '右键点击 {object}': 'Right-click {object}',
  '在 {object} 里选「{text}」': 'Choose “{text}” in {object}',
  '切换 {object}': 'Switch {object} on or off',
  '勾选 {object}': 'Tick {object}',
  '取消勾选 {object}': 'Untick {object}',
  '把光标放进 {object}': 'Put the cursor into {object}',
  '把 {object} 的内容换成「{text}」': 'Replace the content of {object} with “{text}”',
  '清空 {object}': 'Clear {object}',
  '按 {keys}': 'Press {keys}',
  '把 {from} 拖到 {to}': 'Drag {from} to {to}',
  '把鼠标移到 {object}': 'Move the mouse to {object}',
  '让 AI 读取、操作「{app}」': 'Let the AI read and control “{app}”',
  '这一步：{what}\n\n选「这个应用都允许」后，这段对话里读取、操作「{app}」不再询问（提交、发送、删除这类仍然每次问）。':
    'This step: {what}\n\nIf you choose “Allow for this app”, reading and controlling “{app}” won’t ask again in this chat (submitting, sending, deleting and the like still ask every time).',
  这个应用都允许: 'Allow for this app',
  打开这个应用: 'Open this app',
  读取界面: 'Read the UI',
  截取窗口: 'Capture a window',
  截取整块屏幕: 'Capture a whole screen',
  'AI 想截一整块屏幕（{screen}）：上面所有窗口的内容它都看得到。':
    'The AI wants to capture a whole screen ({screen}): it will see the contents of every window on it.',
  '可能是提交 / 发送 / 删除：在「{app}」里操作': 'Might submit / send / delete: in “{app}”',
  '这一步可能不能撤销，每次都要你确认。\n{steps}':
    'This step may not be undoable, so it needs your confirmation every time.\n{steps}',
  '按坐标点击：在「{app}」里': 'Click by coordinates: in “{app}”',
  '按坐标点到的是什么看不出来，可能是提交、发送、删除，每次都要你确认。\n{steps}':
    'There’s no telling what a click by coordinates will hit (it could submit, send or delete), so it needs your confirmation every time.\n{steps}',
  '在「{app}」里跑命令：{what}': 'Run a command in “{app}”: {what}',
  '终端里每一步都是在跑命令，每次都要你确认。\n{detail}':
    'In a terminal every step runs a command, so it needs your confirmation every time.\n{detail}',
  '（看不出会输入什么）': '(no telling what will be typed)',
  '有些步骤看不出会往命令行里输入什么（补全、历史、粘贴等），实际跑的可能和下面显示的不一样。':
    'Some steps don’t show what they will type into the command line (completion, history, paste and so on), so what actually runs may differ from what’s shown below.',
  '电脑操作关着：先打开「让 Zarize 和 Bot 操作电脑」':
    'Computer use is off: turn on “Let Zarize and bots operate the computer” first',
  '开不了工作屏：{e}': 'Couldn’t open the work screen: {e}',
  这台电脑不用装虚拟屏驱动: 'This computer doesn’t need the virtual display driver',
  打开工作屏: 'Open the work screen',
  关闭工作屏: 'Close the work screen',
  把窗口移进工作屏: 'Move a window into the work screen',
  '工作屏是一块你看不见的虚拟屏幕，接在你的屏幕旁边：AI 把要操作的窗口移进去，做完放回原位。':
    'The work screen is a virtual screen you can’t see, attached next to your screens: the AI moves the windows it works on into it and puts them back when it’s done.',

  // The work screen's driver on Windows
  '查不到虚拟屏驱动的状态：{v0}': 'Couldn’t read the virtual display driver’s status: {v0}',
  '装着旧版的虚拟屏驱动：要换新版，先在设备管理器里卸载它，再点「安装虚拟屏驱动」':
    'An old version of the virtual display driver is installed: to switch to the new one, uninstall it in Device Manager first, then click “Install virtual display driver”',
  '虚拟屏驱动装了但没在运行，点「安装虚拟屏驱动」重新启用':
    'The virtual display driver is installed but not running; click “Install virtual display driver” to turn it back on',
  '虚拟屏驱动在运行，但没有回应（可能是旧版本）':
    'The virtual display driver is running but not responding (it may be an old version)',
  '还没装虚拟屏驱动：点「安装虚拟屏驱动」':
    'The virtual display driver isn’t installed yet: click “Install virtual display driver”',
  '虚拟屏驱动没有回应：点「安装虚拟屏驱动」重装，或者重启电脑后再试':
    'The virtual display driver isn’t responding: click “Install virtual display driver” to reinstall it, or restart the computer and try again',
  '虚拟屏驱动没接受命令：重启电脑后再试':
    'The virtual display driver didn’t accept the command: restart the computer and try again',
  '虚拟屏没有接到桌面上：到 Windows 设置 › 系统 › 屏幕，选中它、设成「扩展这些显示器」':
    'The virtual display isn’t part of the desktop: in Windows Settings › System › Display, select it and set it to “Extend these displays”',
  '虚拟屏现在在复制别的屏幕：到 Windows 设置 › 系统 › 屏幕，把多显示器设成「扩展这些显示器」':
    'The virtual display is mirroring another screen: in Windows Settings › System › Display, set multiple displays to “Extend these displays”',
  '读不到 Windows 的屏幕排列：{e}': 'Couldn’t read the Windows display layout: {e}',
  '电脑操作组件找不到这块虚拟屏，重启电脑后再试（{e}）':
    'The computer control component can’t find this virtual display; restart the computer and try again ({e})',
  安装虚拟屏驱动: 'Install virtual display driver',
  虚拟屏驱动: 'Virtual display driver',
  先装好下面的虚拟屏驱动: 'Install the virtual display driver below first',
  已安装: 'Installed',
  '正在安装，可能要几分钟…': 'Installing. This can take a few minutes…',
  '关掉工作屏以后，这块虚拟屏还在 Windows 的桌面上。不要它了，就在设备管理器里卸载「Virtual Display Driver」。':
    'The virtual display stays part of the Windows desktop after the work screen has closed. To be rid of it, uninstall “Virtual Display Driver” in Device Manager.',
  '工作屏要用「Virtual Display Driver」。安装时会下载它，Windows 会问你要一次管理员权限。':
    'The work screen needs “Virtual Display Driver”. It is downloaded for the installation, and Windows asks you once for administrator rights.',
  '只有 Windows 要装虚拟屏驱动': 'Only Windows needs the virtual display driver',
  '装虚拟屏驱动失败：{v0}': 'Couldn’t install the virtual display driver: {v0}',
  '虚拟屏驱动没有这台电脑（{v0}）能用的版本': 'The virtual display driver has no version for this computer ({v0})',
  '下载虚拟屏驱动失败（{v0}），可以到 {v1} 手动安装':
    'Couldn’t download the virtual display driver ({v0}); you can install it manually from {v1}',
  '下载的虚拟屏驱动校验不对，没有安装':
    'The downloaded virtual display driver failed verification, so it wasn’t installed',
  '没有允许管理员权限，虚拟屏驱动没有装':
    'Administrator permission wasn’t granted, so the virtual display driver wasn’t installed',
  '虚拟屏驱动装好了，重启电脑后才能用': 'The virtual display driver is installed; restart the computer to use it',
  '虚拟屏驱动装上了，但还没运行起来：重启电脑后再试':
    'The virtual display driver is installed but isn’t running yet: restart the computer and try again',
};
