/**
 * Holds the reader's English labels, search messages and picture notice under their Chinese texts.
 * Two keys share the value "Contents", one for contents alone and one that also covers an outline,
 * so they can be reworded apart.
 */
export default {
  阅读器: 'Reader',
  脑图: 'Mind map',
  笔记: 'Notes',
  集合: 'Collection',

  阅读工具条: 'Reading toolbar',
  更多: 'More',
  '目录 / 大纲': 'Contents',
  目录: 'Contents',
  搜索: 'Search',
  '关闭（Esc）': 'Close (Esc)',
  '只列出前 {n} 处，多输入几个字可以缩小范围': 'Only the first {n} matches are listed. Type more to narrow them down.',
  上一处: 'Previous match',
  下一处: 'Next match',
  '没有找到「{q}」': 'No matches for “{q}”',
  摘录并写笔记: 'Excerpt and write a note',
  显示工具栏: 'Show toolbar',
  '网上的图片没有加载：加载时，图片的网址可能带出内容。':
    'Pictures from the web were not loaded: their addresses can carry words out.',
} satisfies Record<string, string>;
