/**
 * Maps Chinese interface texts to English for group chats of several bots, for a drawer with bot
 * counts and routines, and for tasks handed from one bot to another. The Chinese text itself is
 * the key, so a caller has to pass it character for character, full-width punctuation included.
 * Names in braces stand for values and have to be spelled alike on both sides. English needs a
 * plural that Chinese lacks: with n = 1, {n|change|changes} reads "1 change", with n = 3 "3
 * changes". Two keys about @ differ by their last sentence alone, so both entries are needed.
 */
export default {
  // Group chats
  群聊: 'Group chats',
  新群聊: 'New group chat',
  群聊的名字: 'Name of the group chat',
  '名字，可以不填': 'Name (optional)',
  选择成员: 'Members',
  成员: 'Members',
  '成员…': 'Members…',
  '重命名对话…': 'Rename chat…',
  '删除群聊…': 'Delete group chat…',
  '和别的 Bot 建群聊…': 'Group chat with other bots…',
  '群里的对话会被删除，不能恢复。': 'What was said in it will be deleted and can’t be restored.',
  '想对谁说就 @ 谁；不 @，由刚才说话的那个回答。它们也能互相 @，来回几次后会停下来等你。':
    'Write @name to speak to one of them; without it, you speak to whoever spoke last. They can also call on each other, and wait for you after a few turns.',
  '想对谁说就 @ 谁；不 @，由刚才说话的那个回答。':
    'Write @name to speak to one of them; without it, you speak to whoever spoke last.',
  '在群里说话，@ 可以点名': 'Write to the group… @ calls one of them',
  '已删除的 Bot': 'A bot that is gone',
  '群聊里至少要有两个 Bot': 'A group needs at least two bots',
  '群里没有在这台电脑上运行的 Bot': 'No bot of this group runs on this computer',
  '群里的 Bot 来回太多了，先停在这里': 'The bots in this group have gone back and forth too often, so they stop here',

  '里面有看不见的字符：': 'There are invisible characters in it: ',

  '有 {n} 处没能写回去。看看磁盘是不是满了，再撤回一次':
    '{n} {n|change|changes} could not be put back. See whether the disk is full, then undo once more',

  // The drawer
  概况: 'Overview',
  '电脑、用量和例行任务': 'Computers, usage and routines',
  接下来: 'Next',
  '{n} 个 Bot': '{n} {n|bot|bots}',

  // Tasks that one bot hands to another
  '交给别的 Bot': 'Hand to another bot',
  '交给了「{name}」': 'Handed to “{name}”',
  '告诉了「{name}」一声': 'Let “{name}” know',
  '交接停在「{name}」：{why}': 'The task stopped at “{name}”: {why}',
  '「{name}」没做完': '“{name}” did not finish',
  它被停下了: 'It was stopped',
  它被打断了: 'It was interrupted',
  它出错了: 'It ran into an error',
  '有一步要你批准，等到过期了': 'A step needed your approval, which did not come in time',
  '没交到「{name}」那里': 'It could not be handed to “{name}”',
  '还在处理交出去的事：': 'Still working on what was handed over:',
  停下: 'Stop',
  查看那段对话: 'Go to that chat',
} satisfies Record<string, string>;
