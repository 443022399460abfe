export default {
  'Codex 想问你': 'Codex has a question',
  没有完成: 'Not finished',
  生图额度用完了: 'The image quota is used up',
  '生图额度用完了，{t} 恢复': 'The image quota is used up until {t}',
};
