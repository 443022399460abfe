/**
 * Words the PDF reader: opening and passwords, zoom, search, excerpts and the table of contents.
 * The hint for dragging out an area exists twice, once cancelling with Esc and once by tapping the
 * button again, so each suits a different way of input. Contents can be the PDF's own or made by
 * AI, and the texts for replacing and restoring them belong together. A PDF without readable text
 * gets its own message, because the contents are made from that text. {page} shows how far a
 * search has come.
 */
export default {
  '正在打开 PDF…': 'Opening the PDF…',
  '这份 PDF 打不开': 'This PDF can’t be opened',
  '这个文件不是 PDF，或者已经损坏。': 'This file is no PDF, or it is damaged.',
  再试一次: 'Try again',
  '这份 PDF 有密码': 'This PDF has a password',
  密码: 'Password',
  '密码不对，再试一次': 'That is not the password. Try again.',

  页码: 'Page',
  适合宽度: 'Fit width',
  缩小: 'Zoom out',
  放大: 'Zoom in',
  框选: 'Select area',
  '框选（或按住 ⌥ 拖动；可以跨页）': 'Select an area (or drag with ⌥ held; it may span pages)',
  '拖出要摘录的区域 · Esc 取消': 'Drag over what you want to excerpt · Esc to cancel',
  '拖出要摘录的区域 · 再点框选按钮取消': 'Drag over what you want to excerpt · tap the area button again to cancel',

  '文件改过了，里面找不到这段摘录': 'The file has changed, and this excerpt is no longer in it',

  '这份 PDF 没有目录': 'This PDF has no contents',
  '在 PDF 中搜索': 'Search in this PDF',
  '正在找第 {page} 页…': 'Searching page {page}…',

  摘录图片: 'Excerpt as picture',
  识别文字: 'Read its text',
  '摘录先用 PDF 自带文字': 'the excerpt keeps the PDF’s own text for now',
  这块区域没能摘录下来: 'This area could not be excerpted',

  'PDF 自带目录': 'The PDF’s own contents',
  '✦ AI 正在阅读全文、整理目录…': '✦ AI is reading and making the contents…',
  '✦ AI 生成的目录': '✦ Contents made by AI',
  '已恢复 PDF 自带目录': 'The PDF’s own contents are back',
  '恢复 PDF 自带目录': 'Restore the PDF’s own contents',
  '模型的回复里没有目录。请重试，或在设置里换一个识图模型':
    'The model’s reply held no contents. Try again, or choose another vision model in Settings',
  '没有目录。在设置里登录 AI 后可以用 AI 生成。':
    'No contents. Sign in to an AI provider in Settings to have them made.',
  '让 AI 读全文整理出目录': 'Have AI make the contents',
  '让 AI 重新整理目录，替换 PDF 自带目录': 'Have AI make new contents in place of the PDF’s own',
  '这份 PDF 没有可读取的文字层，暂时无法生成目录': 'This PDF has no readable text, so its contents can’t be made',
} satisfies Record<string, string>;
