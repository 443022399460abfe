/**
 * Gives the English for the sync settings page: the switches, the progress of a run and the
 * connection form, each entry keyed by its Chinese source text. A key must stay identical to the
 * text looked up, so rewording the Chinese means changing it here too. Placeholders keep their
 * names on both sides, and `{n|minute|minutes}` lets the number choose a word. Within `english`,
 * entries are also matched backwards by `sourceText`: “Every 15 minutes” fits `Every {n}
 * {n|minute|minutes}`, yields n = 15 and leads back to the Chinese key. A placeholder dropped from
 * the English could not be recovered on that way.
 */
export default {
  同步: 'Sync',
  同步到: 'Sync with',
  '每台电脑连同一个网盘、同一个文件夹，书库就会一样；Zarize 的对话留在各自的电脑上。登录信息加密保存在这台电脑上。':
    'Connect each computer to the same drive and folder, and the library is the same on all. Zarize’s chats stay on their own computer. The sign-in is stored encrypted on this computer.',
  '这里没有系统钥匙串可用，能读你文件的人或程序也能解开它。':
    'There is no system keychain here: people and programs that can read your files can decrypt it too.',
  自动同步: 'Sync automatically',
  '打开 Lumivane 时、改动之后不久，再加上定时': 'At the start, soon after changes, and at intervals',
  同步间隔: 'Sync interval',
  '每隔 {n} 分钟': 'Every {n} {n|minute|minutes}',
  '同步停下了，到「设置 → 同步与备份」看看：{reason}': 'Sync has stopped. See Settings → Sync and backup: {reason}',
  '书库没能备份，到「设置 → 同步与备份」看看：{reason}':
    'The library was not backed up. See Settings → Sync and backup: {reason}',
  '同步时有 {n} 个文件要你看看，在「设置 → 同步与备份」里':
    'Sync left {n} {n|file|files} for you to look at. See Settings → Sync and backup',

  // A run
  '正在查看两边的文件…': 'Looking at both sides…',
  '正在查看两边的文件… {done}': 'Looking at both sides… {done}',
  '正在比较… {done} / {total}': 'Comparing… {done} / {total}',
  '正在传输… {done} / {total}': 'Transferring… {done} / {total}',
  '正在删除… {done} / {total}': 'Deleting… {done} / {total}',
  还没有同步过: 'Not synced yet',
  '上次同步：{time}': 'Last synced: {time}',
  '{time} 没能同步完': 'Sync did not finish: {time}',
  两边一样: 'Both sides are the same',
  '上传 {uploaded}，下载 {downloaded}，删除 {deleted}':
    '{uploaded} uploaded, {downloaded} downloaded, {deleted} deleted',
  立即同步: 'Sync now',
  '冲突副本：{n} 个': 'Conflict copies: {n}',
  '两边改了同一处时，没留下的那个版本在这里。看过之后可以删掉。':
    'Where both sides changed the same spot, the version that was not kept is here. Delete it once you have looked.',
  打开冲突文件夹: 'Open conflicts folder',
  '…一共 {n} 个': '…{n} in all',

  // The connection
  服务器地址: 'Server address',
  账号: 'Account',
  网盘上的文件夹: 'Folder on the drive',
  '已保存，不改就留空': 'Saved; leave empty to keep it',
  '有的网盘要用「应用密码」': 'Your password, or an app password',
  'http:// 的连接不加密，密码和书库在路上别人看得到。':
    'With http:// nothing is encrypted: others on the way can read the password and the library.',
  '网盘不认现在的账号或密码，请重新填写。': 'The server refuses this account or password. Enter them again.',
  测试连接: 'Test connection',
  连得上: 'The connection works',
  '正在连接…': 'Connecting…',
  保存并同步: 'Save and sync',
  断开连接: 'Disconnect',
  '这台电脑不再同步，并忘掉登录信息。两边的文件都不会动。':
    'This computer stops syncing and forgets the sign-in. No file on either side is touched.',
  '连接 {name}': 'Connect {name}',
  '请在浏览器里完成授权…': 'Finish signing in in your browser…',
  '已连接：{account}': 'Connected: {account}',
  '授权到 {time} 为止': 'Authorised until {time}',
  '应用 ID': 'App ID',
  客户端密钥: 'Client secret',
  留空就用自带的: 'Leave empty for the built-in one',
  '要先在 {name} 登记一个你自己的应用（免费，每台电脑用同一个）：':
    'First register an app of your own with {name} (free; use the same one on every computer):',
  '新建一个 App folder 类型的应用，在 Permissions 里勾上 files.content.read 和 files.content.write，把 {redirect} 加进 Redirect URIs。App key 就是应用 ID。':
    'Create an app of the type “App folder”, tick files.content.read and files.content.write under Permissions, and add {redirect} to its Redirect URIs. Its App key is the app ID.',
  '新建项目并启用 Google Drive API，再建一个「桌面应用」类型的 OAuth 客户端，把它的 ID 和密钥填在这里。应用在「测试」状态时，授权只管七天。':
    'Create a project, enable the Google Drive API, create an OAuth client of the type “Desktop app”, and enter its ID and secret here. While the app’s status is “Testing”, an authorisation lasts only seven days.',
  '在「应用注册」里新建一个应用，帐户类型选包括个人帐户的那一项，平台选「移动和桌面应用程序」，重定向 URI 填 {redirect}。「应用程序(客户端) ID」就是应用 ID。':
    'Under App registrations, add an app whose account types include personal accounts, with the platform “Mobile and desktop applications” and the redirect URI {redirect}. Its “Application (client) ID” is the app ID.',
} satisfies Record<string, string>;
