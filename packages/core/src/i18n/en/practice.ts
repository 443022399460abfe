/**
 * Names six ranks from Bronze up to Master, the state before a rank is settled, and three degrees
 * of knowing an answer.
 */
export default {
  青铜: 'Bronze',
  白银: 'Silver',
  黄金: 'Gold',
  铂金: 'Platinum',
  钻石: 'Diamond',
  大师: 'Master',
  定级中: 'Placing',
  稳: 'Solid',
  摇摆: 'Shaky',
  不会: 'Don’t know',
} satisfies Record<string, string>;
