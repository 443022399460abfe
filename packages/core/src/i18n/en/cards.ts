export default {
  框选摘录: 'Excerpt area',
  摘录: 'Excerpt',
  新建卡片: 'New card',
  '读不到文件：{name}': 'Can’t read the file: {name}',
} satisfies Record<string, string>;
