/*
 * Tests tool groups and prompt sections, stored settings, placeholders, answers to a plan and the
 * context breakdown, all through the folder's index. The group cases send a conversation through
 * planInput and give the result to toolGroups and systemSections. Both lists are compared as
 * joined strings, so their order counts as much as their members. The tests share no state; each
 * builds its own data.
 */
import type { BareConfig, SessionConfig } from '@lumivane/core/channels';
import { describe, expect, it } from 'vitest';
import type { Message } from '../messages/index.ts';
import {
  BARE_DEFAULT,
  createSessionConfigs,
  describeContext,
  fillBare,
  planInput,
  planToolDecl,
  type SessionKind,
  systemSections,
  todayText,
  toolGroups,
} from './index.ts';

interface Case {
  kind?: SessionKind;
  config?: Partial<SessionConfig>;
  /** Ticks on an otherwise empty Reruvovid profile. */
  ticks?: Partial<BareConfig>;
  sub?: boolean;
  music?: boolean;
}

// Each case runs with a ready desktop and a connected phone, so a missing group was withheld by
// the conversation itself. Music without connectors, for example, loses desktop, phone and mcp but
// keeps the browser.
describe('on a computer with a phone and computer use', () => {
  it.each<[string, Case, groups: string, sections: string]>([
    [
      'Revazez',
      { config: { ultra: true, perm: 'plan' } },
      'plan main skill task workflow app widget browser desktop phone mcp',
      'base sandbox desktop phone plan ultra quick lang',
    ],
    [
      'a subagent',
      { sub: true, config: { ultra: true } },
      'plan main skill app browser phone',
      'base sandbox quick lang',
    ],
    ['music', { music: true }, 'plan main skill task app music widget browser', 'base sandbox music quick lang'],
    [
      'the reading assistant',
      { kind: 'reading' },
      'plan main skill task sources cards widget browser desktop phone mcp',
      'base sandbox desktop phone quick lang',
    ],
    ['Reruvovid with nothing', { ticks: {} }, 'plan main', 'user'],
    ['Reruvovid for reading', { kind: 'reading', ticks: {} }, 'plan main cards', 'user reading'],
    [
      'Reruvovid with ticks',
      { ticks: { tools: ['task'], widget: undefined, desktop: true, phone: true, mcp: true } },
      'plan main task widget desktop phone mcp',
      'user phone',
    ],
    [
      'a subagent of Reruvovid',
      { sub: true, ticks: { tools: ['task'], desktop: true, phone: true, mcp: true } },
      'plan main phone',
      'user',
    ],
  ])('%s gets its groups and sections', (_, { kind = 'vibe', config, ticks, sub, music }, groups, sections) => {
    // `ticks` also selects the mode: even an empty object means bare, while leaving it out means
    // full, where planInput drops the profile. Its values are spread last, so `widget: undefined`
    // replaces the false before it, and toolGroups then includes the widget because only false
    // turns it off.
    const plan = planInput({
      kind,
      config: { root: '/p', mode: ticks ? 'bare' : 'full', ...config },
      profile: { ...BARE_DEFAULT, tools: [], widget: false, ...ticks },
      world: { desktopReady: true, phone: { name: 'Mine' } },
      sub,
      music,
    });
    expect([toolGroups(plan).join(' '), systemSections(plan).join(' ')]).toEqual([groups, sections]);
  });
});

it('never lets a page choose the folder or the hub for the reading assistant', () => {
  const configs = createSessionConfigs({ workspace: () => '/library' });
  const sent: SessionConfig = { root: '/etc', engine: 'harness', harness: { shell: 'x' } };
  configs.set('set::a', sent);
  configs.set('.vibe::a', sent);
  configs.patch('set::a', { root: '/', perm: 'plan' });
  // Both writes blank the root, and get fills in the workspace, drops the `harness` engine with
  // its settings and adds the default mode. The patched permission survives.
  expect(configs.get('set::a')).toEqual({ root: '/library', mode: 'full', perm: 'plan' });
  // A vibe conversation gets its settings back as they were stored, and undefined if there are
  // none.
  expect([configs.get('.vibe::a'), configs.get('.vibe::b')]).toEqual([sent, undefined]);
});

it('fills placeholders with the folder name as it is', () => {
  // `$&` has a special meaning in a replacement string, and `{{today}}` would be at risk if the
  // result were scanned again. Both must come through untouched.
  const root = '/a/$&{{today}}';
  expect(fillBare('{{project folder}} {{项目文件夹}} {{今天}} {{x}}', root)).toBe(
    `${root} ${root} ${todayText()} {{x}}`,
  );
});

// A number picks the choice at that position, so this table depends on the order in which
// planToolDecl offers them. Other answers are returned as they are. An undefined level means that
// the mode must not be set.
it.each([
  [0, 'auto', /Plan mode is over/],
  [1, 'manual', /Plan mode is over/],
  [2, undefined, /Stay in plan mode\.$/],
  [null, undefined, /Stay in plan mode\.$/],
  ['add tests', undefined, /Stay in plan mode\. They said: add tests$/],
])('takes the answer %s to a plan', async (answer, level, reply) => {
  let set: string | undefined;
  const tool = planToolDecl({
    ask: async (_, choices) => (typeof answer === 'number' ? choices[answer] : answer),
    setMode: (mode) => {
      set = mode;
    },
  });
  expect((await tool.execute('1', { plan: 'Do it' })).content).toMatchObject([{ text: expect.stringMatching(reply) }]);
  expect(set).toBe(level);
});

it('breaks a history down for the context panel', () => {
  const usage = { input: 5, output: 1, cacheRead: 0, cacheWrite: 0 };
  const messages = [
    { role: 'system', content: '一二三' },
    { role: 'user', content: 'abcdefgh' },
    { role: 'assistant', content: [{ type: 'toolCall', name: 'ls', arguments: {} }], usage },
    { role: 'toolResult', toolName: 'ls', isError: true, content: [] },
    { role: 'assistant', content: [], usage: { ...usage, input: 0, output: 0 } },
  ] as Message[];
  // The system text counts 3, the eight letters 2, the call's `{}` 1 and the empty result 0, so
  // the messages make 3 and the total is 6. The last assistant message has no content and only
  // zero counts: it yields no item, and the usage comes from the earlier one.
  expect(describeContext({ messages, tools: [], live: true })).toMatchObject({
    system: { text: '一二三' },
    items: [
      { role: 'user', tokens: 2 },
      { role: 'assistant', parts: [{ kind: 'call', name: 'ls' }] },
      { role: 'tool', parts: [{ kind: 'result', text: '', name: 'ls', error: true }] },
    ],
    estimate: { system: 3, messages: 3, total: 6 },
    usage,
  });
});
