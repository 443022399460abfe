/*
 * Collects the declarations of the app's tools from two sources and checks that model vendors
 * would take them. conversationTools makes the tools for several kinds of conversation, musicTools
 * asks a running music engine for its own, and the test at the end checks the names and schemas of
 * both lists together.
 */
import { musicDeclsFromSpecs } from '@lumivane/ai/music';
import { type SystemPlanInput, toolGroups } from '@lumivane/ai/plan';
import type { StageBegin, ToolSpecs } from '@lumivane/core/music';
import { type AppWindow, setFolder } from '@lumivane/runtime';
import { expect, it, onTestFinished } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { schemaFault } from '../../../../tests/harness/vendor-rules.ts';
import { configs } from '../../guard/index.ts';
import { groups } from './groups.ts';

type Declared = { name: string; parameters?: object };

/** All that the engine says of its tools, also in the short form of its stages. */
async function musicTools(): Promise<Declared[]> {
  const { call, stop } = await startMusicEngine();
  // Registered straight after the start, so the engine is stopped even when one of the calls below
  // fails.
  onTestFinished(stop);
  const { tools } = await call<ToolSpecs>('agent.specs');
  await call('agent.stage', { args: { action: 'start' } });
  // The stage has to be started before it can begin. Its short declarations are added to the full
  // ones, since both forms are sent to models and either could break a vendor's rule.
  const begun = await call<StageBegin>('agent.stageBegin', { toolDecl: 'auto' });
  return [...musicDeclsFromSpecs(tools), ...(begun.tools?.declare ?? [])];
}

/** Those of every kind of conversation. */
async function conversationTools(): Promise<Declared[]> {
  setFolder('userData', folderWith());
  // One skill in the project, so that tools which depend on skills have something to declare.
  const root = folderWith({ '.claude/skills/a/SKILL.md': '---\nname: a\ndescription: b\n---\n' });
  // A window with just enough methods for making tools; nothing is shown or answered.
  const window = { isDestroyed: () => false, on: () => () => {}, send() {} } as unknown as AppWindow;
  const scope = { window, sid: '.vibe::declared', root: () => root, toolsFor: async () => [] };
  // Set before any tool is made, because tool factories may look up the conversation's config by
  // its sid.
  configs.set(scope.sid, { root, perm: 'manual' });
  // Everything that can be switched on is on, so that as few tools as possible stay undeclared.
  // The plans below vary the kind, subagent and plan mode, as some tools appear in only one of
  // these.
  const most = { ultra: true, plan: true, desktop: true, phone: true, music: true, connectors: true };
  const plans: SystemPlanInput[] = [
    { ...most, kind: 'vibe', sub: false },
    { ...most, kind: 'reading', sub: false },
    { ...most, kind: 'vibe', sub: true, plan: false },
    { ...most, kind: 'vibe', sub: false, plan: false },
  ];
  const found: Declared[] = [];
  for (const plan of plans)
    for (const group of toolGroups(plan)) {
      // A group that can list its declarations without being made is taken at its word. For the
      // others the tools are really made, and a group without an entry adds nothing.
      const size = groups[group]?.size?.(plan);
      found.push(...(Array.isArray(size) ? size : ((await groups[group]?.make(scope, plan)) ?? [])));
    }
  return found;
}

it('declares every tool of its own in a form that all model vendors take', async () => {
  const tools = [...(await conversationTools()), ...(await musicTools())];
  // The same tool turns up under several plans; for the names one copy is enough.
  const names = new Set(tools.map(({ name }) => name));
  // Allows 1 to 50 letters, digits, underscores or hyphens: 'read_file' passes, 'read.file' would
  // be listed as a failure.
  expect([...names].filter((name) => !/^[\w-]{1,50}$/.test(name))).toEqual([]);
  // One sample from several groups each. Without them, a group that silently came out empty would
  // let the checks pass with nothing to look at.
  for (const name of ['read_file', 'task', 'workflow', 'tessik_edit', 'phone_act', 'show_widget'])
    expect(names).toContain(name);
  // Runs over all copies, not the set of names, because a tool's schema may differ from plan to
  // plan. The name in front tells which tool is at fault.
  const faults = tools.flatMap(({ name, parameters = {} }) => {
    const fault = schemaFault(parameters);
    return fault ? `${name}: ${fault}` : [];
  });
  expect(faults).toEqual([]);
});
