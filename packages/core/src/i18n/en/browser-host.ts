/**
 * Holds the English for the built-in browser's surroundings: extensions, ad blocking, downloads,
 * sign-in through Chrome, and fetching videos with yt-dlp and ffmpeg. The texts for a video follow
 * its course, from preparing through retries and merging to the reasons for a failure. A
 * placeholder can carry a tool's name, so one entry serves several tools: stage = ffmpeg and
 * status = 404 give "ffmpeg could not be downloaded (404)". Other figures are fixed in both key
 * and value, such as the 10 minutes for a sign-in, the 32 letters of an extension ID and the 403;
 * if the behaviour changes, both sides need new wording. Texts that end in a colon have no space
 * after it, so whatever is appended has to bring its own.
 */
export default {
  // Extensions
  '读不到 manifest.json': 'Can’t read manifest.json',
  '没认出插件 ID：请粘贴 Chrome 网上应用店里插件页面的链接，或 32 位的插件 ID':
    'No extension ID found. Paste the link of the extension’s page in the Chrome Web Store, or its 32-letter ID',
  '下载插件失败（{status}）': 'The extension could not be downloaded ({status})',
  '应用店没有返回插件（可能已下架，或只能在 Chrome 里装）':
    'The store sent no extension (it may have been removed, or install only in Chrome)',
  '不认识的插件包格式（CRX v{version}）': 'Unknown extension package format (CRX v{version})',
  '插件包的签名不对，没有安装': 'The package’s signature is wrong, so it was not installed',
  '装好了，但加载失败：{v0}': 'Installed, but it failed to load: {v0}',
  '选择解压好的插件文件夹（里面有 manifest.json）': 'Choose the unpacked extension’s folder (with manifest.json in it)',
  '这个文件夹里没有 manifest.json': 'There is no manifest.json in this folder',
  插件没有启用: 'The extension is not enabled',
  这个插件没有弹出页: 'This extension has no popup',
  这个插件没有选项页: 'This extension has no options page',
  '下载广告规则失败（{reason}）': 'The ad-blocking rules could not be downloaded ({reason})',
  '广告拦截启动失败：': 'Ad blocking could not start:',
  '卸载旧翻译插件失败：': 'The old translation extension could not be removed:',
  '导入 Cookie 失败：': 'A cookie could not be imported:',

  // Downloads
  '保存下载记录失败：': 'The list of downloads could not be saved:',
  '文件不在了（可能被移动或删除）': 'The file is gone (it may have been moved or deleted)',
  位置不对: 'That is no place in the library',

  // Signing in through another browser
  'Chrome 没有响应': 'Chrome does not answer',
  '这台电脑上没有找到 Chrome（或 Edge）。装一个 Chrome 后再试。':
    'Neither Chrome nor Edge was found on this computer. Install Chrome and try again.',
  '已打开 Chrome：请在那个窗口里登录 {name}': 'Chrome is open: sign in to {name} in that window',
  '已打开 Chrome：请在那个窗口里登录要添加的 Google 账号': 'Chrome is open: sign in there to the Google account to add',
  '已打开 Chrome：请在那个窗口里登录 Google 账号': 'Chrome is open: sign in to your Google account in that window',
  '已登录，正在同步到 Lumivane…': 'Signed in. Bringing the sign-in to Lumivane…',
  '新账号登好了，正在同步到 Lumivane…': 'The new account is signed in. Bringing it to Lumivane…',
  'Chrome 窗口被关掉了，还没有登录完成': 'The Chrome window was closed before the sign-in was finished',
  '等了 10 分钟还没有登录完成': 'The sign-in was not finished within 10 minutes',

  // Videos
  '这个视频已经不在了，刷新网页再试': 'This video is gone. Reload the page and try again',
  '这个系统上没有现成的 yt-dlp': 'There is no ready-made yt-dlp for this system',
  '这个系统上没有现成的 ffmpeg': 'There is no ready-made ffmpeg for this system',
  '下载 {stage} 失败（{status}）': '{stage} could not be downloaded ({status})',
  '下载到的 {stage} 和发布者给的校验值对不上，没有安装。请再试一次':
    'The downloaded {stage} does not match its publisher’s checksum and was not installed. Please try again',
  解压失败: 'Unpacking failed',
  '压缩包里没有 {name}': 'The archive holds no {name}',
  还没装好下载工具: 'The download tools are not installed yet',
  读不出这个视频的格式: 'The formats of this video can’t be read',
  准备中: 'Preparing',
  更新下载工具: 'Updating the download tools',
  带上登录状态重试: 'Trying again with your sign-in',
  不带登录状态重试: 'Trying again without your sign-in',
  换一批下载地址重试: 'Trying again with fresh links',
  '第 {parts} 部分': 'Part {parts}',
  合并音视频: 'Merging picture and sound',
  提取音频: 'Extracting the sound',
  整理文件: 'Finishing the file',
  下载失败: 'Download failed',
  这个网页里没找到能下载的视频: 'No video to download was found on this page',
  '网站要求重新加载页面：刷新一下网页再下载': 'The site wants the page reloaded. Reload it and download again',
  要先在内置浏览器里登录这个网站: 'Sign in to this site in the built-in browser first',
  '在浏览器外面连不上这个网站，所以下载不了':
    'This site can’t be reached from outside the browser, so nothing was downloaded',
  '视频有版权保护（DRM），下载不了': 'The video is copy-protected (DRM) and can’t be downloaded',
  '网站拒绝了下载（403）': 'The site refused the download (403)',
  '视频不可用（私密或已删除）': 'The video is unavailable (private or deleted)',
} satisfies Record<string, string>;
