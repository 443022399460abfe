/**
 * Words three tools on PDF pages: folding a stretch away, opening a band of blank room for typing
 * or handwriting, and translating a page. The fold label has the percent signs in the text, so
 * {v1} and {v2} are bare numbers: page 3 with 20 and 45 gives "Folded away · page 3, 20%–45%". Two
 * reasons for a poor translation start in lower case and read as clauses, unlike the full
 * sentences that follow them.
 */
export default {
  折页: 'Fold',
  '折页：上下拖出一段，把它折起来': 'Fold: drag up or down over a stretch to fold it away',
  展开折页: 'Unfold',
  '折起来的内容 · 第 {page} 页 {v1}%–{v2}%': 'Folded away · page {page}, {v1}%–{v2}%',
  点击细线展开: 'Click the line to unfold',
  '正在渲染…': 'Drawing…',

  留白: 'Band',
  文字留白: 'Text band',
  手写留白: 'Handwriting band',
  '文字留白：点页面上的位置，插入一块写字（Markdown、图片、公式）的空白':
    'Text band: click a place on the page to open room for typing (Markdown, pictures, formulas)',
  '手写留白：点页面上的位置，插入一块用笔写的空白':
    'Handwriting band: click a place on the page to open room for the pen',
  '留白：写字、粘贴图片、$公式$': 'Type, paste a picture, $formula$',
  修改留白: 'Edit the band',
  删除留白: 'Delete band',
  删除这块留白: 'Delete this band',
  留白贴合内容: 'Fit the band to its content',
  调整留白高度: 'Change the band’s height',
  调整留白字号: 'Change the band’s text size',
  在这块留白里手写: 'Write by hand in this band',

  按图翻译这一页: 'Translate this page from its picture',
  '正在翻译第 {page} 页…': 'Translating page {page}…',
  收起译文: 'Hide this translation',
  有些段落没有得到可用的译文: 'some paragraphs got no usable translation',
  模型没有给出译文: 'the model gave no translation',
  '这一页已经是要译成的语言。可以在翻译选项里换一种。':
    'This page is in the target language already. Choose another one in the translation options.',
  '这一页没有可以读出的文字。试试「按图翻译这一页」。':
    'This page has no text to read. Try “Translate this page from its picture”.',
};
