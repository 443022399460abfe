/*
 * Builds a library in memory with one source and one map of three nested cards, then checks the
 * lines that app_targets gives for nodes, sources and relation changes.
 */
import { setLang } from '@lumivane/core/i18n';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { runLibraryTool } from './index.ts';

it('says what the ids and shortened names in a call stand for, and how much lies below', async () => {
  setLang('en');
  const fs = new MemoryFS();
  const vault = new Vault(fs, false);
  const { id: set } = await vault.createSet('Birds');
  useAppStore.setState({ vault });
  await fs.writeText(`${set}/sources/owls.md`, '');
  await vault.reloadPaths([set]);
  const cards = [{ title: 'Photos', children: [{ title: 'Owl', children: [{ title: 'Nest' }] }] }];
  await runLibraryTool('app_add_cards', { set, cards });
  const [photos] = vault.mapsOf(set)[0]!.root.children;
  const [owl] = photos!.children;
  const told = async (args: object) => (await runLibraryTool('app_targets', { set, ...args })).text;

  // Photos has Owl and Nest below it, hence 2. The reference that resolves to no node gets no line
  // instead of failing the call.
  expect(await told({ nodes: [photos!.node, `node:${owl!.node}`, 'gone'] })).toBe(
    `${photos!.node} → Photos (with 2 below it)\nnode:${owl!.node} → Owl (with 1 below it)`,
  );
  expect(await told({ sources: ['owl'] })).toBe('owl → owls.md');
  const [from, to] = [owl!.card.split('/')[1]!, 'Nest'];
  // Nest is given by its title, so its name would add nothing, and only the card id gets a line.
  expect(await told({ ops: [{ op: 'add', from, to, type: 'friend' }] })).toBe(`${from} → Owl`);
  await runLibraryTool('app_relate', { set, ops: [{ op: 'add', from, to, type: 'friend' }] });
  expect(await told({ ops: [{ op: 'remove', link: `link:${from}#1` }] })).toContain('"Nest" is the friend of "Owl"');
});
