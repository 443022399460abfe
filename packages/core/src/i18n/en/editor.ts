/**
 * Maps the Chinese names of text formatting commands to English ones.
 */
export default {
  加粗: 'Bold',
  斜体: 'Italic',
  下划线: 'Underline',
  删除线: 'Strikethrough',
  高亮: 'Highlight',
  输入文字: 'Type text',
} satisfies Record<string, string>;
