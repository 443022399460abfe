/**
 * Labels formula kinds, templates and automatic input rules. In the source '\\' is one backslash
 * character, so key and value both need it doubled.
 */
export default {
  行内公式: 'Inline formula',
  块级公式: 'Display formula',
  上标: 'Superscript',
  'n 次方根': 'nth root',
  字母后面跟数字自动变下标: 'A digit after a letter becomes a subscript',
  '希腊字母前自动加 \\': 'Greek letter names get their \\',
  '符号前自动加 \\': 'Symbol names get their \\',
  定积分: 'Definite integral',
  泰勒展开: 'Taylor expansion',
  'n 阶单位矩阵': 'n × n identity matrix',
} satisfies Record<string, string>;
