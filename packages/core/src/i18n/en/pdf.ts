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
  '框选（或长按拖动、按住 ⌥ 拖动；可以跨页）': 'Select an area (or hold and drag, or ⌥-drag; it may span pages)',
  '拖出要摘录的区域 · Esc 取消': 'Drag over what you want to excerpt · Esc to cancel',
  '拖出要摘录的区域 · 再点框选按钮取消': 'Drag over what you want to excerpt · tap the area button again to cancel',

  '这份 PDF 没有目录': 'This PDF has no contents',
  '在 PDF 中搜索': 'Search in this PDF',
  '正在找第 {page} 页…': 'Searching page {page}…',

  摘录图片: 'Excerpt as picture',
  识别文字: 'Read its text',
  '摘录先用 PDF 自带文字': 'the excerpt keeps the PDF’s own text for now',
  这块区域没能摘录下来: 'This area could not be excerpted',
} satisfies Record<string, string>;
