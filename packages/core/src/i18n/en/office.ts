/**
 * Words the conversion of Word, PowerPoint, spreadsheet and EPUB files: why a file was refused,
 * and what stands in for content that cannot be shown. Three entries are HTML paragraphs, so key
 * and value both need their <p> tags intact. The text for cut-off sheets puts the verb inside the
 * plural form, because it changes with the noun: count = 1 gives "its last 1 row is not shown",
 * count = 5 gives "its last 5 rows are not shown". Failures say what the user can do where
 * something helps, such as removing a password or getting another copy.
 */
export default {
  文件是空的: 'The file is empty',
  '这个文件读不出来：它已损坏，或者内容不正常':
    'This file can’t be read: it is damaged, or its content is not as it should be.',
  '文件不完整或已损坏，请重新获取一份': 'The file is incomplete or damaged. Try to get another copy.',
  '文件有密码保护，请先去掉密码再导入':
    'The file is protected by a password. Remove the password, then import it again.',
  '文件解压后大得不正常，没有打开': 'The file unpacks to an abnormal size, so it was not opened',
  '文件的内容和扩展名不符，可能是别的格式': 'The file is not what its extension says. It may have another format.',
  '转换这个文件用时太久，已经停止': 'Converting this file took too long and was stopped',
  转换程序没能启动: 'The converter could not be started',

  '不是 Word 文档': 'This is not a Word document',
  '不是 Word 97–2003 文档': 'This is not a Word 97–2003 document',
  '这份 Word 文档有密码保护': 'This Word document is protected by a password',
  读不到文档的文字: 'The document’s text can’t be read',
  '读不到文档的文字（片段表损坏）': 'The document’s text can’t be read (its piece table is damaged)',
  '<p>（这份 Word 文档没有可显示的文字）</p>': '<p>(This Word document has no text to show)</p>',
  这里有一张无法显示的图片: 'A picture that can’t be shown here',
  脚注和尾注: 'Footnotes and endnotes',
  页眉和页脚: 'Headers and footers',
  '不是 PowerPoint 文件': 'This is not a PowerPoint file',
  '<p>（读不到文字）</p>': '<p>(no readable text)</p>',

  隐藏的文字: 'Hidden text',
  隐藏的工作表: 'Hidden sheet',
  隐藏的行或列: 'Hidden row or column',
  '<p>（空表）</p>': '<p>(empty sheet)</p>',
  '第 {from}–{to} 行': 'Rows {from}–{to}',
  '表格太大，最后 {count} 行没有显示。': 'The sheet is too large: its last {count} {count|row is|rows are} not shown.',

  '不是 EPUB 电子书': 'This is not an EPUB book',
  '这本书有版权保护（DRM），只能在购买它的应用里读':
    'This book is copy-protected (DRM). It can only be read in the app it was bought in.',
  '（这一章缺失或已损坏）': '(this chapter is missing or damaged)',
  '第 {number} 部分': 'Part {number}',
  上一页: 'Previous page',
  下一页: 'Next page',
} satisfies Record<string, string>;
