/**
 * Covers signing in to cloud drives and the errors met while listing, uploading, downloading and
 * deleting there. Shared messages take the drive as {name}; those that concern one service spell
 * it out. Many failures come in two wordings, one with a detail in {v0} and one with only a
 * {status}, and English may place these in another order than the Chinese. {CLOUD_PORT} is filled
 * in by name like the others, whereas 10 minutes, 150 MB and 250 MB are fixed words: changing such
 * a limit in the code means editing both key and value here.
 */
export default {
  // Signing in
  不认识的网盘: 'Unknown cloud drive',
  '还没有 {name} 的应用 ID': 'No {name} app ID yet',
  '还没有 {name} 的客户端密钥': 'No {name} client secret yet',
  '等了 10 分钟还没有授权完成': 'Authorisation didn’t finish within 10 minutes',
  '可以关掉这个页面，回到 Lumivane 了（连接结果在 Lumivane 的同步设置里）。':
    'You can close this page and return to Lumivane (the result is shown in Lumivane’s sync settings).',
  '端口 {CLOUD_PORT} 被占用了，关掉占用它的程序再试':
    'Port {CLOUD_PORT} is in use. Close the program using it and try again.',
  '打不开浏览器：{message}': 'Can’t open the browser: {message}',
  已授权: 'Authorised',
  没有完成授权: 'Authorisation not completed',
  没有同意授权: 'Access was not granted',
  '这个页面不属于正在进行的那次授权，请回到 Lumivane 再试':
    'This page does not belong to the sign-in that is under way. Return to Lumivane and try again.',
  '{name} 授权失效了，请在设置里重新连接': '{name} authorisation expired. Reconnect in Settings.',
  '{name} 登录失败：{v1}': '{name} sign-in failed: {v1}',
  '{name} 没有给长期授权（refresh token），请重新连接':
    '{name} didn’t grant long-term access (refresh token). Please reconnect.',

  // The drives
  '{name} 说请求太频繁了，过一会儿再同步': '{name} says there are too many requests. Syncing will resume shortly.',
  '{name} 服务器暂时出错（{status}），过一会儿再同步': '{name} server error ({status}). Syncing will resume shortly.',
  '读 {name} 文件列表失败：{v0}': 'Failed to read the {name} file list: {v0}',
  '上传到 {name} 失败：{v0}（{path}）': 'Upload to {name} failed: {v0} ({path})',
  '上传到 {name} 失败（{status}）：{path}': 'Upload to {name} failed ({status}): {path}',
  '从 {name} 下载失败：{v0}（{path}）': 'Download from {name} failed: {v0} ({path})',
  '从 {name} 下载失败（{status}）：{path}': 'Download from {name} failed ({status}): {path}',
  '删除 {name} 文件失败：{v0}（{path}）': 'Failed to delete {name} file: {v0} ({path})',
  'Dropbox 变化通知出错（{status}）': 'Dropbox change notification error ({status})',
  '读 Dropbox 游标失败：{v0}': 'Failed to read the Dropbox cursor: {v0}',
  '读不到 Dropbox 账号（{status}）：{v1}': 'Can’t read the Dropbox account ({status}): {v1}',
  '在 Dropbox 上建同步文件夹失败：{v0}': 'Failed to create the sync folder on Dropbox: {v0}',
  '上传到 Dropbox 失败（{status}，文件可能超过 150MB）：{path}':
    'Upload to Dropbox failed ({status}; the file may exceed 150 MB): {path}',
  'Google Drive 出错：{v0}': 'Google Drive error: {v0}',
  '在 Google Drive 上建文件夹失败：{v0}': 'Failed to create a folder on Google Drive: {v0}',
  'Google Drive 上没有这个文件：{path}': 'This file isn’t on Google Drive: {path}',
  'OneDrive 出错：{v0}': 'OneDrive error: {v0}',
  'OneDrive 变化通知出错：{v0}': 'OneDrive change notification error: {v0}',
  '上传到 OneDrive 失败：文件超过 250MB（{path}）': 'Upload to OneDrive failed: file exceeds 250 MB ({path})',
} satisfies Record<string, string>;
