/**
 * Provides the English for checking, downloading and installing updates, both for packaged apps
 * and for Git clones, keyed by the Chinese text. Several entries begin alike, which matters when
 * filled text is traced back to its key. “Version 2.1 is available” fits both `Version {v}`, which
 * would capture the 16 characters “2.1 is available”, and `Version {v} is available`, which
 * captures only the 3 of “2.1”; `refilled` takes the pattern that captures least, so the second
 * wins. Keep the fixed words of such entries distinct, or they can no longer be told apart.
 */
export default {
  '检查更新失败（{status}）': 'Couldn’t check for updates ({status})',
  更新信息格式不对: 'The update information can’t be read',
  '更新信息没有制作者的有效签名，所以不采用':
    'The update information has no valid signature of Lumivane’s makers, so it wasn’t used',
  '网站上的版本 {v} 不比现在的新，所以没有安装':
    'Version {v} on the site is no newer than this one, so it wasn’t installed',
  没有适合这台电脑的安装包: 'There is no installer for this computer',
  '下载失败（{status}）': 'Download failed ({status})',
  '下载的文件校验不通过，请重试': 'The downloaded file is not the published one. Please try again',
  '安装包没能启动：{why}': 'The installer didn’t start: {why}',
  '找不到 app 的位置': 'Can’t find where the app is installed',
  解压更新包失败: 'The update couldn’t be unpacked',
  '更新包里没有 app': 'There is no app in the update',
  这个系统不支持自动更新: 'This system can’t update by itself',
  这个版本没有可以检查更新的网站: 'This version has no site to check for updates',
  '电脑上没有 Git，没法检查更新': 'Git is not installed, so updates can’t be looked for',
  '这个文件夹不是用 Git 克隆的，没法检查更新：要新版本，请重新下载':
    'This folder is no Git clone, so updates can’t be looked for. For a newer version, download it again',
  '这个文件夹里有你自己的改动，所以没法自动更新：请用 Git 把新版本合并进来':
    'This folder has changes of your own, so it can’t update by itself. Merge the new version with Git',
  '这个克隆没有跟着哪个远程分支，没法检查更新': 'This clone follows no remote branch, so updates can’t be looked for',
  '远程仓库没有网页：{address}': 'The remote repository has no web page: {address}',

  '版本 {v}': 'Version {v}',
  '正在检查…': 'Checking…',
  '正在下载 {got} / {total}': 'Downloading {got} of {total}',
  '正在安装，马上重新打开…': 'Installing. The app reopens in a moment…',
  '有新版本 {v}': 'Version {v} is available',
  已是最新版本: 'Up to date',
  去官网下载: 'Go to the download page',
  更新并重新打开: 'Update and reopen',
  检查更新: 'Check for updates',
  '正在安装…': 'Installing…',
  '新版本 {v}': 'New version {v}',
  更新: 'Update',
  下载: 'Download',
  这个版本不再提示: 'Don’t mention this version again',
} satisfies Record<string, string>;
