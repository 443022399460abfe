export default {
  完成: 'Done',
  取消: 'Cancel',
  重试: 'Try again',
  '{label}出了点问题': 'Something went wrong in: {label}',
} satisfies Record<string, string>;
