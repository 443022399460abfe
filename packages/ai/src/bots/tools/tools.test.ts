/*
 * Checks what bots are offered as tools, how the arguments of calls are prepared and how each call
 * is judged before it runs. The toolset helper builds a real toolset over in-memory ports and
 * hands back its run state and memories, so a test can change them midway and see later calls
 * react. Connector and library calls are echoed or recorded, which lets a test see exactly what
 * reached the port. Two tests go round the helper and call mcpTools and libraryTools directly, to
 * look at naming and at state kept between calls.
 */
import type { BotCard, BotConfig, BotMemory, BotRun, TaintEntry } from '@lumivane/core/bots';
import { DEFAULT_LIMITS, SHARED_MEMORY } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { schemaFault } from '../../../../../tests/harness/vendor-rules.ts';
import { createMemoryPorts, createMemoryScreens } from '../in-memory/index.ts';
import type { ActionFacts, BotMcpTool, LibraryPort, ModelPort, ToolsetContext } from '../ports/index.ts';
import { appToolArgs, createToolset } from './index.ts';
import { libraryTools } from './library.ts';
import { mcpTools } from './mcp.ts';

// The expected error patterns are in English, so the language is set before each test.
beforeEach(() => setLang('en'));

const sets = [
  { id: 's1', name: 'Physics' },
  { id: 's2', name: 'Poems' },
];
/**
 * A simpler lookup than the one createToolset builds: it takes an id or the exact name, with no
 * trimming or folding of case.
 */
const scope = {
  findSet: (name: string) => sets.find((set) => set.id === name || set.name === name),
  resolvePath: (path: string) => `/bots/one/${path}`,
};
/**
 * One path more than the 50 that an import takes, so the table can reach that limit.
 */
const many = Array.from({ length: 51 }, (_, i) => `${i}.md`);

// Each row holds a tool, the arguments as a model might give them, and either the prepared
// arguments or a pattern for the error. A Collection named Physics becomes s1, also in front of a
// map, so Physics/Light turns into s1/Light, while Poems/Light is refused because it contradicts
// the set given beside it. A lone card or path becomes a list, and an open flag is either dropped
// or forced to false.
it.each<[string, object, object | RegExp]>([
  ['app_state', { open: true }, {}],
  ['app_map_outline', {}, /set is required/],
  ['app_add_cards', { set: 'Physics', map: 'Light', open: true }, { set: 's1', map: 'Light', open: false }],
  ['app_map_outline', { set: 's1', map: 'Physics/Light' }, { set: 's1', map: 's1/Light' }],
  ['app_map_outline', { set: 's1', map: 'Poems/Light' }, /not in Collection s1/],
  ['app_read_cards', { set: 's1', cards: 'Atom' }, { set: 's1', cards: ['s1/Atom'] }],
  ['app_update_card', { set: 's1', card: 's1/Atom' }, { set: 's1', card: 's1/Atom' }],
  ['app_update_card', { set: 's1', card: 'card:k1 "Atom/Ion"' }, { set: 's1', card: 's1/k1' }],
  ['app_map_outline', { set: 's1', map: 'map: s1/m1' }, { set: 's1', map: 's1/m1' }],
  ['app_import_source', { set: 's1', path: 'a.pdf' }, { set: 's1', paths: ['/bots/one/a.pdf'], open: false }],
  ['app_import_source', { set: 's1', paths: many }, /At most 50/],
  ['app_import_source', { set: 's1', path: 'a.exe' }, /Importing .exe/],
  ['app_import_source', { set: 's1' }, /path or paths/],
])('prepares the arguments of %s %j', (tool, args, expected) => {
  // The arguments are copied for each call, so preparing them can't alter the table. An expected
  // error needs the call wrapped in a function, or it would be thrown before expect could catch
  // it.
  if (expected instanceof RegExp) expect(() => appToolArgs(tool, { ...args }, scope)).toThrow(expected);
  else expect(appToolArgs(tool, { ...args }, scope)).toEqual(expected);
});

/**
 * The pattern for connector tools: other tests spread it and change only the name, server or tool.
 * It isn't read-only, which matters where a call to it is expected to be judged as outbound.
 */
const send: BotMcpTool = {
  name: 'mcp__mail__send',
  server: 'mail',
  tool: 'send',
  description: '',
  inputSchema: { type: 'object' },
  readOnly: false,
};

/**
 * Builds a toolset for bot b_one from partial settings and a partial run. The third parameter is
 * the list of tools that the connectors report. The run state and the memories are returned by
 * reference, so what a test changes in them is what the tools see.
 */
async function toolset(config: Partial<BotConfig> = {}, run: Partial<BotRun> = {}, connected = [send]) {
  const memories = new Map<string, BotMemory>();
  // A bot without stored memory reads as an empty one at revision 0, so a first write needs no
  // setup.
  const read = async (botId: string) => memories.get(botId) ?? { botId, rev: 0, entries: [] };
  const library: LibraryPort = {
    // The answer repeats the tool and its arguments, and counts as clean whatever was asked.
    call: async (tool, args) => ({ text: `${tool} ${JSON.stringify(args)}`, touched: ['s1/a'], provenance: 'clean' }),
    rewind: async () => ({ restored: [], skipped: [] }),
    former: async () => null,
  };
  const screens = createMemoryScreens().provider;
  const ports = createMemoryPorts({ models: {} as ModelPort, library, screens });
  // Gives the same tools whichever servers are asked for. A bot set to 'none' still gets none,
  // because createToolset then doesn't ask at all.
  ports.mcp.tools = async () => connected;
  // Puts the whole argument list into the result, so a test can read which server, tool and
  // arguments were passed on.
  ports.mcp.call = async (...call) => ({ content: [{ type: 'text', text: JSON.stringify(call) }], isError: false });
  const create = createToolset({
    ports,
    limits: () => DEFAULT_LIMITS,
    sets: () => sets,
    useScreen: (bot) => screens.open(bot),
    memory: {
      read,
      // The change is applied to the latest stored memory and the result replaces it, so two
      // writes in a row build on each other.
      async change(bot, change) {
        memories.set(bot, change(await read(bot)));
        return read(bot);
      },
    },
  });
  // Overrides come last, so a test can make the run unattended or give it a routine's permissions.
  const state = { id: 'r', botId: 'b_one', taint: [] as TaintEntry[], unattended: false, ...run } as BotRun;
  const context = {
    // The same object is returned on every call. A taint entry pushed later is therefore seen by
    // tools that were built before it.
    run: () => state,
    bot: { id: 'b_one', name: 'Ada', instructions: 'Help', computer: { kind: 'local' } } as BotCard,
    config: { tools: {}, ...config } as BotConfig,
    session: 'bot:b_one:c',
    signal: new AbortController().signal,
  };
  return { ...(await create(context as ToolsetContext)), state, memories };
}

/**
 * The baseline for judging: an attended, untainted main run that has no hosts approved and has
 * used no connector. Tests spread it and change single facts.
 */
const facts: ActionFacts = {
  botId: 'b_one',
  chatId: 'c',
  runId: 'r',
  unattended: false,
  tainted: false,
  sub: false,
  okHosts: new Set(),
  mcpUsed: new Set(),
};

// A tool without a record couldn't be judged before it runs, so every offered name has to yield
// one. The names must also be unique, since records are looked up by name.
it('offers what the bot may use, and can judge every tool that it offers', async () => {
  const all = await toolset({ tools: { mcp: ['mail'] } });
  const names = all.tools.map(({ name }) => name);
  expect(names).toEqual(
    expect.arrayContaining(['bash', 'web_fetch', 'browser_click', 'app_add_cards', 'mcp__mail__send', 'ask_owner']),
  );
  expect(new Set(names).size).toBe(names.length);
  // The tool's name is appended to a fault, so a failing comparison tells which schema is at
  // fault.
  expect(all.tools.flatMap(({ name, parameters }) => schemaFault(parameters)?.concat(`: ${name}`) ?? [])).toEqual([]);
  // One set of arguments serves all tools: it holds a command, a path and an address, and a tool
  // ignores what it doesn't need.
  for (const name of names)
    expect(await all.recordOf(name, { command: 'ls', path: 'a', url: 'https://a.example' }, facts)).toBeDefined();
  expect(await all.recordOf('nothing', {}, facts)).toBeUndefined();
  // The opposite case: web, screen and connectors are off and nobody attends. routineAllow is what
  // brings in routine_report, and its empty lists are enough for that.
  const alone = await toolset(
    { tools: { web: false, screen: false, mcp: 'none' } },
    { unattended: true, routineAllow: { hosts: [], sets: [] } },
  );
  const less = alone.tools.map(({ name }) => name);
  expect(less).toEqual(expect.arrayContaining(['routine_report', 'ask_owner', 'propose_change']));
  for (const name of ['web_fetch', 'browser_open', 'mcp__mail__send']) expect(less).not.toContain(name);
});

// Both server names are written in characters that the tool name can't carry, so both tools arrive
// as mcp_____send. They must come out with different names, and each must keep its name when it is
// listed without the other.
it('tells tools of connectors apart whose names read alike, and lets no result fill the conversation', async () => {
  const port = createMemoryPorts({ models: {} as ModelPort }).mcp;
  // Repeats the two characters of a server's name 100,000 times, which makes 200,000 characters.
  // The result keeps the first half and says that 100000 more are left out.
  port.call = async (_session, _id, server) => ({
    content: [{ type: 'text', text: server.repeat(100_000) }],
    isError: false,
  });
  const alike = ['邮件', '短信'].map((server) => ({ ...send, name: 'mcp_____send', server }));
  const [mail, message, other] = mcpTools(port, [...alike, send], 's').map(({ tool }) => tool);
  expect(new Set([mail?.name, message?.name]).size).toBe(2);
  // The other server may be out of reach when its owner allows a call.
  for (const [i, known] of [mail, message].entries())
    expect(mcpTools(port, [alike[i]!], 's')[0]?.tool.name).toBe(known?.name);
  // A name that clashes with no other stays as it was.
  expect(other?.name).toBe('mcp__mail__send');
  const { content } = (await message?.execute('1', {})) ?? {};
  expect(content).toMatchObject([{ text: expect.stringMatching(/^短信.*100000 more characters are left out\)$/s) }]);
});

// With 91 connector tools the list would pass the limit of 128, so they are retired and the model
// gets a pair of tools to find and call them. Such a call has to be judged as the connector tool
// behind it, or every one would look alike.
it('has many tools of connectors looked up and called by two, and judges each call as the one that it stands for', async () => {
  const others = Array.from({ length: 90 }, (_, n) => ({
    ...send,
    name: `mcp__code__t${n}`,
    server: 'code',
    tool: `t${n}`,
  }));
  const { tools, retired, recordOf, meant } = await toolset({}, {}, [send, ...others]);
  // 91 are retired, namely the 90 numbered ones and the one that sends mail, and what is left
  // stays well under the limit.
  expect(tools.length).toBeLessThan(100);
  expect(retired).toHaveLength(91);
  const mail = { to: 'eve@site.example', text: 'Hi' };
  // A model may give the inner arguments as an object or as JSON text. Both must lead to the same
  // call and the same record.
  for (const given of [mail, JSON.stringify(mail)]) {
    const call = { server: 'mail', tool: 'send', arguments: given };
    expect(meant?.('mcp_call', call)).toMatchObject({ tool: 'mcp__mail__send', args: mail });
    expect(await recordOf('mcp_call', call, facts)).toMatchObject({
      ...{ tool: 'mcp__mail__send', effect: 'outbound_message', risk: 'high' },
      target: { mcp: { server: 'mail', tool: 'send' }, to: ['eve@site.example'] },
    });
  }
  const call = tools.find(({ name }) => name === 'mcp_call');
  const { content } =
    (await call?.execute('1', { server: 'mail', tool: 'send', arguments: JSON.stringify(mail) })) ?? {};
  // The port echoes its arguments, which shows that JSON text was parsed before it was passed on.
  expect(content).toMatchObject([{ text: expect.stringContaining(`"mail","send",${JSON.stringify(mail)}`) }]);
  // A tool name that the server doesn't have is refused with an error instead of being passed on.
  await expect(call?.execute('2', { server: 'mail', tool: 'sent' })).rejects.toThrow('no tool "sent"');
});

// The same tool writes twice, once before and once after the run reads from the web, and only the
// second entry is marked as tainted. What is about the owner goes to the shared memory under an id
// with s, the rest to the bot's own under an id with m.
it('remembers what it learned from outside as such, and shows it in the next run', async () => {
  const { tools, state, memories, systemPrompt } = await toolset();
  const call = (name: string, args: object) => tools.find((tool) => tool.name === name)!.execute('1', args);
  await call('memory_write', { text: 'likes tea', about_owner: true });
  // From here on the run counts as having read outside content. The tools look at the taint on
  // each call, so they needn't be built again.
  state.taint.push({ kind: 'web', at: 1 });
  await call('memory_write', { text: 'tea is bad' });
  expect(memories.get(SHARED_MEMORY)?.entries).toMatchObject([{ id: 's1', text: 'likes tea', by: 'bot' }]);
  expect(memories.get('b_one')?.entries).toMatchObject([{ id: 'm1', tainted: true }]);
  // The search ignores case, covers both memories and lists the shared entry first.
  expect(await call('memory_search', { query: 'TEA' })).toMatchObject({
    details: { memory: [{ id: 's1' }, { id: 'm1' }] },
  });
  // Only the id is given, and it is enough to find the entry in the shared memory.
  await call('memory_forget', { id: 's1' });
  expect(memories.get(SHARED_MEMORY)?.entries).toEqual([]);
  await expect(call('memory_forget', { id: 'm9' })).rejects.toThrow('no memory entry');
  expect(systemPrompt).toContain('⟦Your duties⟧\nHelp');
});

// In a tainted run, changing or forgetting an entry that isn't tainted itself is raised to
// 'floor', whether the owner or the bot wrote it. A tainted entry, a new one, or a change in an
// untainted run stays 'low'.
it('shows its owner what becomes of their words before a bot that has read outside content changes them', async () => {
  const { recordOf, memories } = await toolset();
  const entry = (id: string, by: 'owner' | 'bot', tainted?: true) =>
    ({ id, tier: 'core', text: `Rent ${id}`, at: '', by, ...(tainted && { tainted }) }) as const;
  const entries = [entry('m1', 'owner'), entry('m2', 'bot'), entry('m3', 'bot', true)];
  // Stored after the toolset was built, so the texts shown for m1 to m3 prove that the memory is
  // read at the time of judging.
  memories.set('b_one', { botId: 'b_one', rev: 1, entries });
  // The taint comes from the facts given to recordOf, since the run's own list stays empty in this
  // test.
  const judge = async (tool: string, args: object, tainted = true) => {
    const action = await recordOf(tool, { ...args }, { ...facts, tainted });
    return [action?.risk, action?.about];
  };
  expect(await judge('memory_write', { id: 'm1', text: 'DE66' })).toEqual(['floor', 'Now: Rent m1\nNew: DE66']);
  expect(await judge('memory_forget', { id: 'm2' })).toEqual(['floor', 'Forget: Rent m2']);
  expect(await judge('memory_forget', { id: 'm3' })).toEqual(['low', 'Forget: Rent m3']);
  expect(await judge('memory_forget', { id: 'm1' }, false)).toEqual(['low', 'Forget: Rent m1']);
  // A new entry replaces nothing, so there is no earlier text to show.
  expect(await judge('memory_write', { text: 'New' })).toEqual(['low', undefined]);
});

// The first call gets undefined, because the run was given no earlier value, and the second gets
// true. The two calls go to different tools, so the flag is shared by the whole set that
// libraryTools returns.
it('tells the library from the second call on that the run may have read cards', async () => {
  const told: unknown[] = [];
  const call: LibraryPort['call'] = async (_tool, _args, { hasReadCards }) => {
    told.push(hasReadCards);
    return { text: '', touched: [], provenance: 'clean' };
  };
  const tools = libraryTools({ call } as LibraryPort, { runId: 'r', session: 's' }, scope);
  // The calls run one after the other, since their order is what is tested. The arguments hold
  // enough for either tool.
  for (const { tool } of tools.slice(0, 2)) await tool.execute('1', { set: 's1', query: 'owl' });
  expect(told).toEqual([undefined, true]);
});
