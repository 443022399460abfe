/**
 * Provides English for common controls and for the punctuation that joins parts of a line.
 * Full-width marks bring their own spacing, so the English values add a space: parts A and B
 * joined by the first mark read "A, B", and the bracket entry begins with a space so that it can
 * follow a word directly. Trimming these values would run words together.
 */
export default {
  完成: 'Done',
  取消: 'Cancel',
  重试: 'Retry',
  选择: 'Choose',
  二维码: 'QR code',
  拖动调整宽度: 'Drag to change the width',

  // Between the parts of a line
  '、': ', ',
  '；': '; ',
  '：': ': ',
  '（{text}）': ' ({text})',

  '{label}出了点问题': 'Something went wrong in: {label}',
  '正在等电脑传来这一页…': 'Waiting for the computer to send this view…',
} satisfies Record<string, string>;
