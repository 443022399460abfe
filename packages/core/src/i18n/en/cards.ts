/**
 * Supplies the English for importing sources, reading them, cutting excerpts into cards for a mind
 * map, and splitting the view into panes. The satisfies clause checks that each value is a string,
 * yet keeps the exact keys in the type.
 */
export default {
  框选摘录: 'Excerpt area',
  摘录: 'Excerpt',
  新建卡片: 'New card',
  '读不到文件：{name}': 'Can’t read the file: {name}',
  '已导入 {n} 份原文': 'Imported {n} sources',

  '这种文件还不能在这里阅读。': 'Files of this kind can’t be read here yet.',
  在文件夹里显示: 'Show in folder',
  选一份原文来读: 'Choose a source to read',
  还没有原文: 'No sources yet',
  '导入要读的文件。在里面选中文字，就能做成卡片放进脑图。':
    'Import what you want to read. Select text in it to make a card in the mind map.',
  空白窗格: 'Empty pane',
  关闭这一格: 'Close this pane',
  拖动调整窗格大小: 'Drag to resize the panes',
  分屏: 'Split view',
  左右两格: 'Side by side',
  上下两格: 'One above the other',
  四格: 'Four panes',
  关闭分屏: 'Leave split view',
} satisfies Record<string, string>;
