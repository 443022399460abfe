export default {
  阅读器: 'Reader',
  脑图: 'Mind map',
  笔记: 'Notes',
  集合: 'Set',
} satisfies Record<string, string>;
