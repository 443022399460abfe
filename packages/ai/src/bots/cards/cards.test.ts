import { expect, it } from 'vitest';
import type { PermAction } from '../../guard/index.ts';
import { callDetail } from './index.ts';

it('tells step by step what would happen in a program, and every word of it', () => {
  const text = 'Dear all, '.repeat(9);
  const steps = [
    { action: 'set_value', ref: 'e1', value: text },
    { action: 'click', ref: 'e2' },
  ];
  const lines = ['set_value e1 textfield = "Dear all, Dear…"', 'click e2 button "Send"'];
  const action = { tool: 'desktop_act', effect: 'desktop_commit', target: { app: 'Mail', steps: lines } } as PermAction;
  expect(callDetail(action, { app: 'Mail', snapshot_id: 's1', steps })).toBe(
    `Mail\n1. ${lines[0]}\n${text}\n2. ${lines[1]}`,
  );
});

it('names what would be used on a page, by its number only where it has no name', () => {
  const typing = (element?: string) => {
    const target = { url: 'https://shop.test/', element };
    return callDetail({ tool: 'browser_type', effect: 'browser_commit', target } as PermAction, {
      ref: 4,
      text: 'Two',
    });
  };
  expect([typing('Amount'), typing()]).toEqual([
    'https://shop.test/\nAmount\ntext: Two',
    'https://shop.test/\nref: 4\ntext: Two',
  ]);
});
