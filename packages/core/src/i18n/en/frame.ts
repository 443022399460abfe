/**
 * Words the library's state and the undo and redo notices, where {label} names the step concerned.
 */
export default {
  本机书库: 'Library on this computer',
  书库还没有打开: 'No library is open yet',
  '撤销了：{label}': 'Undone: {label}',
  '重做了：{label}': 'Redone: {label}',
} satisfies Record<string, string>;
