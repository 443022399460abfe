/*
 * Drives two real programs through the desktop tool: it reads a snapshot, sends a batch of clicks
 * or key presses, and reads a new snapshot to see the effect.
 */
import type { AdEnvelope, AdNode, AdSnapshotData } from '@lumivane/ai/desktop';
import { expect, it } from 'vitest';
import { startPrograms } from './index.ts';

/**
 * Lists a node before its children, depth first, so that a control can be searched for at any
 * level.
 */
const flat = (node: AdNode): AdNode[] => [node, ...(node.children ?? []).flatMap(flat)];

it('operates programs of both toolkits', { timeout: 60_000 }, async (test) => {
  const programs = await startPrograms(test);
  await programs.open('galculator');
  const read = async (app: string) => (await programs.ask('snapshot', '--app', app)) as AdEnvelope<AdSnapshotData>;
  const { data } = await read('galculator');
  const elements = flat(data!.tree!);
  const steps = ['7', '+', '8', '='].map((name) => {
    const element = elements.find((one) => one.role === 'button' && one.name === name);
    return { command: 'click', args: { ref_id: `@${data!.snapshot_id}:${element!.ref_id}` } };
  });
  const done = await programs.ask('batch', JSON.stringify(steps), '--stop-on-error');
  expect(done.data.results.map(({ ok }: { ok: boolean }) => ok)).toEqual([true, true, true, true]);
  // 7 + 8 gives 15; the quotes demand a whole string value, so 115 would not match.
  expect(JSON.stringify((await read('galculator')).data)).toContain('"15"');

  await programs.open('featherpad');
  const [window] = (await programs.ask('list-windows')).data;
  const press = (combo: string) => ({ command: 'press', args: { app: window.app_name, combo } });
  // Shift and 8 type the asterisk, hence 7*6 below.
  await programs.ask('batch', JSON.stringify(['7', 'shift+8', '6'].map(press)), '--stop-on-error');
  expect(JSON.stringify((await read(window.app_name)).data)).toContain('7*6');
});
