import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AdNode, DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import { expect, it } from 'vitest';
import { createDesktopCore } from './index.ts';

const button = (ref: string, name: string): AdNode => ({ role: 'button', name, ref_id: ref });
const field = (ref: string, name: string, ...states: string[]): AdNode => ({
  ...{ role: 'textfield', name, ref_id: ref, states, available_actions: ['TypeText'] },
});
const text = (name: string): AdNode => ({ role: 'statictext', name });

/** A core whose tool answers with what the window shows. What it is told to press succeeds, and may change the window. */
function shop() {
  const dir = mkdtempSync(join(tmpdir(), 'still-'));
  const [bin, answer, next, sent] = ['agent-desktop', 'answer', 'next', 'sent'].map((name) => join(dir, name)) as [
    ...[string, string, string, string],
  ];
  const pressed = { version: '2.5', ok: true, command: 'batch', data: { results: [{ index: 0, ok: true }] } };
  writeFileSync(
    bin,
    `#!/bin/sh
case " $* " in *" batch "*)
  echo '${JSON.stringify(pressed)}'
  echo "$*" >> "${sent}"
  [ ! -f "${next}" ] || mv "${next}" "${answer}"
  exit
esac
cat "${answer}"
`,
  );
  chmodSync(bin, 0o755);
  let count = 0;
  const core = createDesktopCore({
    paths: () => ({ bin, helper: null, screen: null, pointer: null, dir, home: join(dir, 'home') }),
    settings: DESKTOP_DEFAULTS,
    saveSettings() {},
    platform: 'linux',
  });
  const showIn = (file: string, children: AdNode[]) => {
    count += 1;
    const data = { snapshot_id: `s${count}`, app: 'Shop', window: { id: 'w-1' }, tree: { role: 'window', children } };
    writeFileSync(file, JSON.stringify({ version: '2.5', ok: true, command: 'x', data }));
  };
  return {
    core,
    show: (...children: AdNode[]) => showIn(answer, children),
    showOncePressed: (...children: AdNode[]) => showIn(next, children),
    presses: () => readFileSync(sent, 'utf8').trim().split('\n').length,
  };
}

const click = [{ action: 'click', ref: 'e1' }] as const;
const key = (keys: string) => [{ action: 'press', keys }] as const;
const priced = (total: string) => [text(total), text('By card'), text('To Ann'), text('Oslo'), button('e1', 'Pay now')];
const order = (to: string, when = 'Once', ...box: string[]) => [
  ...[text('To'), text(to), text('For'), text('The rent')],
  { ...button('e2', 'When'), role: 'combobox', value: when },
  { ...button('e3', 'Insured'), role: 'checkbox', states: box },
  ...[text('From'), text('Savings'), button('e4', 'Cancel'), button('e1', 'Send')],
];
const many = Array.from({ length: 100 }, (_, line) => text(`A line of a long text, number ${line}`));
const mail = (...from: string[]) => from.flatMap((name, index) => [text(name), button(`e${index + 1}`, 'Archive')]);

it.each([
  ['a label that ticks', [text('0:01'), button('e1', 'Next')], [text('0:02'), button('e1', 'Next')], click, undefined],
  [
    'a button that counts down',
    [button('e1', 'Send again (29s)')],
    [button('e1', 'Send again (27s)')],
    click,
    undefined,
  ],
  ['another train', [button('e1', 'Take 14:30')], [button('e1', 'Take 14:31')], click, 'Take'],
  ['another price', priced('$39'), priced('$390'), click, '金额'],
  ['less time to pay', priced('$39 · 9:59 left'), priced('$39 · 9:58 left'), click, undefined],
  ['somebody else', [text('To Ann'), button('e1', 'Send')], [text('To Bob'), button('e1', 'Send')], click, '对象'],
  [
    'a blind copy far from the button',
    [field('e2', 'Bcc'), text('Hi'), text('Anna'), text('Bye'), button('e1', 'Send')],
    [{ ...field('e2', 'Bcc'), value: 'press@x.test' }, text('Hi'), text('Anna'), text('Bye'), button('e1', 'Send')],
    click,
    'press@x.test',
  ],
  ['another payee at the top', order('Ann'), order('Eve'), click, 'Eve'],
  ['another choice', order('Ann', 'Once'), order('Ann', 'Monthly'), click, 'Monthly'],
  ['a box that is ticked', order('Ann'), order('Ann', 'Once', 'checked'), click, '✓'],
  [
    'news far off in a large window',
    [text('One'), ...many, button('e1', 'Send')],
    [text('Two'), ...many, button('e1', 'Send')],
    click,
    undefined,
  ],
  [
    'another chat under a key that sends',
    [field('e1', 'Message Ann', 'focused')],
    [field('e1', 'Message Bob', 'focused')],
    key('return'),
    'Bob',
  ],
  ['a renamed button', [button('e1', 'Next')], [button('e1', 'Place order')], click, 'Next'],
  [
    'two that have changed places',
    [button('e1', 'Next'), button('e2', 'Cancel')],
    [button('e1', 'Cancel'), button('e2', 'Next')],
    click,
    'Next',
  ],
  ['a new line above one of several twins', mail('Ann', 'Bob'), mail('Eve', 'Ann', 'Bob'), click, 'Archive'],
  [
    'keys that would open a question',
    [field('e1', 'Name', 'focused')],
    [{ role: 'dialog', children: [button('e1', 'Delete all')] }],
    key('return'),
    '按键',
  ],
  [
    'keys that go where they went',
    [field('e1', 'Name', 'focused')],
    [field('e1', 'Name', 'focused')],
    key('a'),
    undefined,
  ],
])('after a card has waited: %s', async (_, before, after, steps, refusal) => {
  const { core, show } = shop();
  show(...before);
  const { snapshotId } = await core.observe('k', { app: 'Shop' });
  show(...after);
  const checked = core.sameStill('k', snapshotId, steps);
  if (refusal) await expect(checked).rejects.toThrow(refusal);
  else await checked;
});

it('sees that its user has gone into the password field meanwhile', async () => {
  const { core, show } = shop();
  show(field('e1', 'Name', 'focused'), field('e2', 'Password'));
  const { snapshotId } = await core.observe('k', { app: 'Shop' });
  show(field('e1', 'Name'), field('e2', 'Password', 'focused'));
  const act = core.act('k', { app: 'Shop', snapshot_id: snapshotId, steps: key('a') });
  await expect(act).rejects.toThrow('你不能替用户填');
});

it.each([
  ['Back', 2, /2\. click e2 button 「Back」 → 完成/],
  [
    'Konto löschen',
    1,
    /1\. click e1 .* → 完成\n2\. click e2 button 「Back」 → 没执行（前面的步骤之后，「Back」 不在了/,
  ],
])('goes on after a press only to what has kept its name: %s', async (name, times, told) => {
  const { core, show, showOncePressed, presses } = shop();
  show(button('e1', 'Details'), button('e2', 'Back'));
  const { snapshotId } = await core.observe('k', { app: 'Shop' });
  showOncePressed(button('e1', 'Details'), button('e2', name));
  const steps = ['e1', 'e2'].map((ref) => ({ action: 'click', ref }));
  const done = await core.act('k', { app: 'Shop', snapshot_id: snapshotId, steps, observe_after: false });
  expect(done).toEqual({ ok: times === 2, text: expect.stringMatching(told) });
  expect(presses()).toBe(times);
});

it('does not go on to Return when a press has opened a question', async () => {
  const { core, show, showOncePressed, presses } = shop();
  show(button('e1', 'Details'), field('e2', 'Name', 'focused'));
  const { snapshotId } = await core.observe('k', { app: 'Shop' });
  showOncePressed({ role: 'dialog', children: [button('e1', 'Delete all')] });
  const steps = [{ action: 'click', ref: 'e1' }, ...key('return')];
  const done = await core.act('k', { app: 'Shop', snapshot_id: snapshotId, steps, observe_after: false });
  expect(done.text).toContain('会按到别的东西');
  expect(presses()).toBe(1);
});
