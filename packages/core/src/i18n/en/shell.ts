/**
 * Provides the English for the app's frame: library problems, file dialogs, warnings before work
 * is ended, and the tray. Some texts quote labels kept elsewhere: the disconnected-library message
 * names "Where the library is", which is the value for that heading in settings.ts, and the
 * background notice names "Quit Lumivane" from the tray group. Reword such a label and its
 * quotation together, or users will look for words that aren't on screen. "Open it" and "Stay
 * here" are short because they lean on the message about the former library. Counts choose whole
 * phrases where the verb changes: 1 gives "1 thing needs you", 2 gives "2 things need you".
 */
export default {
  有功能没能启动: 'A feature could not start',
  '其余功能照常可用。重新启动后仍是这样的话，请重新安装 Lumivane。':
    'Everything else works as usual. If this remains after a restart, please install Lumivane again.',
  快速打开: 'Quick open',
  英文界面: 'The English interface',
  使用指南: 'User guide',
  权限确认: 'Permission cards',
  多个窗口里的同一段对话: 'One chat in several windows',
  'Corvash 的图标': 'Icons of Corvash',
  工作区: 'Workspace',
  网页的翻译和摘录: 'Translating and excerpting web pages',
  书签导入: 'Bookmark import',
  '项目的 Git': 'Git in projects',
  语义搜索: 'Semantic search',
  意外退出后自动重新打开: 'Reopen automatically after an unexpected quit',
  系统应用菜单里的图标: 'Icon in the system’s application menu',
  后台运行: 'Running in the background',

  // Saving and library files
  '磁盘没有写全，原来的内容没有动：{path}': 'The disk did not take everything; the former content is untouched: {path}',
  '没能写完 {target}；完整的内容在 {whole}': 'Could not finish writing {target}; the whole content is in {whole}',
  '{target} 正被别的程序占用': 'Another program is using {target}',
  尚未打开书库: 'No library is open yet',
  '找不到书库文件夹 {path}。它所在的磁盘接上了吗？': 'The library folder {path} can’t be found. Is its disk connected?',
  '「{name}」是一个集合，它的书库是外面的文件夹「{library}」':
    '“{name}” is a collection. Its library is the folder around it, “{library}”',
  '「{name}」里没有集合，书库在里面的文件夹「{library}」':
    '“{name}” has no collections of its own. The library is the folder “{library}” in it',
  '仍用「{name}」': 'Use “{name}” anyway',
  '「{name}」里还有你的其他文件和各个程序的设置':
    '“{name}” also holds your other files and the settings of all programs',
  '用作书库的话，同步和备份会把它们全部带走。': 'As a library, all of that would go along with every sync and backup.',
  '在里面新建文件夹「{name}」': 'Make a folder “{name}” in it',
  '书库 {path} 又在了': 'The library {path} is back',
  '刚才写的内容留在本机书库里：{root}': 'What you have written meanwhile stays in the library on this computer: {root}',
  打开原来的书库: 'Open it',
  留在本机书库: 'Stay here',
  '现在打开的是本机书库，原来的书库没有动过。接上磁盘，它就会自己打开；文件夹换了名字或地方的话，在设置的「书库位置」里重新选它。':
    'The library on this computer is open instead; yours is untouched. It opens by itself once its disk is connected. If the folder was renamed or moved, choose it again under “Where the library is” in the settings.',
  '路径越界：{rel}': 'This path leaves the library: {rel}',
  选择书库位置: 'Choose where the library is kept',
  用作书库: 'Use as library',
  导入原文: 'Import sources',
  原文: 'Sources',
  只能导入刚选的文件: 'Only files that were just picked can be imported',

  // Dialogs
  打开: 'Open',
  保存: 'Save',
  名称: 'Name',
  新建文件夹: 'New folder',
  全部文件: 'All files',
  这里没有可选的: 'Nothing to choose here',
  替换已有的文件: 'Replace the existing file',

  // Commands
  新建窗口: 'New window',
  关闭窗口: 'Close window',

  // Before something ends that is still going on
  还有事情没做完: 'Something is still going on',
  '{n} 个文件还在下载': '{n} {n|file|files} still being downloaded',
  '{n} 段对话还在回答': '{n} {n|chat|chats} still being answered',
  '终端里还在运行 {names}': 'Still running in the terminal: {names}',
  '{n} 个后台任务在跑': '{n} {n|task|tasks} running in the background',
  退出会停下没做完的事: 'Quitting ends what is still going on',
  停下并退出: 'Stop and quit',
  打开另一个书库会停下没做完的事: 'Opening another library ends what is still going on',
  停下并打开: 'Stop and open',
  重新启动会停下没做完的事: 'A restart ends what is still going on',
  停下并重新启动: 'Stop and restart',

  // Without a tray
  'Lumivane 还在后台运行': 'Lumivane goes on in the background',
  '再打开一次 Lumivane，窗口就回来。要让它停下，回到窗口后在菜单里点「退出 Lumivane」。':
    'Open Lumivane again to get its window back. To end it, choose “Quit Lumivane” in the menu there.',

  // Tray
  '打开 Lumivane': 'Open Lumivane',
  '退出 Lumivane': 'Quit Lumivane',
  '要退出 Lumivane 吗？': 'Quit Lumivane?',
  只关闭这个窗口: 'Only close this window',
  开机时在后台启动: 'Start in the background at login',
  定时任务: 'Scheduled tasks',
  '{n} 段对话等着接着做': '{n} {n|chat|chats} waiting to go on',
  '{n} 个后台命令在跑': '{n} background {n|command|commands} running',
  '{n} 个 Bot 在跑': '{n} {n|bot|bots} running',
  '{n} 件事等你': '{n} {n|thing needs|things need} you',
  '{n} 台配对的设备可以连进来': '{n} paired {n|device|devices} can connect',
  '恢复所有 Bot': 'Resume all bots',
  '暂停所有 Bot': 'Pause all bots',
} satisfies Record<string, string>;
