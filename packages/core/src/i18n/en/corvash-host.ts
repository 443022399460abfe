/**
 * Words Corvash's notices that a turn waits, failed or finished, and the condition for a separate
 * working copy.
 */
export default {
  'Corvash 在等你': 'Corvash is waiting for you',
  'Corvash 这一轮出错了': 'Corvash hit an error this turn',
  'Corvash 这一轮完成了': 'Corvash finished this turn',
  '独立工作副本只能用在有提交的 git 项目里': 'A separate working copy only works in a git project that has commits',
};
