export default {
  'Codex 意外退出了': 'Codex exited unexpectedly',
};
