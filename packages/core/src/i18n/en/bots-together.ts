export default {
  // Groups
  '群聊里至少要有两个 Bot': 'A group needs at least two bots',
  '群里没有在这台电脑上运行的 Bot': 'No bot of this group runs on this computer',
  '群里的 Bot 来回太多了，先停在这里': 'The bots in this group have gone back and forth too often, so they stop here',

  // Tasks that one bot hands to another
  '交给别的 Bot': 'Hand to another bot',
  '交给了「{name}」': 'Handed to “{name}”',
  '告诉了「{name}」一声': 'Let “{name}” know',
  '交接停在「{name}」：{why}': 'The task stopped at “{name}”: {why}',
  '没交到「{name}」那里': 'It could not be handed to “{name}”',
} satisfies Record<string, string>;
