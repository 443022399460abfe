/**
 * Pairs the Chinese texts about running bots with their English wording: what waits for the owner,
 * and why a draft, chat, rule or routine could not go on. The Chinese text is the key, and its
 * placeholders return under the same names in the English, though their order may change. `{n|bot
 * needs|bots need}` holds the verb as well, since it changes with the number too. The key for a
 * routine stands here twice, once with an ending in ⟨⟩, so that the two uses can be worded apart.
 * `satisfies` checks that the values are text and keeps the exact keys in the type.
 */
export default {
  // What waits for the owner
  '{n} 个 Bot 需要你': '{n} {n|bot needs|bots need} you',
  有问题要问你: 'Has a question for you',
  '提议例行任务：{name}': 'Proposes a routine: {name}',
  '提议存成技能：{name}': 'Proposes a skill: {name}',
  花费到了上限: 'Spending has reached its limit',
  有一步不确定做成了没有: 'It is not certain whether one step was done',
  要你在它的屏幕上登录: 'Needs you to sign in on its screen',
  要你在它的屏幕上过一下人机验证: 'Needs you to pass a human check on its screen',
  要你在它的屏幕上输入验证码: 'Needs you to enter a code on its screen',
  要你在它的屏幕上操作一下: 'Needs you to do something on its screen',
  '要你在 {site} 填「{field}」': 'Needs you to fill in “{field}” on {site}',
  '要你在 {site} 填一个框': 'Needs you to fill in a box on {site}',
  '草稿等你发：给 {to}': 'A draft waits for you to send it: to {to}',
  有一份草稿等你看: 'A draft waits for you to look at it',

  // Drafts
  有一份草稿等你发: 'A draft waits for you to send it',
  '这个 Bot 已经不能用这个 MCP 了': 'This bot may no longer use this MCP server',
  '参数里有内网地址，不能发': 'Its arguments name an address in your own network, so it can’t be sent',
  这一条不能替你发: 'This one can’t be sent for you',
  '这个 MCP 工具不在了': 'This MCP tool is gone',
  发送失败: 'Sending failed',
  '记录写不进去，没有发': 'It could not be recorded, so it was not sent',
  '已发送：{result}': 'Sent: {result}',

  // Bots and chats
  '没有这个 Bot 了': 'This bot no longer exists',
  没有这段对话了: 'This chat no longer exists',
  '这个 Bot 不在这台电脑上运行': 'This bot does not run on this computer',
  '这个 Bot 改到别的电脑上运行了': 'This bot now runs on another computer',
  '名字不能空，最多 {n} 个字': 'The name can’t be empty and has at most {n} characters',
  '这个文件夹不能当 Bot 的工作文件夹': 'This folder can’t be a bot’s work folder',
  '不能让 Bot 读这个文件夹：{path}': 'Bots may not read this folder: {path}',
  职责说明在别处改过: 'Its duties were changed elsewhere',
  '所有 Bot 共用的记忆': 'What all bots know',
  '每个 Bot 都会读到这些。': 'Every bot reads this.',
  记忆在别处改过: 'Its memory was changed elsewhere',
  记忆太长了: 'The memory is too long',
  '记忆太长了：先忘掉几条，或者写短一些': 'The memory is full: forget some entries first, or shorten them',
  这条已经恢复过了: 'This has been restored already',
  消息是空的: 'The message is empty',
  '现在读不到规则的密钥，钥匙串可能锁着：解锁以后再试':
    'The key of the rules cannot be read now; the keychain may be locked. Unlock it and try again',
  '消息没存上，没有发给 Bot：{why}': 'The message could not be stored and was not sent to the bot: {why}',
  '这不是图片：{path}': 'This is no picture: {path}',
  '上传过期了，请重新上传': 'The upload has expired. Please upload it again',
  '文件太大了（最多 {n}MB）': 'The file is too large (at most {n} MB)',
  '这次运行还没结束，先停下它再撤回': 'This run has not ended. Stop it before you take it back',
  这台电脑上没有书库工具: 'This computer has no library tools',

  '你接手了它交给 Zarize 的对话': 'You took over the chat that it gave to Zarize',
  '你把 Zarize 的对话交还给了它': 'You gave the Zarize chat back to it',
  '新建 Bot': 'Create a bot',
  '新建了 Bot「{name}」': 'Created the bot “{name}”',

  // Rules
  '在你确认之前，Bot 做事都会先问你': 'Until you have looked at them, bots ask before everything they do',
  '这张表满了：先删掉一条': 'This list is full. Remove a rule first',
  '规则表满了：先删掉几条': 'The list of rules is full. Remove a few first',

  // Starting
  '过一分钟会自动再试：{reason}': 'Lumivane tries again in a minute: {reason}',

  // Connectors that ask back
  '连接器「{server}」有问题要问你': 'The connector “{server}” has a question for you',
  '连接器「{server}」问：“{words}”。没有人在场，所以没有回答它':
    'The connector “{server}” asked: “{words}”. Nobody was there, so it got no answer',
  '连接器「{server}」问的事这里答不了：“{words}”':
    'The connector “{server}” asked what can’t be answered here: “{words}”',
  还有要填的没填: 'Something still has to be filled in',

  // Crashes
  '这一轮两次让 lumivane 崩溃，已停止': 'This run made Lumivane crash twice and was stopped',
  '例行任务「{name}」两次让 lumivane 崩溃，已停用':
    'The routine “{name}” made Lumivane crash twice and was switched off',

  // Routines
  例行任务: 'Routine',
  '例行任务⟨列表⟩': 'Routine',
  '例行任务要有名字，最多 {n} 个字': 'A routine needs a name of at most {n} characters',
  写清楚例行任务要做什么: 'Say what the routine is to do',
  '最短每 {n} 分钟一次': 'At most once every {n} {n|minute|minutes}',
  这个时间表一次都不会跑: 'This schedule would never run',
  '例行任务「{name}」这次没跑成': 'The routine “{name}” failed this time',
  '跑完了，但没有说结果': 'It has run, but said nothing of the result',
  '它没有说结果，但做了这些：': 'It said nothing of the result, but has done this:',
  '例行任务「{name}」这次没有跑': 'The routine “{name}” did not run this time',
  '例行任务「{name}」这次花得比平时多很多，先停下了':
    'The routine “{name}” cost much more than usual and has been paused',
  '例行任务「{name}」连续几次没跑成，先停下了':
    'The routine “{name}” failed several times in a row and has been paused',
  '太长了：最多 {max} 个字，现在有 {n} 个': 'Too long: at most {max} characters, and these are {n}',
  '太多了：最多 {max} 个，现在有 {n} 个': 'Too many: at most {max}, and these are {n}',
  'Bot 都停下了，但没能记到磁盘上': 'All bots have stopped, but the disk has no record of it',
  '现在退出的话，下次打开它们会接着干。看看磁盘是不是满了':
    'If you quit now, they will go on the next time. See whether the disk is full.',
  'Bot 的例行任务读不出来了': 'The bots’ routines can’t be read any more',
  '存它们的文件坏了，要重新建。坏掉的那份留在数据文件夹里：routines.json.broken':
    'The file that holds them is damaged, so they have to be made anew. It is kept in the data folder as routines.json.broken.',
} satisfies Record<string, string>;
