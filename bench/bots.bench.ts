/*
 * Measures the bot host with a real store on disk and a scripted model. First, 25 chats of 60
 * calls each are timed between the model's answer and its next request, and set against bare
 * flushed writes of similar content. Then the last run that was stored serves as the pattern for
 * 20 interrupted and 5000 ended runs. With these in the folder, mounting the library is timed
 * against simply reading and parsing the open runs. The first host must quit before the folder is
 * filled, and each later one before the plain reading.
 */
import { type FileHandle, mkdir, open, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { createFauxCore, type FauxResponseStep, fauxAssistantMessage, fauxToolCall } from '@earendil-works/pi-ai';
import { createBotHost } from '@lumivane/ai/bots/host';
import { createMemoryPorts } from '@lumivane/ai/bots/in-memory';
import type { BotPorts, RunFile, ToolsetPort } from '@lumivane/ai/bots/ports';
import type { BotChat, BotConfig, BotListEntry } from '@lumivane/core/bots';
import { createBotStore, createDefinitions, vaultRef } from '../src/main/bots/store/index.ts';
import { createSandbox } from '../tests/harness/index.ts';
import { byTurns, median, timed } from './measuring.ts';

const CALLS = 60;
const THINKING_MS = 5;
/** By turns with the bare writes, since the disk's speed drifts. In the first ones the code of a call isn't compiled yet. */
const CHATS = 25;
const ENDED_RUNS = 5000;
const OPEN_RUNS = 20;
const ROUNDS = 5;

const answer = { content: [{ type: 'text' as const, text: 'Done' }], details: undefined };

/** A bot with one tool, which does nothing but counts as an act on the world. */
const toolset: ToolsetPort = async () => ({
  systemPrompt: 'You are a bot.',
  tools: [
    {
      ...{ name: 'act', label: 'act', description: 'Acts' },
      parameters: { type: 'object', properties: {} } as AgentTool['parameters'],
      execute: async () => answer,
    },
  ],
  // The key is made from the arguments, so the calls of a chat have keys of their own, from
  // `{"n":0}` to `{"n":59}`.
  recordOf: (tool, args) => ({
    ...{ tool, effect: 'mcp_write', risk: 'low', family: 'act', key: JSON.stringify(args) },
    ...{ reversible: false, leavesComputer: true, taintSensitive: false },
  }),
});

/**
 * Starts a host over the given folders and times just the mounting of the library. The arrays
 * `asked` and `answered` go on filling while the host runs, so the caller can read them after each
 * chat.
 */
async function startHost(folder: string, library: string, replies: FauxResponseStep[] = []) {
  const faux = createFauxCore({});
  faux.setResponses(replies);
  /** When the model was asked, and when it had answered: what it computes itself belongs to no call. */
  const [asked, answered]: [number[], number[]] = [[], []];
  const streamFn: typeof faux.streamSimple = (...request) => {
    asked.push(performance.now());
    const reply = faux.streamSimple(...request);
    // Not awaited, so that the host gets the stream at once; the time is noted when the whole
    // answer is there.
    void reply.result().then(() => answered.push(performance.now()));
    return reply;
  };
  const memory = createMemoryPorts({
    models: {
      pick: () => ({ provider: 'faux', model: 'faux' }),
      resolve: async () => faux.getModel(),
      effort: () => 'off',
      streamFn: streamFn as BotPorts['models']['streamFn'],
      complete: () => async () => ({ text: '', stopReason: 'stop' }),
      isSubscription: () => false,
    },
  });
  // The ports stay in memory except for the store and the definitions, so the writes to the store
  // are real ones.
  const host = createBotHost({
    ports: { ...memory, store: createBotStore(folder), defs: ({ root }) => createDefinitions(root, () => {}) },
    toolset: () => toolset,
    // Allows each call at once, so no time goes into waiting for a decision.
    gateway: () => async () => ({ verdict: 'allow', why: 'bench' }),
    workspace: (name) => join(folder, 'work', name),
    workspaceOk: () => true,
    extraReadOk: () => true,
  });
  await host.start();
  const mounted = await timed(() => host.mount(vaultRef(library)));
  return { host, mounted, asked, answered };
}

/**
 * `write` hands the text to the system; `datasync` returns when the data has been passed on to the
 * disk.
 */
async function flushed(file: FileHandle, text: string): Promise<void> {
  await file.write(text);
  await file.datasync();
}

/**
 * What a call can't do without, in plain writes: what is new in the conversation, the intent and the line of the audit must
 * have reached the disk before it acts, and the outcome the system.
 */
async function bareWrites(folder: string, news: string, row: string): Promise<number> {
  const [run, ledger, audit] = await Promise.all(
    ['run', 'ledger', 'audit'].map((name) => open(join(folder, `${name}.jsonl`), 'a')),
  );
  const times: number[] = [];
  for (let call = 0; call < CALLS; call++) {
    // The same pause as the scripted model makes, so that the disk is as idle before these writes
    // as before a real call.
    await sleep(THINKING_MS);
    times.push(
      await timed(async () => {
        await flushed(run!, news);
        await flushed(ledger!, row);
        await flushed(audit!, row);
        // No flush here, so a call costs four writes but three flushes.
        await ledger!.write(row);
      }),
    );
  }
  await Promise.all([run, ledger, audit].map((file) => file!.close()));
  return median(times);
}

export default async function* bots() {
  const box = createSandbox();
  const data = box.path('bots');
  const library = box.path('own-library');
  await mkdir(library, { recursive: true });
  const folder = join(data, 'vaults', vaultRef(library).key);
  // A second view of the folder that the host works in. It reads the running run and later puts
  // the interrupted ones there.
  const { runs } = createBotStore(data).vault(vaultRef(library));

  let stored: RunFile;
  // No model answers before the last outcome has reached the disk.
  const acts = (n: number) => async () => {
    await sleep(THINKING_MS);
    return fauxAssistantMessage(fauxToolCall('act', { n }), { stopReason: 'toolUse' });
  };
  let done: PromiseWithResolvers<void>;
  // The last request of a chat. The run is still going, so its file can be found under `running`
  // with its checkpoint; the chats run one at a time, so the first entry is the right one. It is
  // kept before `done` lets the main loop go on.
  const ends: FauxResponseStep = async () => {
    stored = (await runs.list({ status: ['running'] }))[0]!;
    done.resolve();
    return fauxAssistantMessage('Done');
  };
  // One flat list for all chats, used up in order: 25 × 61 = 1525 replies. A request too many
  // would shift the replies of the chats after it.
  const replies = Array.from({ length: CHATS }, () => [...Array.from({ length: CALLS }, (_, n) => acts(n)), ends]);
  const { host, asked, answered } = await startHost(data, library, replies.flat());
  host.attach({ id: 'bench', device: 'local', send: () => {} });
  // Turns a refused request into an exception, so the benchmark stops instead of timing nothing.
  const ask = async (method: string, params: object) => {
    const response = await host.handle('bench', { method, params });
    if (!response.ok) throw new Error(response.error.message);
    return response.result;
  };
  await ask('host.hello', { client: { name: 'bench', kind: 'window', caps: [] } });
  const { config } = (await ask('bots.create', { name: 'Ada' })) as BotListEntry;
  const row = `${JSON.stringify({ k: 'intent', runId: 'r', callId: 'x'.repeat(40), key: 'x'.repeat(80), tool: 'act', at: 1 })}\n`;
  const calls: [number[], number[]] = [[], []];
  for (let chat = 0; chat < CHATS; chat++) {
    const first = asked.length;
    // Must be renewed before the message is sent, since `ends` resolves whichever promise is held
    // here.
    done = Promise.withResolvers();
    const { id } = (await ask('chats.create', { botId: config!.botId })) as BotChat;
    await ask('chat.send', { chatId: id, text: 'Go' });
    await done.promise;
    // Pairs each request with the answer before it. In the second chat `first` is 61, so its first
    // call took `asked[62] - answered[61]`. The 61 requests of a chat give 60 times.
    calls[0].push(median(asked.slice(first + 1).map((at, n) => at - answered[first + n]!)));
    const { run, checkpoint } = stored!;
    // The last two messages of the checkpoint stand for what one call adds to the conversation, so
    // the bare writes have a realistic size.
    calls[1].push(await bareWrites(data, `${JSON.stringify([run, checkpoint!.messages.slice(-2)])}\n`, row));
  }
  yield {
    name: 'a call that acts, against its three flushed writes',
    ...{ ...byTurns(...calls), unit: 'ms', aim: 1.5 },
  };
  const others: BotConfig[] = [];
  for (let n = 0; n < OPEN_RUNS; n++)
    others.push(((await ask('bots.create', { name: `Bot ${n}` })) as BotListEntry).config!);
  // From here on the files are written by hand, so no host may be at work in the folder.
  await host.quit();

  const { run, checkpoint } = stored!;
  // Makes the open runs heavy: 20 of them hold 2.4 million characters that have to be read and
  // parsed.
  const long = { role: 'user', content: 'x'.repeat(120_000), timestamp: 1 } as const;
  // Copies the stored run for another bot, with an id and a chat of its own, and puts the long
  // message in front.
  const openRun = ({ botId, primaryChat = '' }: BotConfig): RunFile => ({
    run: { ...run, id: `ro${botId}`, botId, chatId: primaryChat, status: 'interrupted' },
    checkpoint: { ...checkpoint!, messages: [long, ...checkpoint!.messages] },
  });
  for (const config of others) await runs.put(openRun(config));
  // Ended runs are written straight into their folder and without a checkpoint. The reading that
  // serves as baseline leaves them out, so time spent on them at the start shows as a higher
  // ratio.
  for (let n = 0; n < ENDED_RUNS; n++) {
    const ended = { run: { ...run, id: `re${n}`, status: 'done' } };
    await writeFile(join(folder, 'ended-runs', `re${n}.json`), JSON.stringify(ended));
  }
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    // A new host in each round has to take the runs from the disk again, not from an earlier
    // host's memory.
    const { host: next, mounted } = await startHost(data, library);
    times[0].push(mounted);
    await next.quit();
    // The least that a start must do for open runs: read the files in `runs` and parse them line
    // by line.
    const reading = async () => {
      for (const name of await readdir(join(folder, 'runs')))
        for (const line of (await readFile(join(folder, 'runs', name), 'utf8')).trim().split('\n')) JSON.parse(line);
    };
    times[1].push(await timed(reading));
  }
  yield {
    name: 'the start with 5,000 ended runs, against reading the open ones',
    ...{ ...byTurns(...times), unit: 'ms', aim: 1.5 },
  };
  await box.remove();
}
