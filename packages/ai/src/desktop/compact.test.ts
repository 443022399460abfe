import { expect, it } from 'vitest';
import { type AdNode, compactSnapshot } from './index.ts';

it('keeps what is typed into a secret field to itself', () => {
  const secret = '482913';
  const field: AdNode = {
    ...{ role: 'textfield', name: '验证码', ref_id: 'e1', value: secret, available_actions: ['SetValue'] },
    children: [{ role: 'group', children: [{ role: 'statictext', name: secret }] }],
  };
  const read = compactSnapshot({ snapshot_id: 's1', app: 'Shop', tree: { role: 'window', children: [field] } });
  expect(read.text).toContain('e1 textfield 「验证码」 （已填）');
  expect(JSON.stringify([read.text, [...read.elements], read.shown])).not.toContain(secret);
});
