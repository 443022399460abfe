import type { AgentTool } from '@earendil-works/pi-agent-core';
import { createFauxCore, type FauxResponseStep, fauxAssistantMessage, fauxToolCall } from '@earendil-works/pi-ai';
import type {
  BotChatCard,
  BotListEntry,
  BotMethod,
  BotRequests,
  HostEvent,
  NewBotLine,
  RpcResponse,
} from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import { createMemoryClock, createMemoryDisk, createMemoryPorts } from '../in-memory/index.ts';
import type { BotNotice, BotPorts, Gateway, ScreenProvider, ToolsetPort } from '../ports/index.ts';
import { createBotHost, type HostOptions } from './index.ts';

const library = { key: 'library', root: '/library' };
const never = new Promise<never>(() => {});

const text = (words: string) => ({ content: [{ type: 'text' as const, text: words }], details: undefined });

/** A computer with one library. Its disk, its clock and the mails that bots have sent outlive every process. */
export function createWorld() {
  const disk = createMemoryDisk();
  const clock = createMemoryClock();
  const notices: BotNotice[] = [];
  const mails: string[] = [];
  const deleted: string[] = [];
  const logs: unknown[][] = [];
  /** The providers that were asked something beside a conversation. */
  const askedBeside: string[] = [];
  let isFull = false;
  let isAway = false;
  let fullPath = '';
  let unreadable = '';
  let writes = 0;
  let failing = 0;
  let deadly = { path: '', left: 0 };

  /** Starts the application on it. The model answers with `replies`, one after another. */
  async function start({
    replies = [],
    opinion = '<title>Tea</title>',
    provider = 'faux',
    ...more
  }: Partial<Omit<BotPorts, 'clock'> & HostOptions> & {
    replies?: FauxResponseStep[];
    /** What the small model says to everything. */
    opinion?: string;
    /** Of the model that the bots work with. */
    provider?: string;
    screens?: ScreenProvider;
  } = {}) {
    let dead = false;
    disk.guard(async (operation, path) => {
      if (operation === 'write' && !dead) {
        writes++;
        if (failing > 0 && --failing === 0) throw new Error('No space left on the disk');
        if (deadly.left > 0 && path.includes(deadly.path)) dead = --deadly.left === 0;
      }
      if (dead) await never;
      if (isAway && path.includes('/chats/')) throw new Error('The library folder can’t be found');
      if (unreadable && operation === 'read' && path.includes(unreadable)) throw new Error('Input/output error');
      if (isFull && operation === 'write' && path.includes(fullPath)) throw new Error('No space left on the disk');
    });
    const faux = createFauxCore({});
    faux.setResponses(replies);
    const whileAlive = (action: () => void) => () => void (dead || action());
    const ports = createMemoryPorts({
      disk,
      clock,
      models: {
        pick: (kind) => ({ provider: kind === 'agent' ? provider : 'faux', model: 'faux' }),
        async resolve(ref) {
          const model = faux.getModel();
          return model && { ...model, provider: ref.provider };
        },
        effort: () => 'off',
        streamFn: faux.streamSimple as BotPorts['models']['streamFn'],
        complete: (model) => async () => {
          askedBeside.push(model.provider);
          return { text: opinion, stopReason: 'stop' };
        },
        isSubscription: () => false,
      },
      notify: { show: (notice) => void (dead || notices.push(notice)) },
      log: (...parts) => void logs.push(parts),
      ...more,
    });
    const { after, every } = clock;
    ports.clock = {
      ...clock,
      after: (ms, action) => after(ms, whileAlive(action)),
      every: (ms, action) => every(ms, whileAlive(action)),
    };
    const host = createBotHost({
      ports,
      toolset: () => toolsetOf(async () => void (dead && (await never))),
      gateway: () => gateway,
      workspace: (name) => `/bots/${name}`,
      workspaceOk: () => true,
      extraReadOk: () => true,
      ...more,
    });
    await host.start();
    await host.mount(library);

    const events: HostEvent[] = [];
    host.attach({ id: 'wc:1', device: 'local', send: (event) => void events.push(event) });
    const answer = (method: string, params?: unknown): Promise<RpcResponse> => host.handle('wc:1', { method, params });
    async function ask<Method extends BotMethod>(method: Method, params?: Parameters<BotRequests[Method]>[0]) {
      const response = await answer(method, params);
      if (!response.ok) throw new Error(`${response.error.code}: ${response.error.message}`);
      return response.result as ReturnType<BotRequests[Method]>;
    }
    await answer('host.hello', { client: { name: 'test', kind: 'window', caps: ['cards-v2'] } });
    return {
      host,
      events,
      ask,
      answer,
      faux,
      /** The application is gone between two of its steps. */
      die() {
        dead = true;
      },
      isDead: () => dead,
    };
  }

  const question = { kind: 'question', steps: [{ text: 'When?', options: ['Now', 'Later'], own: true }] };
  const tools = {
    send_mail({ to }: { to: string }) {
      mails.push(to);
      return text(`Sent to ${to}`);
    },
    delete_card({ card }: { card: string }) {
      deleted.push(card);
      return text('Deleted');
    },
    ask_owner: () => ({ ...text(''), details: { pause: question } }),
  };
  const actions: Record<string, Pick<PermAction, 'effect' | 'risk' | 'target'>> = {
    send_mail: { effect: 'outbound_message', risk: 'low' },
    delete_card: { effect: 'delete', risk: 'high', target: { set: 'tea' } },
    ask_owner: { effect: 'internal', risk: 'low' },
  };
  /** A dead process acts no more. */
  const toolsetOf =
    (whileAlive: () => Promise<void>): ToolsetPort =>
    async () => ({
      systemPrompt: 'You are a bot.',
      tools: Object.entries(tools).map(([name, act]) => ({
        name,
        label: name,
        description: name,
        parameters: { type: 'object', properties: {} } as AgentTool['parameters'],
        async execute(_id: string, args: unknown) {
          await whileAlive();
          return act(args as never);
        },
      })),
      recordOf: (tool, args) => ({
        tool,
        ...actions[tool]!,
        reversible: false,
        leavesComputer: false,
        taintSensitive: false,
        family: tool,
        key: JSON.stringify([tool, args]),
      }),
    });

  const gateway: Gateway = async ({ tool, callId }, { run }) =>
    tool === 'send_mail'
      ? {
          verdict: 'ask',
          why: 'test',
          card: {
            kind: 'approval',
            id: `c${callId}`,
            runId: run.id,
            callId,
            status: 'pending',
            title: 'Send a mail?',
            detail: '',
            choices: ['once', 'deny'],
          },
        }
      : { verdict: 'allow', why: 'test' };

  return {
    disk,
    clock,
    notices,
    mails,
    deleted,
    logs,
    askedBeside,
    start,
    /** No room is left, or only none for paths that contain this. */
    fill: (full: boolean, path = '') => {
      isFull = full;
      fullPath = path;
    },
    /** The disk with the library, where the chats are, is away. */
    unplug: (away: boolean) => {
      isAway = away;
    },
    /** What lies at paths that contain this can't be read. */
    spoil: (path: string) => {
      unreadable = path;
    },
    /** The application dies as it is about to write a path that contains this, for the first time or a later one. */
    dieAt: (path: string, time = 1) => {
      deadly = { path, left: time };
    },
    /** This write from now on fails, and only it. */
    failAt: (write: number) => {
      failing = write;
    },
    /** How often something was written. */
    writes: () => writes,
  };
}

export type World = ReturnType<typeof createWorld>;
export type Process = Awaited<ReturnType<World['start']>>;

export const says = (words: string) => fauxAssistantMessage(words);
export const calls = (tool: string, args: Record<string, unknown> = {}) =>
  fauxAssistantMessage(fauxToolCall(tool, args as never), { stopReason: 'toolUse' });

/** Lets all that needs no time happen. */
export async function settle(): Promise<void> {
  for (let i = 0; i < 60; i++) await new Promise((resolve) => setImmediate(resolve));
}

/** Makes a bot and opens its chat. */
export async function newBot({ ask }: Process): Promise<{ botId: string; chatId: string }> {
  const { bot, config } = (await ask('bots.create', { name: 'Ada' })) as BotListEntry;
  const chatId = config?.primaryChat ?? '';
  await ask('host.subscribe', { chats: [chatId], deltas: true });
  return { botId: bot.id, chatId };
}

/** Tells of a routine's run that did not finish. */
export const isBroken = (card: BotChatCard): boolean => card.kind === 'routine' && card.status !== 'ok';

/** What a chat's lines say, in short. */
export async function linesOf({ ask }: Process, chatId: string): Promise<string[]> {
  const { events } = await ask('chats.tail', { chatId });
  return events.flatMap((line: NewBotLine) => {
    if (line.t === 'run') return line.status === 'queued' || line.status === 'running' ? [] : `run ${line.status}`;
    if (line.t === 'card') return isBroken(line.card) ? 'broken routine' : `card ${line.card.kind}`;
    if (line.t === 'error') return `error ${line.message}`;
    return 'text' in line ? `${line.t} ${line.text}` : [];
  });
}
