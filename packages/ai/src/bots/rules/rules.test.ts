/*
 * Checks rules from end to end: real tool inputs go through the guard's classifier, and the
 * resulting actions are offered, stored and judged. Tables pair each call with the answer expected
 * from an "ask" rule and from a permission, first for a POSIX shell and then for PowerShell. The
 * later tests cover rules made of words, the repair of stored books, changes and imports, and
 * sentences that a scripted model turns into rules. The shared context is never altered; the
 * Windows cases copy it with other roots.
 */
import type { Api, Model } from '@earendil-works/pi-ai';
import { BOT_MAX, type BotRule, type RuleBook, type RuleMatch } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { type ClassifyContext, classifyAction, type PermAction, type ToolBinding } from '../../guard/index.ts';
import type { Completion } from '../ports/index.ts';
import {
  compileRuleMatch,
  grantFor,
  importRules,
  normalizeBook,
  ownerRuleMatches,
  type RuleReader,
  ruleFromText,
  upsertRule,
} from './index.ts';

/**
 * Relative paths resolve against `own`. With these roots `notes/a.md` lies inside, while
 * `/home/me/a.md` lies outside both folders.
 */
const roots = { own: '/bots/one', shared: '/bots/shared', windows: false };
/**
 * Nothing confines writes or the network here, which is why the commands below are expected as
 * `exec_unsandboxed`.
 */
const context: ClassifyContext = {
  caps: { confineWrites: false, blockNetwork: false },
  roots,
  okHosts: new Set(),
  mcpUsed: new Set(),
  tainted: true,
  // Every set is called "Physics", so a rule that mentions the name can be matched with a call
  // that carries only the id `s1`.
  resolveSet: (id) => ({ id, name: 'Physics' }),
};
const act = (tool: string, input: object, binding: ToolBinding) => classifyAction(tool, input, context, binding);
const bash = (command: string) => act('bash', { command }, { family: 'command' });
const write = (path: string) => act('write_file', { path }, { family: 'file', write: true });
/**
 * Arguments and server stay the same, so the tool's name alone makes the difference between
 * `send`, which can be permitted, and `pay`, which can't.
 */
const mail = (tool: string) =>
  act(`mcp__mail__${tool}`, { to: 'eve@x.example' }, { family: 'mcp', server: 'mail', tool });
const library = (tool: string, kind: 'write' | 'delete') => act(tool, { set: 's1' }, { family: 'app', kind });
const fetch = (url: string) => act('web_fetch', { url }, { family: 'address', effect: 'read_external' });

/**
 * The source matters: with `editor` a permission may cover a script in the bot's folders, with
 * `card` it may not. `more` comes last and can override any default.
 */
const rule = (list: 'ask' | 'allow', match: RuleMatch | null, more: Partial<BotRule> = {}): BotRule => ({
  id: 'r1',
  list,
  text: 'a rule',
  match,
  createdAt: 1,
  createdBy: 'local',
  source: 'editor',
  hits: 0,
  ...more,
});
/**
 * The run belongs to `b_one`, so a rule limited to `b_two` must fail.
 */
const covers = (one: BotRule, action: PermAction, origin = 'owner') =>
  ownerRuleMatches(one, action, { botId: 'b_one', origin }, { roots });

// The last column is the permission to be offered, without its trigger, or null where none may be.
// Commands are kept as written, double spaces inside quotes included, because a permission holds
// for the exact text only.
it.each<[string, PermAction, RuleMatch | null]>([
  [
    'a command',
    bash('git push origin main'),
    { effects: ['exec_unsandboxed'], commandPrefixes: ['git push origin main'] },
  ],
  ['several', bash('ls "a  b" && rm c'), { effects: ['exec_unsandboxed'], commandPrefixes: ['ls "a  b" && rm c'] }],
  ['a script that the bot can change', bash('node build.js'), null],
  ['a script for a program that nobody knows', bash('odd run.lua'), null],
  [
    'a change of a script',
    bash('sed -i s/a/b/ run.js'),
    { effects: ['exec_unsandboxed'], commandPrefixes: ['sed -i s/a/b/ run.js'] },
  ],
  ['a script for an editor', bash('sed -f run a.md'), null],
  ['a module of its own', bash('node --import=./x.js /opt/a.js'), null],
  ['a project’s tasks', bash('npm test'), null],
  ['a program of its own', bash('bin/ls'), null],
  ['a variable', bash('LD_PRELOAD=./x.so ls'), null],
  ['a command that can’t be known', bash('sh -c "$X"'), null],
  ['a command that writes elsewhere', bash('ls > /etc/x'), null],
  ['a message', mail('send'), { effects: ['outbound_message'], mcp: [{ server: 'mail', tool: 'send' }] }],
  ['a payment', mail('pay'), null],
  ['a file', write('notes/a.md'), { effects: ['write_workspace'], paths: ['notes/a.md'] }],
  ['the work folder', write('/bots/one'), { effects: ['write_workspace'], paths: ['.'] }],
  ['a file elsewhere', write('/home/me/a.md'), null],
  ['a library write', library('app_add_cards', 'write'), { effects: ['write_app'], sets: ['s1'] }],
  [
    'a library deletion',
    library('app_delete_nodes', 'delete'),
    { effects: ['delete'], sets: ['s1'], tools: ['app_delete_nodes'] },
  ],
  ['a program', { ...fetch('https://a.example'), effect: 'desktop_view', target: { app: 'Mail' } }, null],
  ['a site', fetch('https://a.example/x'), { effects: ['read_external'], hosts: ['a.example'] }],
])('offers the narrowest permission for %s', (_, action, expected) => {
  const match = grantFor(action, 'owner', roots);
  // The `&&` keeps null as null; otherwise an expected refusal would turn into an object with only
  // triggers.
  expect(match).toEqual(expected && { ...expected, triggers: ['owner'] });
  if (!match) return;
  // Compiling a stored permission again must change nothing, or a book would drift each time it is
  // read.
  expect(compileRuleMatch(match, 'allow')?.match).toEqual(match);
  // The offer must cover the call it was made from, but neither the same call from a routine nor
  // one by another bot.
  expect(covers(rule('allow', match), action)).toBe(true);
  expect(covers(rule('allow', match), action, 'routine')).toBe(false);
  expect(covers(rule('allow', match, { bots: ['b_two'] }), action)).toBe(false);
});

const prefix: RuleMatch = { commandPrefixes: ['git status'] };
it.each<[string, RuleMatch, PermAction, boolean, boolean]>([
  ['the command', prefix, bash('git status'), true, true],
  ['the command with more', prefix, bash('git status -s'), true, false],
  ['a variable before it', prefix, bash('GIT_CONFIG_COUNT=1 git status'), true, false],
  ['a path before it', prefix, bash('PATH=bin; git status'), true, false],
  ['an expansion', prefix, bash(`git status "\${no:-x}"`), true, false],
  ['another one beside it', prefix, bash('git status; rm -rf notes'), true, false],
  ['a longer word', prefix, bash('git statusx'), false, false],
  ['a substitution', prefix, bash('git status $(cat x)'), true, false],
  ['another variable', prefix, bash('git status > ../../etc/x'), true, false],
  ['a subdomain', { hosts: ['a.example'] }, fetch('https://b.a.example'), true, false],
  ['a name that only ends so', { hosts: ['a.example'] }, fetch('https://ba.example'), false, false],
  ['a file below', { paths: ['notes/**'] }, write('notes/deep/a.md'), true, true],
  ['below a folder itself', { paths: ['notes'] }, write('notes/a.md'), true, false],
  ['a way out', { paths: ['notes/**'] }, write('notes/../secret'), false, false],
  ['a path in a command', { paths: ['notes/**'] }, bash('rm notes/a.md'), true, false],
  [
    'a riskier effect',
    { effects: ['browser_interact'], hosts: ['a.example'] },
    { ...fetch('https://a.example'), effect: 'browser_commit' },
    true,
    false,
  ],
  ['another tool of the server', { mcp: [{ server: 'mail' }] }, mail('send'), true, false],
])('judges %s as an ask rule and as a permission', (_, match, action, ask, allow) => {
  expect([covers(rule('ask', match), action), covers(rule('allow', match), action)]).toEqual([ask, allow]);
});

const onWindows = { own: 'C:\\bots\\one', shared: 'C:\\bots\\shared', windows: true };
/**
 * The tool is still called `bash`; the `windows` flag in the roots is what makes the guard read
 * the command as PowerShell.
 */
const powershell = (command: string) =>
  classifyAction('bash', { command }, { ...context, roots: onWindows }, { family: 'command' });

// A backslash escapes nothing in PowerShell, so the semicolon after `C:\Temp\` starts a second
// command. Curly quotes close a string as straight ones do, which sets `Remove-Item x` free in the
// fourth case. `ri` is an alias of `Remove-Item`.
it.each<[string, RuleMatch, boolean, boolean]>([
  ['Get-ChildItem C:\\Temp', { commandPrefixes: ['Get-ChildItem C:\\Temp'] }, true, true],
  ['Get-ChildItem C:\\Temp\\; Remove-Item x', { commandPrefixes: ['Get-ChildItem'] }, true, false],
  ['Get-ChildItem C:\\Temp\\; ri x', { commandPrefixes: ['Remove-Item'] }, true, false],
  ['echo "a”; Remove-Item x; echo “"', { commandPrefixes: ['echo'] }, true, false],
  ['Remove-Item notes\\a.md', { paths: ['notes/**'] }, true, false],
])('reads %j as PowerShell does', (command, match, ask, allow) => {
  // The order of the lists has to be that of the two flags in the table.
  const judged = (['ask', 'allow'] as const).map((list) =>
    ownerRuleMatches(rule(list, match), powershell(command), { botId: 'b_one', origin: 'owner' }, { roots: onWindows }),
  );
  expect(judged).toEqual([ask, allow]);
});

it('knows the floor and the folders of a Windows computer', () => {
  expect(powershell('Set-Content C:\\Users\\u\\.ssh\\authorized_keys x').effect).toBe('security_setting');
  expect(powershell('reg add HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run /v x').effect).toBe('persistence');
  // From `C:\bots\one` this path leads to `C:\bots\B\a.txt`, outside both folders, so no
  // permission is offered. The next line writes inside and gets one.
  expect(grantFor(powershell('echo x > ..\\B\\a.txt'), 'owner', onWindows)).toBeNull();
  expect(grantFor(powershell('echo x > a.txt'), 'owner', onWindows)).not.toBeNull();
});

// The two rules differ in their source only. The script lies in the bot's folder and may change
// after the approval, so the permission from a card doesn't hold.
it('no longer lets a card’s permission for a script hold, but an owner’s own', () => {
  const match = { commandPrefixes: ['node build.js'] };
  const judged = (['card', 'editor'] as const).map((source) =>
    covers(rule('allow', match, { source }), bash('node build.js')),
  );
  expect(judged).toEqual([false, true]);
});

// The cases reach a match in different ways: by the effect's vocabulary in English and Chinese, by
// the set's name and by the program's name. "digits" contains "git" but names nothing in the call
// to a site.
it.each([
  ['Always ask before you delete anything', library('app_delete_nodes', 'delete'), true],
  ['改书库以前先问我', library('app_add_cards', 'write'), true],
  ['ask about Physics', library('app_add_cards', 'write'), true],
  ['ask about git', bash('git push'), true],
  ['ask about digits', fetch('https://a.example/x'), false],
])('reads the words "%s"', (text, action, expected) => {
  expect(covers(rule('ask', null, { text }), action)).toBe(expected);
  // Words alone never permit anything, not even where the same words make an "ask" rule hold.
  expect(covers(rule('allow', null, { text }), action)).toBe(false);
});

it('repairs any stored book without widening a permission', () => {
  // The unknown key decides by list: an "ask" rule keeps the valid host, while a permission loses
  // its whole match, since the key might have been a limit.
  const match = { hosts: ['a.example'], foreign: 1 };
  // Each entry breaks something else. The allow entry with id `1` repeats an id from `ask` and is
  // dropped, as is the null; hits of 2.7 become 2 and -3 becomes 0.
  const stored = {
    ask: [{ id: '1', text: 'x', match, bots: 'all', hits: 2.7, source: 'model' }, null],
    allow: [
      { id: '1', text: 'twin' },
      { id: '2', text: 'x', match, hits: -3 },
      { id: '3', text: 'x', match: { hosts: ['a.example'] }, bots: ['../x'] },
      { id: '4', text: 'x', match: { effects: ['read_external'] } },
      { id: '5', text: 'x', match: { hosts: ['10.0.0.1'] } },
    ],
    pending: [{ id: '6', text: 'x', list: 'deny' }],
    seal: 5,
    updated: 0,
  };
  const book = normalizeBook(stored, 9);
  expect(book.ask).toMatchObject([{ match: { hosts: ['a.example'] }, hits: 2, source: 'import' }]);
  // The four permissions stay in the list but grant nothing, because their match is null: one has
  // an unknown key, one an invalid bot, one only an effect and one a private host.
  expect(book.allow.map(({ id, match, hits, bots }) => [id, match, hits, bots])).toEqual(
    ['2', '3', '4', '5'].map((id) => [id, null, 0, undefined]),
  );
  // An unknown list among the pending rules becomes `allow`, and the missing time is taken from
  // the second argument.
  expect(book).toMatchObject({ pending: [{ list: 'allow' }], updated: 9 });
  expect(book).not.toHaveProperty('seal');
  for (const broken of [null, 'x', [], { ask: 'x' }])
    expect(normalizeBook(broken, 1)).toEqual({ v: 1, ask: [], allow: [], updated: 1 });
});

const book = (allow: BotRule[], ask: BotRule[] = []): RuleBook => ({ v: 1, ask, allow, updated: 100 });
/**
 * Fills the allow list to its limit. Each rule's hits equal its index, so `a7` can be recognised
 * by its 7 hits after a change.
 */
const full = Array.from({ length: BOT_MAX.rules }, (_, i) =>
  rule('allow', { hosts: ['a.example'] }, { id: `a${i}`, hits: i }),
);

it('adds, changes and moves rules within their bounds', () => {
  let ids = 0;
  // The time 5 is earlier than the book's 100 on purpose: the update must still move forward, to
  // 101.
  const options = { now: 5, by: 'remote:1', newId: () => `${++ids}`, known: { sets: [{ id: 's1', name: 'Physics' }] } };
  const put = (into: RuleBook, input: object) => upsertRule(into, { list: 'allow', text: 'x', ...input }, options);
  const why = (into: RuleBook, input: object) => {
    const changed = put(into, input);
    return changed.ok ? 'ok' : changed.why;
  };
  // Lives in the ask list, so saving it with list `allow` is a move and not a new rule.
  const asked = rule('ask', null, { id: 'q' });
  expect(why(book([]), { text: '  ' })).toBe('invalid');
  expect(why(book([]), { list: 'deny' })).toBe('invalid');
  expect(why(book([]), { match: { sets: ['Chemistry'] } })).toBe('invalid');
  expect(why(book([]), { id: 'none' })).toBe('not-found');
  // A move needs room in the list it goes to. Changing `a7` within the same full list, as below,
  // doesn't.
  expect(why(book(full, [asked]), { id: 'q' })).toBe('rules-full');
  const changed = put(book(full), { id: 'a7', text: ' new ' });
  // The input brings no match, so the old host is cleared instead of staying behind under a new
  // text. Hits survive the change.
  expect(changed).toMatchObject({ rule: { text: 'new', match: null, hits: 7 }, book: { updated: 101 } });
  // The lower-case name is resolved to the stored id `s1`, and `before` hands back the rule as it
  // was.
  const moved = put(book([], [asked]), { id: 'q', match: { sets: ['physics'] } });
  expect(moved).toMatchObject({ book: { ask: [], allow: [{ id: 'q', match: { sets: ['s1'] } }] }, before: asked });
});

// From a file nothing is added at once. With `direct` the "ask" rule `y` goes in, the permission
// `x` still waits, and `a0` is skipped, as the full book already has that id.
it('lets no imported permission hold before the owner has accepted it', () => {
  const imported = [rule('allow', null, { id: 'x' }), rule('ask', null, { id: 'y' }), rule('ask', null, { id: 'a0' })];
  expect(importRules(book(full), imported, 'file', 9)).toMatchObject({ added: 0, pending: 2, skipped: 0 });
  const direct = importRules(book(full), imported, 'direct', 9);
  expect(direct).toMatchObject({
    added: 1,
    pending: 1,
    skipped: 1,
    book: { ask: [{ id: 'y' }], pending: [{ id: 'x' }] },
  });
});

/**
 * Null stands for a computer without a model: `pick` finds none. Otherwise the answer overrides a
 * normal, empty completion, so a case states only what differs.
 */
const models = (answer: Partial<Completion> | null): RuleReader['models'] => ({
  pick: () => (answer ? { provider: 'p', model: 'm' } : null),
  resolve: async () => ({}) as Model<Api>,
  complete: () => async () => ({ text: '', stopReason: 'stop', ...answer }),
});

// A permission must not lose a limit the reader can't express: the unknown `until` makes the
// answer unclear, though `paths` alone would be valid. An answer cut off by length is refused even
// when its JSON happens to parse. Only a missing model or a failed request gives `no-model`.
it.each<[string, 'ask' | 'allow', Partial<Completion> | null, object]>([
  [
    'may run git status',
    'allow',
    { text: '```json\n{"commandPrefixes":["git status"]}\n```' },
    { match: { commandPrefixes: ['git status'] } },
  ],
  [
    'may write into Sky',
    'allow',
    { text: '{"effects":["write_app"],"sets":["Sky"],"bots":["b_one"]}' },
    { match: { effects: ['write_app'], sets: ['s1'] }, bots: ['b_one'] },
  ],
  ['may do all', 'allow', { text: '{"effects":["exec_unsandboxed"]}' }, { failed: 'unclear' }],
  ['may write there', 'allow', { text: '{"paths":["notes"],"until":"Friday"}' }, { failed: 'unclear' }],
  ['ask about dear things', 'ask', { text: 'null' }, { failed: 'unclear' }],
  ['ask about all', 'ask', { text: '{}' }, { failed: 'unclear' }],
  ['a cut answer', 'ask', { text: '{"effects":["delete"]}', stopReason: 'length' }, { failed: 'unclear' }],
  ['a failed request', 'ask', { error: 'offline' }, { failed: 'no-model' }],
  ['no model', 'ask', null, { failed: 'no-model' }],
  [' ', 'ask', { text: '{"effects":["delete"]}' }, { failed: 'unclear' }],
  ['x'.repeat(BOT_MAX.ruleText + 1), 'ask', { text: '{"effects":["delete"]}' }, { failed: 'unclear' }],
])('reads the sentence "%.20s" (%s)', async (sentence, list, answer, expected) => {
  const known = { bots: ['b_one'], sets: [{ id: 's1', name: 'Sky' }] };
  // `expected` is spread last, so the failing cases also prove that no match comes with the
  // failure.
  expect(await ruleFromText(sentence, list, { models: models(answer), ...known })).toEqual({
    match: null,
    ...expected,
  });
});
