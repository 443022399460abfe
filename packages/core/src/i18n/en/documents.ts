export default {
  '（无标题）': '(untitled)',
  '（空）': '(empty)',
  '（读不到文字）': '(no readable text)',
  '（空文件）': '(empty file)',
  '找不到原文：{path}': 'Source not found: {path}',
  '正在打开…': 'Opening…',
  这份原文打不开: 'This source can’t be opened',
  这篇没有小标题: 'No headings in this text',
  在原文中搜索: 'Search in this text',

  '排版：字号、行距、页边距': 'Typography: text size, line spacing and margins',
  排版: 'Typography',
  字号: 'Text size',
  行距: 'Line spacing',
  页边距: 'Margins',

  找到卡片: 'Find its card',
  图片无法读取: 'The image can’t be read',
} satisfies Record<string, string>;
