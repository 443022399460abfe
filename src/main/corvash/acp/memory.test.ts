/*
 * Checks what is remembered of an agent's models and commands, and how that memory is filled. The
 * first test writes through one memory and reads through a second one on the same file, the next
 * builds a menu from malformed options, and the last runs an adapter from the test harness against
 * a chat and looks at what was sent.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openAcpChat } from '../../../../tests/harness/acp-chat.ts';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { acpModelList, cfgOf } from './config.ts';
import { createAcpMemory } from './memory.ts';

it('keeps each agent’s usable commands across a restart, beside the models', () => {
  const file = join(folderWith(), 'acp-models.json');
  const memory = createAcpMemory(file);
  const announce = (id: string, availableCommands: unknown) =>
    memory.captureCommands(id, {
      method: 'session/update',
      params: { update: { sessionUpdate: 'available_commands_update', availableCommands } },
    });
  const cfg = { configOptions: [{ id: 'model' }] };
  memory.rememberAcpCfg({ ...cfg, modes: { currentModeId: 'auto' } }, 'antigravity');
  const ok = { name: '/ok', description: 'd', input: { hint: 'path' } };
  // The entry without a name, 'a b' and null are dropped. '/ok' loses its slash, so the later 'ok'
  // is a duplicate and the first one keeps its description and hint. 'goal' is sorted to the
  // front.
  announce('antigravity', [{ description: 'x' }, { name: 'a b' }, ok, { name: 'ok' }, null, { name: 'goal' }]);
  announce('cursor', []);
  announce('deepseek', 'x');

  const restarted = createAcpMemory(file);
  // An empty list is an answer and stays one, while a text in place of a list is ignored and
  // leaves the agent unknown.
  expect(['antigravity', 'cursor', 'deepseek'].map(restarted.knownAcpCommands)).toEqual([
    [
      { name: 'goal', desc: '', kind: 'cmd' },
      { name: 'ok', desc: 'd', kind: 'cmd', hint: 'path' },
    ],
    [],
    undefined,
  ]);
  // The current mode is gone, because only options and models are kept.
  expect(restarted.knownAcpCfg('antigravity')).toEqual({ ...cfg, models: undefined });
});

it('lets nothing but texts into the menu of models', () => {
  const odd = { toString: 1 };
  const configOptions = [
    { id: odd },
    { id: 'model', currentValue: odd, options: [{ value: 'a', name: odd }, { value: odd }] },
    { id: 'effort', options: [{ value: odd }, { options: [{ value: 'low' }] }] },
  ];
  // An option whose name is no text is shown by its value, and one whose value is no text is left
  // out.
  expect(acpModelList(cfgOf({ configOptions }))?.models).toEqual([
    { id: 'default', name: '默认', efforts: ['low'], default: true },
    { id: 'a', name: 'a', efforts: ['low'] },
  ]);
});

it('learns commands and models from one probe, which sends no message', async (test) => {
  const { adapter, deps, target, sent, processesGone } = await openAcpChat(test);
  const ask = () =>
    Promise.all([
      adapter.commands!({ ...deps, ...target() }),
      adapter.models({ ...deps, info: async () => target().info }),
    ]);
  const [commands, { models }] = await ask();
  // The second round must be answered from the memory: one probe for all four questions leaves a
  // single 'initialize', 'new' and 'close'.
  await ask();
  expect([commands[0]?.name, models.map(({ id }) => id)]).toEqual(['ship', ['default', 'neon', 'flash']]);
  expect(sent()).toEqual(['initialize', 'new', 'close']);
  await processesGone();
});
