/*
 * Runs the music tools against a fake engine client and a fake song, so no engine process is
 * needed. toolsOf builds a list as a conversation would and returns a helper that executes a tool
 * by name, beside the mocks that count what was asked. The fake song and the log are shared by the
 * tests: their recorded calls are cleared before each one, but properties assigned to the song
 * stay.
 */
import { TessikError, type ToolSpecs } from '@lumivane/core/music';
import type { EngineClient } from '@lumivane/tessik-client/client';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { type MusicToolsOpts, musicTools } from './tools.ts';

const dir = folderWith();
const both = (text: string) => ({ zh: text, en: text });
const spec = (name: string, category: 'read' | 'edit') => ({
  ...{ name, category, label: both(name), description: both(name), parameters: {} },
});
/**
 * The engine's own list in toolsOf lacks both tessik_stage and tessik_gone. The first is kept all
 * the same, as one of ORCH_TOOL_NAMES; the second is dropped and logged.
 */
const tools = [spec('tessik_get_ir_view', 'read'), spec('tessik_edit', 'edit'), spec('tessik_stage', 'edit')];
const specs: ToolSpecs = {
  tools: [...tools, spec('tessik_gone', 'edit')],
  categories: { read: ['tessik_get_ir_view'], edit: ['tessik_edit', 'tessik_gone'], heavy: [] },
};

/**
 * The cache of specs outlives a test. A new pid for each client changes its key, so no client is
 * served what an earlier one described.
 */
let pid = 0;
/**
 * A path that the song already refers to is not new, so a call may repeat it although it lies
 * outside the project.
 */
const song = { metadata: { references: [{ path: '/music/mine.wav' }] } };
const getRow = (table: string) => (table === 'project' ? song : undefined);
const project = { status: 'ready', mirror: { getRow }, tool: vi.fn() };
const log = vi.fn();
beforeEach(() => vi.clearAllMocks());

async function toolsOf(options: Partial<MusicToolsOpts> = {}, methods = ['agent.specs']) {
  const client = {
    engine: { pid: ++pid },
    supports: (method: string) => methods.includes(method),
    hasFeature: () => false,
    agentSpecs: async () => specs,
    openProject: vi.fn(async () => project),
  };
  // Counts each entry into the client: one for the specs, one to open the song unless for a
  // subagent, then one for each approved call.
  const run = vi.fn(async (use) => use(client as unknown as EngineClient)) as MusicToolsOpts['client'];
  const approve = vi.fn(async () => {});
  const made = await musicTools({
    ...{
      open: { path: `${dir}/a.tessik.json`, cacheDir: '', assetRoots: [] },
      dir,
      sub: false,
      libraryDirs: async () => ({ roots: [], mounts: ['/sounds of mine'] }),
      client: run,
      approve,
      log,
    },
    turn: () => 'turn1',
    engineTools: () => ['tessik_get_ir_view', 'tessik_edit'],
    ...options,
  });
  const call = async (name: string, args: object = {}, signal?: AbortSignal) => {
    const result = await made.find((tool) => tool.name === name)!.execute('1', args, signal);
    return result.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
  };
  return { names: made.map(({ name }) => name), call, approve, run, client };
}

it('offers what the engine has, and does without an engine that describes nothing', async () => {
  expect((await toolsOf()).names).toEqual(['tessik_get_ir_view', 'tessik_edit', 'tessik_stage']);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('tessik_gone'));
  expect((await toolsOf({}, [])).names).toEqual([]);
  expect(log).toHaveBeenLastCalledWith(expect.stringContaining('toolSpecs'));
});

it('starts no engine for a list that is only shown, and no turn or Stop waits long for one that hangs', async () => {
  const shown = await toolsOf({ preview: true });
  expect(shown.run).not.toHaveBeenCalled();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // This client never settles, so the 6000 ms of patience must run out. The fake timers have to be
  // in place first, or the wait would be real.
  const hanging = toolsOf({ client: () => new Promise(() => {}) });
  await vi.advanceTimersByTimeAsync(6000);
  expect((await hanging).names).toEqual([]);

  const { call } = await toolsOf();
  project.tool.mockReturnValueOnce(new Promise(() => {}));
  const stop = new AbortController();
  const stopped = expect(call('tessik_edit', {}, stop.signal)).rejects.toThrow("doesn't answer");
  // A whole minute passes without an error, since the 2000 ms count from the stop and not from the
  // start of the call.
  await vi.advanceTimersByTimeAsync(60_000);
  stop.abort();
  await vi.advanceTimersByTimeAsync(2000);
  await stopped;
});

it('asks nobody about references elsewhere, unless the user has chosen them or their folder', async () => {
  const { call, approve } = await toolsOf();
  const refer = (path: string) =>
    call('tessik_edit', { commands: [{ cmd: 'setMetadata', references: [{ id: 'r', path }] }] });
  await expect(refer('/etc/passwd')).rejects.toThrow('/etc/passwd');
  expect(approve).not.toHaveBeenCalled();
  await refer('/music/mine.wav');
  await refer('/sounds of mine/loop.wav');
  expect(approve).toHaveBeenCalledTimes(2);
});

it('names the sound that a track would play', async () => {
  // Both have program 33, so the number alone would find the drums first. A sound without a bank
  // counts as bank 0, which is what the card asks for here.
  const assets = [
    { name: 'Drums', type: 'synth', program: 33, bank: 128 },
    { name: 'Fingered Bass', program: 33 },
  ];
  const { call, approve } = await toolsOf();
  Object.assign(project, { supports: () => true, listAssets: async () => ({ assets }) });
  await call('tessik_edit', {
    commands: [{ cmd: 'updateTrack', trackId: 'b', instrument: { engine: 'synth', program: 33 } }],
  });
  expect(approve).toHaveBeenCalledWith(
    expect.anything(),
    expect.objectContaining({ detail: expect.stringContaining('instrument: Fingered Bass') }),
    undefined,
  );
});

it('tells the model what it needs of a reply or a refusal, and joins a turn’s calls by their actor', async () => {
  const { call, client } = await toolsOf();
  project.tool.mockResolvedValueOnce({ ok: true, issueSummary: { omitted: 1, omittedIssues: ['long'] } });
  expect(await call('tessik_edit')).toBe('{"ok":true,"issueSummary":{"omitted":1}}');
  expect(project.tool.mock.lastCall?.[2]).toMatchObject({ actor: 'agent:turn1' });
  const issues = [{ code: 'x', severity: 'error' as const, message: 'y' }];
  project.tool.mockRejectedValueOnce(new TessikError('cmd.too_short', 'Too short', issues));
  await expect(call('tessik_get_ir_view')).rejects.toThrow(/^cmd.too_short: Too short\n\{"issues":\[\{"code":"x"/);
  // As JSON this has 70,002 characters with its quotes. It is cut at 60,000, and the note about
  // the cut must fit into the rest.
  project.tool.mockResolvedValueOnce('x'.repeat(70_000));
  expect((await call('tessik_edit')).length).toBeLessThan(60_100);
  // Building the list and the three calls share one handle, because the song stays ready.
  expect(client.openProject).toHaveBeenCalledOnce();
});

it('does nothing that was denied, and lets subagents only read', async () => {
  const denied = await toolsOf({ approve: () => Promise.reject(new Error('No!')) });
  // Building the list has already entered the client, so the denied call is measured against this
  // count.
  const entered = vi.mocked(denied.run).mock.calls.length;
  await expect(denied.call('tessik_edit')).rejects.toThrow('No!');
  expect(denied.run).toHaveBeenCalledTimes(entered);

  const sub = await toolsOf({ sub: true });
  expect(sub.names).toEqual(['tessik_get_ir_view', 'tessik_stage']);
  await sub.call('tessik_stage', { action: 'status' });
  await expect(sub.call('tessik_stage', { action: 'advance' })).rejects.toThrow();
  expect(sub.approve).toHaveBeenCalledOnce();
  // The status query alone got here: advancing is refused before approval, and the denied edit
  // stopped at it.
  expect(project.tool).toHaveBeenCalledOnce();
});
