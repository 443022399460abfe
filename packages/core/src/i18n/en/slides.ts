/**
 * Translates the choice between laid-out slides and extracted text, along with messages for
 * unreadable files, slides and objects. The speaker notes entry is HTML: its tags and {txt} are
 * the same in key and value, and only the bold heading differs.
 */
export default {
  幻灯片的显示方式: 'How slides are shown',
  原样: 'Slides',
  '和 PowerPoint 里一样的版式': 'Laid out as in PowerPoint',
  文字: 'Text',
  '抽出来的文字和公式，排成文章': 'The text and formulas, set as an article',
  '第 {v0} 页': 'Page {v0}',
  隐藏的幻灯片: 'Hidden slide',
  '<blockquote><p><b>备注</b></p><p>{txt}</p></blockquote>': '<blockquote><p><b>Notes</b></p><p>{txt}</p></blockquote>',
  '不是有效的 PowerPoint（.pptx）文件': 'This is not a valid PowerPoint (.pptx) file',
  '这一页已损坏，读不出来': 'This slide is damaged and can’t be read',
  这个图片或对象无法显示: 'This picture or object can’t be shown',
};
