/*
 * Runs the tools that makeTools builds against folders on disk and the registered approval
 * handlers, with the sandbox settings mocked and a window object that merely collects cards. The
 * chat helper ties this together: it files a configuration, a window and an open checkpoint under
 * a sid, then answers cards from a queue. The first suite makes calls and checks files, cards and
 * errors; the second holds system prompts and descriptions against the declared tools and the
 * token estimates. Permission rules and the bare configuration are shared and outlive a test,
 * while the language and the sandbox switch are reset before each.
 */
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { textOf } from '@lumivane/ai/messages';
import { describeContext } from '@lumivane/ai/plan';
import type { Approval, Decision, SessionConfig } from '@lumivane/core/channels';
import { setLang } from '@lumivane/core/i18n';
import { type AppWindow, type RequestHandler, setFolder, wrapHandlers } from '@lumivane/runtime';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { changePermRule, configs, registerApprovals, winOf } from '../../guard/index.ts';
import { neverMakeAnew } from '../../save/index.ts';
import { checkpoints } from '../checkpoints/index.ts';
import { quickRoot, systemFor } from '../prompts/index.ts';
import { type Asker, bareInfo, forgetTools, makeTools, setBareConfig } from './index.ts';

/**
 * vi.mock is lifted above the imports, so the object it hands out must be lifted too. Tests flip
 * `on` in this one object, and the next sandboxSettings() call sees it.
 */
const sandbox = vi.hoisted(() => ({ supported: true, on: false, net: true }));
vi.mock('../../commands/index.ts', async (original) => ({ ...(await original()), sandboxSettings: () => sandbox }));

const handlers = new Map<string, RequestHandler>();
setFolder('userData', folderWith());
// Map.set returns the map, which is truthy, so the expression yields the handler itself and
// registration goes on as usual. The wrapper must be in place before registerApprovals for the map
// to receive the handlers that the tests call.
wrapHandlers((channel, handler) => handlers.set(channel, handler) && handler);
registerApprovals();
beforeEach(() => {
  setLang('en');
  sandbox.on = false;
});

/**
 * Gives each chat a sid of its own, since configurations, checkpoints and what the model has read
 * are kept by sid and would otherwise carry over between tests.
 */
let chats = 0;

/** A conversation whose user gives these answers, and then denies. */
function chat(config: Partial<SessionConfig>, answers: Decision[] = [], sid = `.vibe::${++chats}`) {
  const cards: Approval[] = [];
  const window = {
    isDestroyed: () => false,
    on: () => () => {},
    send(channel: string, _sid: string, id: number, card: Approval) {
      if (channel !== 'agent:approve') return;
      cards.push(card);
      // The answer comes after send has returned, so the asking code can already be waiting for
      // it. With the queue empty, shift() gives undefined and the card is denied, so an unexpected
      // card makes its call fail.
      setImmediate(() =>
        handlers.get('agent:approve-result')?.({ page: 1, load: 1, window }, id, answers.shift() ?? 'deny'),
      );
    },
  } as unknown as AppWindow;
  configs.set(sid, { root: '', perm: 'manual', ...config });
  winOf.set(sid, window);
  checkpoints.begin(sid, 'turn');
  const tools = (asker?: Asker) => makeTools(window, sid, asker);
  return {
    sid,
    cards,
    tools,
    names: async () => (await tools()).map(({ name }) => name),
    // Builds the list anew for every call, so what one call has read must be remembered outside
    // the list. An unknown tool name gives undefined instead of throwing.
    call: async (name: string, args: object, asker?: Asker) =>
      (await tools(asker)).find((tool) => tool.name === name)?.execute('1', args),
  };
}

describe('a call', () => {
  it('does not begin a library anew whose disk is away', async () => {
    const library = dirname(quickRoot());
    neverMakeAnew(library, () => {
      throw new Error('away');
    });
    // The callback is kept by folder beyond this test, so an empty one takes its place for the
    // later tests that use quickRoot().
    onTestFinished(() => neverMakeAnew(library, () => {}));
    const { call } = chat({ root: join(quickRoot(), 'a'), perm: 'edits' });
    await expect(call('write_file', { path: 'b', content: 'x' })).rejects.toThrow('away');
    expect(fs.existsSync(quickRoot())).toBe(false);
  });

  it('shows its change on the card, and leaves no trace when denied', async () => {
    const root = folderWith({ a: 'one\ntwo\n' });
    const { sid, call, cards } = chat({ root }, ['deny', 'allow']);
    const edit = { path: 'a', old_text: 'two', new_text: '2' };
    await call('read_file', { path: 'a' });
    // Fails before any card is shown. Otherwise it would use up the 'deny' meant for write_file,
    // and three cards would be counted below instead of two.
    await expect(call('edit_file', { ...edit, old_text: 'three' })).rejects.toThrow('not found');
    await expect(call('write_file', { path: 'new/b', content: 'x' })).rejects.toThrow('denied');
    // 'new/b' also needs a folder, so a listing of just 'a' shows that not even the parent was
    // made before the answer.
    expect([fs.readdirSync(root), await checkpoints.changed(sid, 'turn')]).toEqual([['a'], []]);

    const diff = '--- a/a\n+++ b/a\n@@ -1,2 +1,2 @@\n one\n-two\n+2\n';
    expect((await call('edit_file', edit))?.details).toEqual({ path: join(root, 'a'), diff });
    expect(cards).toMatchObject([{ title: 'Write file' }, { title: 'Edit file', detail: diff }]);
    await checkpoints.rewind(sid, ['turn']);
    expect(fs.readFileSync(join(root, 'a'), 'utf8')).toBe('one\ntwo\n');
  });

  // The spellings differ in how `..` resolves. As text, 'deep/../out/secret' is out/secret;
  // followed on disk, deep leads to a/b, so `..` gives a and the path becomes a/out/secret.
  // Neither reading may get past the check.
  it.each(['out/secret', 'deep/../out/secret', 'out/../out/secret', './out//secret'])(
    'reaches nothing outside by %s without a card',
    async (path) => {
      const [root, outside] = [folderWith({ 'a/b/c': '' }), folderWith({ secret: 'hunter2' })];
      fs.symlinkSync(outside, join(root, 'out'));
      fs.symlinkSync('a/b', join(root, 'deep'));
      const { call, cards } = chat({ root, perm: 'edits' });
      await expect(call('read_file', { path })).rejects.toThrow('denied');
      await expect(call('grep', { pattern: '.', path })).rejects.toThrow('denied');
      await expect(call('write_file', { path, content: 'x' })).rejects.toThrow('denied');
      expect(JSON.stringify(cards)).not.toContain('hunter2');
    },
  );

  it.each<[string, string, (file: string, outside: string) => void]>([
    ['made a link', 'denied', (file, outside) => fs.symlinkSync(outside, file)],
    ['written by the user', 'changed while', (file) => fs.writeFileSync(file, 'mine')],
  ])('does not overwrite a file that was %s while its card waited', async (_, error, meanwhile) => {
    const [root, outside] = [folderWith(), folderWith({ a: 'mine' })];
    const { call, cards } = chat({ root }, ['allow']);
    // Replaces the recording of the card, so the file changes after the card is made and before
    // its 'allow' arrives. The 1 is the length that push would return.
    vi.spyOn(cards, 'push').mockImplementationOnce(() => {
      meanwhile(join(root, 'a'), join(outside, 'a'));
      return 1;
    });
    await expect(call('write_file', { path: 'a', content: 'x' })).rejects.toThrow(error);
    // One check serves both cases: read through the link, the outside file also says 'mine', so a
    // write that followed the link would show here as 'x'.
    expect(fs.readFileSync(join(root, 'a'), 'utf8')).toBe('mine');
  });

  it('replaces no file whose present content the model does not know', async () => {
    const root = folderWith({ a: 'one\n', b: 'old\n', empty: '' });
    const { sid, call } = chat({ root, perm: 'edits' });
    const write = (path: string, content: string, asker?: Asker) => call('write_file', { path, content }, asker);
    const edit = (old_text: string, new_text: string) => call('edit_file', { path: 'a', old_text, new_text });
    const change = (content: string) => fs.writeFileSync(join(root, 'a'), content);
    await expect(write('a', 'x')).rejects.toThrow('a exists, and you have not read');
    // An empty file can be replaced unread, as there is no content to lose.
    await write('empty', 'x');
    await call('read_file', { path: './a' });
    await write('a', 'two\n');
    await edit('two', '2');
    // The model's own write and edit count as knowing the content, so no new read is needed here.
    await write('a', 'three\n');
    change('three\nand mine\n');
    // An edit needs just its old_text to be present, so it succeeds on 'three\nand mine\n'. It
    // does not count as having seen the user's line, which is why the full write after it is
    // refused.
    await edit('three', '3');
    await expect(write('a', 'four\n')).rejects.toThrow('a has changed since you last read it');
    expect(fs.readFileSync(join(root, 'a'), 'utf8')).toBe('3\nand mine\n');

    await call('read_file', { path: 'a', limit: 1 });
    await write('a', 'four\n', undefined);
    // What has been read is kept per asker: the main agent's knowledge of the file does not serve
    // the subagent.
    await expect(write('a', 'five\n', { label: 'Fixer' })).rejects.toThrow('have not read');
    // Touching alters the file's time but not its content, and the write after it still passes.
    await call('bash', { command: 'touch a' });
    await write('a', 'five\n');
    forgetTools(sid);
    await expect(write('a', 'six\n')).rejects.toThrow('have not read');
  });

  it('finds nothing in withheld files, unless the user allows a search of that very file', async (context) => {
    needPeer(context, 'rg');
    // The first name holds a colon and its line looks like a notice about a binary file, so output
    // split carelessly at colons or filtered by that phrase would lose the match.
    const root = folderWith({ 'a:b': 'key\r: binary file x\n', 'c/d.pem': 'key', '.env': 'key', '.ssh/id': 'key' });
    changePermRule({ op: 'add', list: 'deny', rule: 'Read(.env)' });
    changePermRule({ op: 'add', list: 'ask', rule: 'Read(*.pem)' });
    const { call } = chat({ root }, ['allow']);
    // The single 'allow' must last until the third search. The first two leave c/d.pem out without
    // asking; naming the file itself brings the card.
    const found = async (args: object) => textOf((await call('grep', { pattern: 'key', ...args })) ?? {});
    expect(await found({ glob: '*' })).toBe('./a:b:1:key\r: binary file x');
    expect(await found({ glob: '*', files_only: true })).toBe('./a:b');
    expect(await found({ path: 'c/d.pem' })).toBe('./c/d.pem:1:key');
  });

  // Unknown arguments are refused, not dropped: without its cwd, `rm a` would run in the root and
  // delete the wrong file. The NUL byte in 'x\0' is what makes the file binary.
  it.each([
    ['bash', { command: 'rm a', cwd: 'b' }, 'no argument cwd'],
    ['glob', { pattern: '*', path: 'b' }, 'no argument path'],
    ['read_file', { path: 'a' }, 'binary file'],
  ])('of %s with %j is refused with its reason', async (name, args, reason) => {
    await expect(chat({ root: folderWith({ a: 'x\0' }), perm: 'bypass' }).call(name, args)).rejects.toThrow(reason);
  });

  it('that cannot write leaves nothing to rewind', async () => {
    const { sid, call } = chat({ root: folderWith({ a: '' }), perm: 'bypass' });
    // 'a' is a file, so nothing can be created beneath it, and the failed attempt must not be
    // listed as a change.
    await expect(call('write_file', { path: 'a/b', content: 'x' })).rejects.toThrow();
    expect(await checkpoints.changed(sid, 'turn')).toEqual([]);
  });

  it('needs a folder, unless the tool does not', async () => {
    await expect(chat({}).call('list_dir', {})).rejects.toThrow('No project folder');
    const moved = join(folderWith(), 'project');
    const writing = chat({ root: moved, perm: 'edits' }).call('write_file', { path: 'a', content: '' });
    await expect(writing).rejects.toThrow(`folder is gone: ${moved}`);
    expect(fs.existsSync(moved)).toBe(false);
    const { call } = chat({}, [], 'set::a');
    await expect(call('read_file', { path: 'a' })).rejects.toThrow('no workspace');
    expect(JSON.stringify(await call('read_app_guide', { section: 'formulas' }))).toContain('dollar signs');
  });

  it("of a subagent works in the subagent's folder and asks in its name", async () => {
    const [root, copy] = [folderWith(), folderWith()];
    // The second 'allow' ensures that the background command is refused by rule and not for want
    // of an answer.
    const { call, cards } = chat({ root }, ['allow', 'allow']);
    const asker = { label: 'Fixer', root: copy, run: 'r1' };
    await call('bash', { command: 'touch made' }, asker);
    await expect(call('bash', { command: 'touch x', run_in_background: true }, asker)).rejects.toThrow(
      'Subagents cannot',
    );
    expect(cards[0]).toMatchObject({ title: 'Fixer · Run command', detail: 'touch made', worker: 'r1' });
    expect([fs.readdirSync(root), fs.readdirSync(copy)]).toEqual([[], ['made']]);
  });

  it('leaves the sandbox only by a card of its own, even with full access', async () => {
    sandbox.on = true;
    changePermRule({ op: 'add', list: 'deny', rule: 'Bash(touch never)' });
    // One 'allowAll' covers both `true` and `exit 4`, hence the single card expected below. The
    // deny rule still wins over it.
    const { sid, call, cards } = chat({ root: folderWith(), perm: 'bypass' }, ['allowAll']);
    const outside = (command: string) => call('bash', { command, disable_sandbox: true });
    await outside('true');
    expect((await outside('exit 4'))?.details).toEqual({ exitCode: 4 });
    await expect(outside('touch never')).rejects.toThrow('forbids');
    expect(cards).toMatchObject([{ title: 'Run command outside the sandbox', always: true }]);
    // As when the user chooses the level that the chat already has.
    await handlers.get('agent:trusted')?.({} as never, sid);
    // The handler has withdrawn the 'allowAll', so a card is shown again, and the empty queue
    // denies it.
    await expect(outside('true')).rejects.toThrow('declined');
  });
});

describe('the fixed part of a request', () => {
  it.each(['zh', 'en'] as const)('names only tools and arguments that exist, in %s', async (lang) => {
    setLang(lang);
    for (const sid of ['.vibe::names', 'set::names']) {
      const tools = await chat({ root: join(quickRoot(), 'a'), perm: 'plan' }, [], sid).tools();
      const declared = JSON.stringify(tools.map(({ name, parameters }) => [name, parameters]));
      const told = [systemFor(sid), ...tools.map(({ description }) => description)].join('\n');
      // Picks out words with underscores, such as old_text, and looks for each in quotes among the
      // declared names and parameters. Names without an underscore, such as bash, are not covered.
      const unknown = told.match(/\b[a-z]+(_[a-z]+)+\b/g)?.filter((word) => !declared.includes(`"${word}"`));
      expect(unknown?.filter((word) => word !== 'node_modules')).toEqual([]);
      expect(/\p{Script=Han}/u.test(told)).toBe(lang === 'zh');
    }
  });

  it("tells of a chat's own folder only there", () => {
    const isTold = (root: string) => systemFor('.vibe::a', { root }).includes('This chat has no project');
    // The second folder begins with the same characters but is a sibling, so a bare prefix
    // comparison would wrongly match it.
    expect([join(quickRoot(), 'a'), `${quickRoot()}-old`].map(isTold)).toEqual([true, false]);
  });

  it('holds in Reruvovid what is ticked and nothing else', async () => {
    const { sid, names } = chat({ root: '/p', mode: 'bare' });
    setBareConfig({ system: '', tools: [], widget: false });
    expect([systemFor(sid), await names(), bareInfo().tokens.bare]).toEqual(['', [], 0]);
    // Ticking bash alone also brings the three tools that deal with its running commands.
    setBareConfig({ system: 'In {{project folder}}', tools: ['bash'] });
    expect([systemFor(sid), await names()]).toEqual(['In /p', ['bash', 'bash_output', 'bash_kill', 'bash_watch']]);
  });

  it.each(['full', 'bare'] as const)('is estimated for %s in the settings as in the context panel', async (mode) => {
    // Undoes the configuration that the test before has left behind.
    setBareConfig(bareInfo().defaults);
    const { sid, tools } = chat({ root: '/Users/you/project', mode });
    const panel = describeContext({ messages: [], systemPrompt: systemFor(sid), tools: await tools(), live: false });
    expect(bareInfo().tokens[mode]).toBe(panel.estimate.total);
  });
});
