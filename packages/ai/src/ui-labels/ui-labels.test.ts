import { expect, it } from 'vitest';
import { isCommitLabel, isMessageLabel, isPayLabel, isSecurityLabel, normLabel } from './index.ts';

it.each([
  ['Save (&S)', 'Save'],
  ['&Delete', 'Delete'],
  ['  Ｏｋ  ', 'Ok'],
  ['R & D', 'R & D'],
])('reads the label %j', (label, expected) => expect(normLabel(label)).toBe(expected));

it.each([
  ['发送', 'commit'],
  ['已发送', ''],
  ['最近删除', ''],
  ['Ｏｋ', 'commit'],
  ['Payment methods', ''],
  ['Deleted Items', ''],
  ['Empty Deleted Items', 'commit'],
  ['Send to Back', ''],
  ['Next post', ''],
  ['Post', 'commit'],
  ['Sender', ''],
  ['Pay $20.00', 'commit pay'],
  ['確認訂單', 'commit pay'],
  ['購入履歴', ''],
  ['Histórico de pagamento', ''],
  ['Jetzt kaufen', 'commit pay'],
  ['授权', 'security'],
  ['已授权', ''],
  ['授权码', ''],
  ['授权协议', ''],
  ['Change password', 'security'],
  ['Konto löschen', 'commit security'],
  ['выйти из режима', ''],
  ['', ''],
])('knows what %j does', (label, expected) => {
  const kinds = [isCommitLabel(label) && 'commit', isPayLabel(label) && 'pay', isSecurityLabel(label) && 'security'];
  expect(kinds.filter(Boolean).join(' ')).toBe(expected);
});

it.each([
  ['Type a message…', true],
  ['Message #general', true],
  ['Search messages', false],
  ['Sent on', false],
])('knows whether Enter in the field %j may send something', (label, expected) =>
  expect(isMessageLabel(label)).toBe(expected),
);
