/**
 * Covers pairing, device permissions, connection loss, the tunnel and log lines for remote use,
 * keyed by the Chinese text. The pairing form is a computed key because a template literal cannot
 * be a bare property name; its line breaks and tags are part of the key, so indenting it would
 * make a different key. Its two versions share the same markup and differ only in wording and the
 * aria-label. Lower-case reasons such as "not a read-only command" are worded to follow a colon.
 * With v0 at 1, the wrong-code message is meant to read "1 more time", with 3 "3 more times".
 */
export default {
  '电脑上的 Lumivane 还在准备手机要用的部分，请过一分钟再试':
    'Lumivane on the computer still prepares what phones need. Try again in a minute',
  不是手写文件: 'Not a file of handwriting',
  解析不了: 'This can’t be read',
  只能看: 'View only',
  能操作: 'Can operate',
  能审批: 'Can approve',
  '发布远程地址失败：': 'The computer’s address could not be published:',

  '电脑上不能远程调用 {ch}': '{ch} can’t be called remotely on the computer',
  '这台设备的权限不够（要「{need}」）：在电脑上的「设置 → 手机远程」里调整':
    'This device may not do that (it needs “{need}”): change it on the computer, under Settings → Phone remote',
  '这个页面和电脑上的版本对不上，请重新打开它（{ch}，第 {n} 项）':
    'This page does not match the version on the computer; open it again ({ch}, item {n})',
  电脑: 'Computer',
  平板: 'Tablet',
  手机: 'Phone',
  '配对码错了太多次，已作废：请在电脑上重新生成':
    'Too many wrong codes: this one no longer works. Create a new one on the computer',
  '配对码不对（还能试 {v0} 次）': 'Wrong code (you can try {v0} more {v0|time|times})',
  '配对码不对，请稍后再试': 'Wrong code. Please try again later',
  '配对请求太频繁，请一分钟后再试': 'Too many pairing requests. Please try again in a minute',
  请求格式不对: 'The request can’t be read',
  '电脑上还没有配对码，或者已经过期：在电脑「设置 → 手机远程」里点「生成配对码」':
    'The computer shows no pairing code, or it has expired: choose “Create a pairing code” on the computer, under Settings → Phone remote',
  '[remote] 设备「{name}」用 6 位码配对（没有高熵配对密钥：明文网络上这一步可被嗅探，建议用二维码或 Tailscale / 隧道）':
    '[remote] The device “{name}” was paired by its 6-digit code without a key of its own: on an open network others could read along',
  '[remote] 设备「{name}」用旧的令牌方式（/bot）认证：请把 Lumivane 升级到新版':
    '[remote] Device “{name}” signs in the old way, with a token (/bot): update its Lumivane',
  '[remote] 设备「{name}」用旧的令牌方式（{label}）认证：请把手机上的 Lumivane 升级到新版；这种方式以后会去掉':
    '[remote] The device “{name}” uses its old token ({label}): please update Lumivane on the phone, since this will stop working',
  '[remote] 设备「{name}」用网址里的令牌连 /ws（旧版页面）：请在手机上刷新页面；这种方式以后会去掉':
    '[remote] The device “{name}” connects with a token in its address (an old page): please reload the page on the phone, since this will stop working',
  '[remote] 设备「{name}」升级 /ws 的来源和领票时不同（经代理，只记日志）':
    '[remote] The device “{name}” connects from elsewhere than it asked for its ticket (through a proxy; only noted)',
  '[remote] 设备「{name}」升级 /ws 的来源和领票时不同（v2 有签名保护，双栈 IPv4 / IPv6 会这样，只记日志）':
    '[remote] The device “{name}” connects from elsewhere than it asked for its ticket (signed, so only noted: phones with IPv4 and IPv6 do that)',
  '电脑上的界面文件不完整：请重新安装 Lumivane':
    'Files of the interface are missing on the computer: please reinstall Lumivane',
  电脑上没打开语义搜索: 'Semantic search isn’t on on the computer',
  '[remote] 拒绝 {request}：{why}不合格（Host={host} Origin={origin}）':
    '[remote] Refused {request}: bad {why} (Host={host} Origin={origin})',
  配对失败: 'Pairing failed',
  '端口 {port} 被别的程序占用了': 'Another program uses port {port}',
  手机远程连接时不能截取电脑窗口: 'A phone can’t take pictures of the computer’s window',
  'Corvash 的工具要在电脑上给这台设备打开「批 Corvash 工具」才能在手机上批':
    'Tools of Corvash can be approved from this device once “Approve Corvash tools” is switched on for it on the computer',
  '下载通道程序失败（{status}）': 'Couldn’t download the tunnel’s program ({status})',
  '发布者没有给出通道程序的校验值，没有安装':
    'The publisher names no checksum for the tunnel’s program, so it was not installed',
  '下载到的通道程序和发布者给的校验值对不上，没有安装':
    'The tunnel’s program does not match the publisher’s checksum, so it was not installed',
  'Cloudflare 暂时限制了新建通道，稍后自动重试':
    'Cloudflare limits new tunnels for now; Lumivane will try again by itself',
  '通道程序启动失败：': 'The tunnel’s program didn’t start: ',
  '外网通道断了，正在重建…': 'The tunnel broke; opening a new one…',
  '（检查网络后重新打开开关）': ' (check the network, then switch it on again)',
  'Tailscale（在外面也能连）': 'Tailscale (also from elsewhere)',
  '局域网（同一个 Wi-Fi）': 'Local network (same Wi-Fi)',
  已和电脑断开: 'Disconnected from the computer',
  电脑已断开这台设备: 'The computer has disconnected this device',
  '这台设备已被电脑移除，刷新页面重新配对': 'The computer has removed this device. Reload the page to pair again',
  电脑关闭了远程连接: 'The computer closed the remote connection',
  电脑打开了另一个书库: 'The computer has opened another library',
  '电脑打开了另一个书库。先留一份没保存的内容，再刷新页面':
    'The computer has opened another library. Keep a copy of what isn’t saved, then reload this page',
  '电脑打开了另一个书库。之前在这里写的都在原来的书库「{name}」里。':
    'The computer has opened another library. What you wrote here before is in the former one, “{name}”.',
  '和电脑的连接断了，正在重连…': 'Lost the connection to the computer. Reconnecting…',
  '连不上电脑，正在找它的新地址…': 'Can’t reach the computer. Looking for its new address…',
  '电脑还未确认收到。消息已保留，可以重试。':
    'The computer has not confirmed the message. It was kept, and you can try again.',
  '正在连接电脑…': 'Connecting to the computer…',
  '那台电脑上的 Lumivane 太旧，请先更新它': 'Lumivane on that computer is too old. Update it first',
  那里回应的不是显示这个配对码的电脑: 'What answered there is not the computer that shows this code',
  '连不上电脑：确认电脑上的 Lumivane 开着': 'Can’t reach the computer: make sure that Lumivane is running there',
  安卓手机: 'Android phone',
  安卓平板: 'Android tablet',
  [`<h1>连接电脑上的 Lumivane</h1>
<p>在电脑上打开「设置 → 手机远程」，点「生成配对码」，把 6 位数字填在这里。只需要配对一次。</p>
<input inputmode="numeric" autocomplete="one-time-code" placeholder="······" aria-label="配对码">
<p class="remote-error" role="alert"></p>
<button type="submit" disabled>配对</button>`]: `<h1>Connect to Lumivane on your computer</h1>
<p>On the computer, open Settings → Phone remote, choose “Create a pairing code”, and enter the 6 digits here. This is needed only once.</p>
<input inputmode="numeric" autocomplete="one-time-code" placeholder="······" aria-label="Pairing code">
<p class="remote-error" role="alert"></p>
<button type="submit" disabled>Pair</button>`,
  导入本机文件: 'importing a file from this computer',
  认不出的工具: 'an unrecognised tool',
  外部工具的写操作: 'a write action by an external tool',
  外壳或信任配置: 'shell or trust settings',
  看不出要运行什么: 'can’t tell what would run',
  不是只读的命令: 'not a read-only command',
  '此操作需要在电脑上完成。': 'Use the computer for this action.',
  '「本对话都允许」和规则只能在电脑上设': '“Allow for this chat” and rules can only be set on the computer',
  '这个操作只能在电脑上批准：{why}': 'This can only be approved on the computer: {why}',
  '请从远程 Zarize 的 Corvash 设置发送。': 'Send these settings from the remote Zarize composer.',
  '要在电脑上打开过、或从这里选过的文件夹才能设为项目':
    'Only a folder that was opened on the computer or chosen here can become a project',
  '这台设备只能用已有的项目；新的文件夹要在电脑上选，或由「能审批」的设备选':
    'This device can only use existing projects. Choose a new folder on the computer, or with a device that may approve',
  '文件没有传完，请再试一次': 'The file did not arrive whole. Try again',
  这个文件只能在电脑上改: 'This file can only be changed on the computer',
} satisfies Record<string, string>;
