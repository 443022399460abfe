/*
 * Plays one application process over a world that outlives it, so that a death can be tried before
 * a chosen write or act. Disk operations, model answers and sends pass one gate, which stops
 * answering once the process is dead; what has reached the disk and the world by then is what the
 * next process finds. The run logic gets its tools, its gateway and its event log from here, and
 * the tools note their acts and faults in the shared world. On a disk that an earlier life has
 * used, a caller mounts first, and it kills one life before it makes the next.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { BotCard, BotChatCard, BotConfig, BotEvent, NewBotLine } from '@lumivane/core/bots';
import { createQueue } from '@lumivane/core/queue';
import type { PermAction } from '../../guard/index.ts';
import { createMemoryClock, createMemoryPorts, createMemoryVault } from '../in-memory/index.ts';
import type { BotPorts, Gateway, VaultStore } from '../ports/index.ts';
import { type BotRuns, createBotRuns } from '../runs/index.ts';
import { simulatedModel, type World } from './world.ts';

export const BOT = 'b_one';
const ROOT = 'library';

const bot: BotCard = {
  id: BOT,
  name: 'One',
  avatar: { shape: 'circle', color: 'blue' },
  instructions: '',
  computer: { kind: 'local' },
  created: '',
  updated: '',
  rev: 1,
  host: { id: 'host-1', name: 'This computer', epoch: 1 },
};
const config: BotConfig = {
  botId: BOT,
  model: { provider: 'p', model: 'm' },
  permissions: 'auto',
  tools: {},
  notify: 'all',
  workspace: '/w',
  extraRead: [],
};

/**
 * A dead process neither succeeds nor fails. A promise that stays pending keeps the code after the
 * await from running, catch and finally blocks included, which a thrown error would not do.
 */
const never = () => new Promise<never>(() => {});
const said = (text: string) => ({ content: [{ type: 'text' as const, text }], details: {} });

export interface LifeOptions {
  /** Before which write or act the process dies, counted from 1. */
  diesAt?: number;
  /** Whether the disk takes nothing just now. */
  isFull?(): boolean;
  /** Holds an act back, as a slow server does. */
  delay?(step: number): Promise<void>;
  log?(...parts: unknown[]): void;
}

/** Reads the disk from outside, whatever has become of the processes. */
export function inspect(world: World): VaultStore {
  world.disk.guard(async () => {});
  return createMemoryVault(world.disk.open(), ROOT);
}

/** One process, with the runs of one library and the least of a host around them. */
export function createLife(world: World, { diesAt = Number.POSITIVE_INFINITY, isFull, delay, log }: LifeOptions = {}) {
  let points = 0;
  let isDead = false;
  const death = Promise.withResolvers<void>();

  // With diesAt 3, the first two writes or acts pass and the third never happens. Reads and model
  // answers are not counted, but they hang too once the process is dead.
  async function point(isWrite: boolean): Promise<void> {
    if (isDead || (isWrite && ++points >= diesAt)) {
      isDead = true;
      death.resolve();
      await never();
    }
  }
  world.disk.guard(async (operation) => {
    await point(operation === 'write');
    // This check comes after the count, so a write that a full disk refuses still takes up a
    // number.
    if (operation === 'write' && isFull?.()) throw new Error('ENOSPC');
  });
  const store = createMemoryVault(world.disk.open(), ROOT);
  const clock = createMemoryClock(world.time);
  const model = { id: 'm', provider: 'p', api: 'faux', maxTokens: 1000, contextWindow: 1e6 };
  const models = {
    pick: () => null,
    resolve: async () => model,
    effort: () => 'off',
    streamFn: simulatedModel(world, () => point(false)),
    complete: () => async () => ({ text: '', stopReason: 'error' }),
    isSubscription: () => false,
  } as unknown as BotPorts['models'];
  // The counter lives in the world and not in the process, so a later life does not give out an id
  // that an earlier one has already put on the disk.
  const ports = createMemoryPorts({ models, clock, newId: () => `n${++world.ids}`, ...(log && { log }) });

  // The simulated model numbers its calls anew in each reply, so c0 alone would stand for many
  // calls, while c0 with step 7 tells them apart. judgeActs joins call and step in the same form.
  const permitKey = (callId: string, step: unknown) => `${callId} ${step}`;
  const parameters = { type: 'object', properties: { step: { type: 'number' } } };
  const tools = [
    {
      name: 'look',
      execute: async (_id: string, { step }: { step: number }) =>
        said(world.acts.some((act) => act.step === step) ? 'there' : 'not to be found'),
    },
    {
      name: 'send',
      async execute(callId: string, { step }: { step: number }) {
        if (!world.permits.has(permitKey(callId, step))) world.faults.push(`step ${step} had no permit for ${callId}`);
        await delay?.(step);
        // The gate stands directly before the act, which counts as one point like a write. A death
        // here leaves a call that was begun and permitted, but never done.
        await point(true);
        world.acts.push({ step, callId });
        return said('sent');
      },
    },
    {
      name: 'ask_owner',
      execute: async () => ({ ...said('asked'), details: { pause: { kind: 'question', steps: [] } } }),
    },
  ].map((tool) => ({ ...tool, label: tool.name, description: tool.name, parameters })) as unknown as AgentTool[];

  const recordOf = (tool: string, args: Record<string, unknown>): PermAction => ({
    tool,
    effect: tool === 'send' ? 'outbound_message' : 'internal',
    risk: tool === 'send' ? 'high' : 'low',
    reversible: tool !== 'send',
    leavesComputer: tool === 'send',
    taintSensitive: false,
    family: tool,
    key: JSON.stringify([tool, args]),
  });

  // The remainder of the step by 5 chooses the path of a send: step 13 becomes a draft, step 11
  // waits for an approval card, and step 10 is allowed at once and gets its permit here. For a
  // card the permit comes later, from answer(), which reads the step back from the card's title.
  const decide: Gateway = async ({ callId, tool, args }, { run }) => {
    const step = Number(args.step);
    if (tool === 'send' && step % 5 === 3) {
      const draft = { botId: BOT, chatId: run.chatId, runId: run.id, callId, channel: '', server: '', tool, args };
      return { verdict: 'draft', why: 'default', draft: { ...draft, fields: {}, to: [], body: '' } };
    }
    if (tool === 'send' && step % 5 > 0) {
      const card = {
        kind: 'approval',
        id: `c${ports.newId()}`,
        title: `${step}`,
        detail: '',
        status: 'pending',
      } as const;
      return { verdict: 'ask', why: 'risk', card: { ...card, choices: ['once', 'chat', 'deny'] } };
    }
    world.permits.add(permitKey(callId, step));
    return { verdict: 'allow', why: 'default' };
  };

  const inOrder = createQueue();
  // Reading the last seq and appending the next must be one turn in the queue, or two lines could
  // both read 4 and both be written as 5. An empty chat starts at 1. A strict caller gets the
  // error of a failed write, any other gets false.
  function emit(_bot: string, chatId: string, line: NewBotLine, strict = false): Promise<boolean> {
    const written = inOrder(async () => {
      const [last] = await store.chats.events(BOT, chatId, { limit: 1 });
      const event = { ...line, seq: (last?.seq ?? 0) + 1, at: clock.now(), chatId } as BotEvent;
      await store.chats.append(BOT, chatId, [event]);
      return true;
    });
    return strict ? written : written.catch(() => false);
  }

  // A function, because remount needs a second set of runs over the same ports and store.
  const createRuns = (): BotRuns =>
    createBotRuns({
      ports,
      store,
      limits: () => ({ approvalExpiryMin: 30, routine: { maxRunsPerHour: 12, failStreakPause: 3, minEveryMin: 15 } }),
      botOf: () => ({ bot, config }),
      guard: 'off',
      toolset: async () => ({ systemPrompt: 'p', tools, recordOf }),
      decide,
      rules: async () => ({ book: { v: 1, ask: [], allow: [], updated: 0 } }),
      emit,
      delta() {},
      draft: async () => 'd',
      // Both texts match DONE in world.ts, so a model that is told either of them takes the step
      // as done and does not ask again.
      propose: async (_card, { choice }) => ({ text: choice === 'answer' ? '主人回答了' : '主人没有回答' }),
    });
  let runs = createRuns();
  /** Goes on with what was stopped from outside; what the owner did not begin is not left lying about. */
  async function pickUp(): Promise<void> {
    // A remount may replace the runs during the awaits below, so one pass keeps to the set it
    // began with.
    const mounted = runs;
    const picked = await mounted.resumable();
    for (const { id } of picked) await mounted.resume(id);
    for (const { run } of await store.runs.list({ status: ['interrupted'] }))
      if (run.origin !== 'owner' && !run.pause && !picked.some(({ id }) => id === run.id)) await mounted.cancel(run.id);
  }

  return {
    clock,
    died: death.promise,
    kill(): void {
      // Unlike a death at a point, this leaves the died promise pending. Work under way halts at
      // its next disk operation, model answer or act.
      isDead = true;
    },
    points: () => points,
    runs: () => runs,
    async mount(): Promise<void> {
      await runs.recover();
      await pickUp();
    },
    /** As the host does when another library is opened and this one again. */
    async remount(): Promise<void> {
      // The old runs are closed before the new ones recover, or two sets would work on the same
      // store at once.
      await runs.close();
      runs = createRuns();
      await runs.recover();
      await pickUp();
    },
    async message(chatId: string, text: string, trigger = 'owner'): Promise<void> {
      for (const { run } of await store.runs.list({ status: ['interrupted'] }))
        if (run.chatId === chatId) await runs.cancel(run.id);
      await runs.start({ bot, config, chatId, trigger, text, ownerSaid: [text] });
    },
    async answer({ id: cardId, runId = '', callId = '', ...card }: BotChatCard, choice: string): Promise<boolean> {
      const step = card.kind === 'approval' ? card.title : '';
      // The permit must be there before the runs hear of the answer, since the send may follow at
      // once and would be noted as a fault without it.
      if (choice === 'once' || choice === 'chat') world.permits.add(permitKey(callId, step));
      const result = await runs.answer({ runId, cardId, choice, by: 'local' });
      return result.ok;
    },
    /** Lets minutes pass, and runs go on whose owner has not come in that time. */
    async wait(minutes: number): Promise<void> {
      clock.advance(minutes * 60_000);
      for (const { run } of await store.runs.list({ status: ['paused'] })) await runs.expire(run.id);
    },
    async go(): Promise<void> {
      runs.go();
      await pickUp();
    },
    resume: (id: string) => runs.resume(id),
  };
}

export type Life = ReturnType<typeof createLife>;
