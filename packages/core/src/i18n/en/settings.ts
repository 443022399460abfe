/**
 * Translates the settings pages, the trash, the help links and the questions asked when syncing
 * stops over missing or differing files. Some values are fragments: "today at {hm}" is lower case
 * to sit inside "Found {time} while syncing", and " and others" keeps its leading space to follow
 * a list. Month 3, day 14 and 09:30 give "3/14 at 09:30". A count can also choose verbs and
 * pronouns: for 1 the text reads "Make 1 file on all devices what it is in this library?", for 2
 * "2 files" and "they are". The 30 days and the .sync/deleted folder are plain text here, so they
 * must agree with what syncing does.
 */
export default {
  // General
  语言: 'Language',
  下载语言包: 'Download the language pack',
  删除语言包: 'Remove the language pack',
  '语言包下载失败：{error}': 'The language pack could not be downloaded: {error}',
  'Coding（嵌入本机 VS Code）': 'Coding (embedded local VS Code)',
  'Zarize 对话的侧边栏里可以打开 VS Code': 'VS Code can then be opened in the side pane of a Zarize chat',
  '音乐（多轨编辑与 AI 作曲）': 'Music (multitrack editing and composing with AI)',
  触感反馈: 'Haptic feedback',
  打开时: 'When opened',
  直接刷短剧: 'Go straight to the practice feed',
  打开时刷哪个集合: 'Which collection the feed starts with',
  上次刷的: 'That of last time',
  全部集合: 'All collections',

  // Look
  界面: 'Theme',
  版本: 'Variant',
  外观: 'Appearance',
  配色: 'Card colours',

  // Reading
  卡片与原文联动: 'Cards and sources',
  双向: 'Both ways',
  '点卡片跳到原文高亮，点高亮在节点里定位卡片':
    'Clicking a card goes to its highlight, clicking a highlight finds its card in the map',
  '卡片 → 原文': 'Card → source',
  只在点卡片时跳到原文: 'Only clicking a card goes to the source',
  '原文 → 卡片': 'Source → card',
  只在点高亮时定位卡片: 'Only clicking a highlight finds its card',
  不联动: 'Apart',
  '两边各自浏览，互不跳转': 'Each side stays where it is',
  'EPUB 电子书': 'EPUB books',
  翻页方式: 'Turning pages',
  宽屏一屏两页: 'Two pages at once on a wide screen',
  上下滚动: 'Scroll',
  左右翻页: 'Page by page',
  显示方式: 'Show it',
  一直显示: 'Always',
  自动隐藏: 'When needed',
  从不显示: 'Never',
  识别: 'Text recognition',
  图片识别为文字后保留原图: 'Keep the picture after its text was recognised',

  // Library
  书库: 'Library',
  书库位置: 'Where the library is',
  '书库就是一个普通的文件夹，里面的卡片、脑图和原文都是普通文件。':
    'The library is a plain folder: its cards, maps and sources are ordinary files.',
  回收库: 'Trash',
  '正在读取…': 'Reading…',
  '回收库是空的。': 'The trash is empty.',
  '还有 {v0} 项': 'and {v0} more',
  清空回收库: 'Empty the trash',
  '正在清空…': 'Emptying…',
  '永久删除回收库里的 {length} 项？': 'Delete the {length} {length|item|items} in the trash for good?',
  '删掉就找不回来了，之前删除的集合、原文也不能再用撤销恢复。':
    'They can’t be brought back, and undo can no longer restore the collections and sources deleted before.',
  回收库已清空: 'The trash is empty now',
  '没清空：{message}': 'The trash was not emptied: {message}',

  // A sync run that stopped
  '今天 {hm}': 'today at {hm}',
  '昨天 {hm}': 'yesterday at {hm}',
  '{v0} 月 {v1} 日 {hm}': '{v0}/{v1} at {hm}',
  '{remoteName}上少了 {n} 个文件，这台设备上还有':
    '{n} {n|file is|files are} missing on {remoteName} but still on this device',
  '这台设备上少了 {n} 个文件，{remoteName}上还有':
    '{n} {n|file is|files are} missing on this device but still on {remoteName}',
  '「{name}」{n} 个': '{n} in “{name}”',
  ' 等': ' and others',
  '{time} 同步时发现的，同步先停下了，两边的文件都没动。涉及：{sets}{v2}。':
    'Found {time} while syncing. Syncing has stopped, and no files were touched on either side. Concerned: {sets}{v2}.',
  '如果不是你在别的设备上删的，多半是那台设备同步出了岔子，选「{restore}」。':
    'If you did not delete them on another device, its syncing has probably gone wrong: choose “{restore}”.',
  '如果不是你在这台设备上删的，选「{restore}」。': 'If you did not delete them on this device, choose “{restore}”.',
  '把这台设备上的传回{remoteName}': 'Send them back to {remoteName}',
  '从{remoteName}取回这台设备': 'Fetch them from {remoteName}',
  照删: 'Delete them too',
  留下这个书库里的: 'Keep what this library has',
  '用{remoteName}上的': 'Use what {remoteName} has',
  '这个书库是拷来的，或者是恢复的备份：有 {n} 个文件在{remoteName}上后来改过或者删掉了':
    'This library is a copy or a restored backup: {n} of its files were changed or deleted on {remoteName} since',
  '{remoteName}上的是后来的：换了电脑或硬盘，选「{take}」。想要备份里的旧内容，才选「{restore}」。':
    '{remoteName} has the later versions: on a new computer or disk, choose “{take}”. Choose “{restore}” only if you want the old contents of the backup.',
  '{name}：这里的是 {here}，{remoteName}上的是 {there}': '{name}: {here} here, {there} on {remoteName}',
  '{n} 张卡片会失去 {since} 以后写的内容。': '{n} {n|card loses|cards lose} what was written since {since}.',
  '{n} 个文件会失去 {since} 以后写的内容。': '{n} {n|file loses|files lose} what was written since {since}.',
  '没选上的版本留作冲突副本，每台设备上都能对比、换回。':
    'The versions that you don’t choose stay as conflict copies, which you can compare and bring back on every device.',
  '这个书库是别处的副本：有 {n} 个文件和{remoteName}上的不一样':
    'This library is a copy from elsewhere: {n} of its files {n|differs|differ} from {remoteName}',
  '所有设备上的 {n} 个文件，都换成这个书库里的？':
    'Make {n} {n|file|files} on all devices what {n|it is|they are} in this library?',
  '这个书库里的 {n} 个文件，都换成{remoteName}上的？':
    'Make {n} {n|file|files} in this library what {n|it is|they are} on {remoteName}?',
  '这台设备上的 {n} 个文件，换成{remoteName}上后来的样子？':
    'Make {n} {n|file|files} on this device what {n|it is|they are} on {remoteName} now?',
  '换下来的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。':
    'What they replace moves to the library’s .sync/deleted folder and can be found there for 30 days.',
  '照{remoteName}删掉这台设备上的 {n} 个文件？': 'Delete the {n} {n|file|files} on this device, as on {remoteName}?',
  '删掉的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。':
    'They move to the library’s .sync/deleted folder and can be found there for 30 days.',
  '照这台设备删掉{remoteName}上的 {n} 个文件？': 'Delete the {n} {n|file|files} on {remoteName}, as on this device?',
  '{remoteName2}上删掉的进它自己的回收站。': 'What is deleted on {remoteName2} goes to its own trash.',

  // Help
  帮助: 'Help',
  多台设备与备份: 'Several devices and backups',
  使用说明: 'Guide',
  '帮助目前只有中文和英文。': 'The help is only in Chinese and English so far.',
  '写使用说明失败：': 'The guide could not be written:',
  '迁移旧数据目录失败：': 'The former data folder could not be moved: ',
  官网: 'Web site',
  反馈与问题: 'Feedback and problems',
  隐私: 'Privacy',
} satisfies Record<string, string>;
