/**
 * Supplies the English for what a sync run reports: stops, conflicts, unreadable local files and
 * the cloud drive's failures, keyed by the Chinese message. Values are matched by name, so their
 * order may differ: the Chinese puts `{where}` first, the English last. The place phrases are
 * lower-case because they stand inside a sentence, as in “1 file is left only on this device”,
 * where n = 1 picks `file is`. Once in `english`, a value that ends its line, like `{v0}` after
 * “Can’t reach the cloud drive: ”, may itself be translated by `refilled`; a `{status}` in
 * brackets is carried over unchanged.
 */
export default {
  网盘: 'Cloud drive',
  还没有设置网盘: 'No cloud drive set up yet',
  '保存的登录信息已失效，请重新连接': 'The saved sign-in is no longer valid. Please reconnect.',
  '系统钥匙串锁着、拒绝了访问或者没有启动。请解锁后再同步；保存的密码没有动':
    'The system keychain is locked, refused access or is not running. Unlock it and sync again; the saved password is untouched',
  '被网盘限流（请求太频繁），已同步 {v0} 个文件，进度已保存，15 分钟后自动接着同步':
    'The cloud drive is rate-limiting us (too many requests). {v0} {v0|file|files} synced, progress saved; syncing resumes automatically in 15 minutes.',

  // The engine
  '这次同步要删掉{where}的 {n} 个文件（共 {total} 个），太多了，先停下。检查一下网盘文件夹是不是选对了。':
    'This sync would delete {n} of {total} files {where} — that’s too many, so it stopped. Check that the right cloud folder is selected.',
  '这个书库是拷来的，或者是恢复的备份：有 {n} 个文件只有{where}还有。留下还是删掉，等你决定。':
    'This library is a copy or a restored backup: {n} {n|file is|files are} left only {where}. Keep or delete them? That is for you to say.',
  '这个书库是拷来的，或者是恢复的备份：有 {n} 个文件在网盘上后来改过或者删掉了。留哪边的，等你决定。':
    'This library is a copy or a restored backup: {n} of its files were changed or deleted on the cloud drive since. Choose which ones to keep.',
  '这个书库是别处的副本：有 {n} 个文件和网盘上的不一样。留哪边的，等你决定。':
    'This library is a copy from elsewhere: {n} of its files {n|differs|differ} from the cloud drive. Choose which ones to keep.',
  这台设备上: 'on this device',
  网盘上: 'on the cloud drive',
  '另一台设备同时改了同一处：这里留的是你正在写的，那边的版本存进了冲突文件夹':
    'Another device edited the same spot at the same time. Your current text is kept here; the other version was saved to the conflicts folder.',
  '另一台设备同时改了同一处：现在是那边的版本，这台设备的存进了冲突文件夹':
    'Another device edited the same spot at the same time. Its version is here now; this device’s was saved to the conflicts folder.',
  '两边的内容不一样：这里留的是这台设备的，那边的版本存进了冲突文件夹':
    'The two sides differ. This device’s version is kept here; the other was saved to the conflicts folder.',
  '一边删掉或挪走了它，另一边却改过它：改过的留在原来的位置':
    'It was deleted or moved on one side, but changed on the other. The changed file stays in its old place.',
  '两台设备同时改了这首歌的同一处：这里留的是这台设备的，那边的版本放在它旁边':
    'Both devices changed the same place in this song: this device keeps its own, and the other version lies beside it',
  '另一台设备有一首同名的歌：这台设备的现在叫「{name}」':
    'Another device has a song of this name: the one of this device is now called “{name}”',
  '两台设备改了同一段文字：没留下的那个版本存进了冲突文件夹':
    'Two devices changed the same text. The version that was not kept was saved to the conflicts folder.',
  '另一边只删掉了这个集合的一部分：整个集合都留下了':
    'Another device deleted only part of this collection. All of it has been kept.',
  '一边删掉了这个集合，另一边却改过里面的内容：整个集合都留下了':
    'This collection was deleted on one side, but changed on the other. All of it has been kept.',
  '两台设备各有一份同名的原文：两份都留下了，这台设备的改名为「{name}」，它的摘录和批注也跟着它':
    'Two devices each have a source of this name. Both have been kept; this device’s is now called “{name}”, and its excerpts and annotations go with it.',
  同步停下了: 'The sync has stopped',
  '同步停下了。已经传好的都在，下次从这里接着来':
    'You stopped the sync. What has been transferred stays, and the next sync goes on from there',
  '已断开连接，同步停下了': 'Disconnected, so the sync has stopped',
  '请把账号和密码填在各自的栏里，不要写进地址':
    'Put the account and password into their own fields, not into the address',
  '这台电脑不信任网盘的证书（{v0}）。如果是你自己的服务器，把它的证书装进系统，再重新打开 Lumivane':
    'This computer does not trust the cloud drive’s certificate ({v0}). If the server is your own, add its certificate to the system and restart Lumivane',
  '网盘把请求转到了 {origin}，密码不会跟过去。如果它搬了家，请在设置里改地址':
    'The cloud drive redirects to {origin}, where the password is not sent. If it has moved, change the address in Settings',
  网盘的回答大得不正常: 'The cloud drive’s reply is unreasonably large',
  '很多 WebDAV 服务器没有回收站，删掉就找不回来了。':
    'Many WebDAV servers have no trash: what is deleted there can’t be brought back.',
  '这个名字用不了，没有同步': 'This name can’t be used, so the file was not synced.',
  '有个文件的名字和它只差大小写，没法都放下，它没有同步：给其中一个改名，就会同步':
    'Another file’s name differs only in case and there is no room for both, so this one was not synced. Rename one of them.',
  '有 {n} 个文件还在变，或者和{remoteName}列出的对不上，下次再同步：{path}':
    '{n} {n|file|files} kept changing or did not match the listing ({remoteName}), and are left for the next sync: {path}',

  // The library folder
  '读不了本机的文件夹「{v0}」（{v1}），这次先不同步': 'Can’t read the local folder “{v0}” ({v1}); skipping this sync',
  '读不了本机的文件「{rel}」（{v1}），这次先不同步': 'Can’t read the local file “{rel}” ({v1}); skipping this sync',
  '读不了本机的文件「{path}」，它还没有同步': 'Can’t read the local file “{path}”; it has not been synced',
  '书库位置已改变，请重新同步': 'The library location has changed. Sync again.',
  '「{name}」要和网盘上的书库合成一个吗？': 'Join “{name}” with the library on the drive?',
  '网盘文件夹「{folder}」里是另一个书库。一同步，两个书库的内容就混在一起，所有设备上都是。要分开的话，先停掉自动同步，再到同步设置里换一个网盘文件夹。':
    'The folder “{folder}” on the drive holds another library. Syncing mixes the contents of both, on all devices. To keep them apart, stop automatic sync, and then choose another folder on the drive in the sync settings.',
  '打开它，停掉自动同步': 'Open, stop syncing',
  '打开它，合成一个': 'Open and join',
  '「{rel}」现在只在 iCloud 云盘里，这次先不同步。在访达里右键点书库文件夹，选「立即下载」':
    '“{rel}” is only in iCloud Drive at present; skipping this sync. In the Finder, right-click the library’s folder and choose “Download Now”',
  '找不到书库文件夹 {path}，这次先不同步。它所在的磁盘接上了吗？':
    'The library folder {path} can’t be found; skipping this sync. Is its disk connected?',
  '「{path}」是一个链接，同步不会经过它读写文件': '“{path}” is a link, and sync neither reads nor writes through links',

  // WebDAV
  网络超时: 'Network timeout',
  '连不上网盘：{v0}': 'Can’t reach the cloud drive: {v0}',
  '连不上网盘（{status}），检查一下地址': 'Can’t reach the cloud drive ({status}). Check the address.',
  '网盘地址要以 http:// 或 https:// 开头': 'The address must begin with http:// or https://',
  '网盘说账号或密码不对，请在设置里重新填写':
    'The server refused the account or password. Enter them again in Settings.',
  '网盘说请求太频繁了，过一会儿再同步':
    'The cloud drive says there are too many requests. Syncing will resume shortly.',
  '网盘满了。腾出空间后再同步；这台设备上的文件都还在':
    'The cloud drive is full. Make room and sync again; all files are still on this device',
  '这个地址给的是网页，不是 WebDAV。检查一下地址，或者网络是不是要先登录':
    'This address answers with a web page, not WebDAV. Check the address, and whether the network wants you to sign in first',
  '这个 WebDAV 服务器不列出以点开头的文件，书库没法在它上面安全地同步。请换一个服务器':
    'This WebDAV server does not list files whose names begin with a dot, so the library can’t be synced with it safely. Please use another server',
  '别的设备上有更新版本的 Lumivane 在同步这个书库，它的同步规则这个版本还不认识。为了不弄丢内容，这台设备先不同步：更新 Lumivane 后会接着同步':
    'A newer version of Lumivane syncs this library on another device, by rules that this version doesn’t know. So that nothing is lost, this device has stopped syncing. It goes on once you have updated Lumivane',
  '网盘上「{v0}」里的文件太多（{length} 个），网盘一次列不全。为了不误删文件，这次同步先停下。':
    '“{v0}” on the cloud drive has too many files ({length}) to list at once. To avoid deleting anything by mistake, this sync has stopped.',
  '读不到网盘上的同步文件夹（{status}）': 'Can’t read the sync folder on the cloud drive ({status})',
  '读网盘目录失败（{status}）：{v1}': 'Failed to read the cloud folder ({status}): {v1}',
  '在网盘上建同步文件夹失败（{status}）': 'Failed to create the sync folder on the cloud drive ({status})',
  '在网盘上建文件夹失败（{status}）：{dir}': 'Failed to create a folder on the cloud drive ({status}): {dir}',
  '上传到网盘失败（{status}）：{path}': 'Upload to the cloud drive failed ({status}): {path}',
  '从网盘下载失败（{status}）：{path}': 'Download from the cloud drive failed ({status}): {path}',
  '删除网盘文件失败（{status}）：{path}': 'Failed to delete the cloud file ({status}): {path}',
} satisfies Record<string, string>;
