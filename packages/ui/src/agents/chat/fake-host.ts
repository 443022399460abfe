// For tests: a main process of which nothing is real but the library, and pages that each have their own modules.
import { type Message, withQuestion } from '@lumivane/ai/messages';
import type {
  Approval,
  ChatToSave,
  Decision,
  JoinedChat,
  PendingApproval,
  PromptOptions,
} from '@lumivane/core/channels';
import { createWaitingLists, joinTalks, type QueueChange } from '@lumivane/core/conversations';
import { parseJson } from '@lumivane/core/formats';
import { MemoryFS } from '@lumivane/core/library';
import { vi } from 'vitest';
import type { ChatEvent } from './events/index.ts';

export const KEY = '.vibe::chat1';
export const PATH = '.vibe/.ai/chats/chat1.json';

type Handlers = Record<string, ((...args: unknown[]) => void) | undefined>;

export const said = (text: string, turn?: string) => ({
  role: 'user',
  content: text,
  lumivane: { turn },
  timestamp: 1,
});
export const replied = (text: string) => ({
  role: 'assistant',
  content: [{ type: 'text', text }],
  stopReason: 'stop',
  timestamp: 2,
});

export const SAVED = {
  id: 'chat1',
  title: 'Old',
  created: '2026-01-01T00:00:00.000Z',
  project: '/project',
  perm: 'manual',
  messages: [
    { role: 'user', text: 'one', tools: [], cp: 't1' },
    { role: 'assistant', text: 'first', tools: [] },
  ],
  transcript: [said('one', 't1'), replied('first')],
};

/** Like a real one, it knows only bytes. */
class Disk extends MemoryFS {
  override writeText = (path: string, text: string) => this.writeBinary(path, new TextEncoder().encode(text));
  override async readText(path: string) {
    const bytes = await this.readBinary(path);
    return bytes && new TextDecoder().decode(bytes);
  }
}

export function fakeHost(file: object | string = SAVED) {
  const fs = new Disk();
  void fs.writeText(PATH, typeof file === 'string' ? file : JSON.stringify(file));
  const pages = new Set<Handlers>();
  const queues = createWaitingLists((key, queue) => {
    const copy = JSON.parse(JSON.stringify(queue));
    for (const page of pages) setTimeout(() => page.queue?.(key, copy));
  });
  /** The page that runs the turn. */
  let runner: Handlers | undefined;
  /** What a page has saved last. */
  let written: string | undefined;
  const state = { history: null as unknown[] | null, running: false, pending: [] as PendingApproval[] };
  const agent = {
    configure: vi.fn(async (_key: string, _config: object) => {}),
    prompt: vi.fn(async (_key: string, text: string, _images: unknown, { turn }: PromptOptions) => {
      state.running = true;
      state.history = [...(state.history ?? []), said(text, turn)];
    }),
    load: vi.fn(async (_key: string, json: Uint8Array, replace?: boolean) => {
      if (replace || !state.history) state.history = JSON.parse(new TextDecoder().decode(json));
    }),
    transcript: vi.fn(async (key: string) => (key === KEY ? state.history : null)),
    saveChat: vi.fn(async (_key: string, path: string, chat: ChatToSave): Promise<string | JoinedChat | null> => {
      const { fields, kept, messages, question, keepHistory, base } = chat;
      const former = (await fs.readText(path)) ?? '{}';
      if (kept && kept.version !== former) return null;
      const file = parseJson(former) as typeof SAVED & { updated?: string };
      const isKnown = file?.updated === base?.updated && (!base?.version || base.version === former);
      const isOthers = base && former !== '{}' && !isKnown;
      if (isOthers ? former !== written : !file) return null;
      const history = keepHistory
        ? file.transcript
        : withQuestion(state.history as Message[] | null, question as Message);
      const own = [
        ...(kept ? file.messages.slice(0, kept.count) : []),
        ...JSON.parse(new TextDecoder().decode(messages)),
      ];
      const list = isOthers ? joinTalks(file.messages, { messages: own, ...base }) : own;
      if (!list) return null;
      const text = `${JSON.stringify({ ...JSON.parse(fields), messages: list, transcript: history ?? undefined })}\n`;
      await fs.writeText(path, text);
      written = text;
      return list === own ? text : { version: text, messages: JSON.parse(JSON.stringify(list)) };
    }),
    chatFront: async () => null,
    chatEnd: async () => null,
    async chatHeads([path]: string[]) {
      try {
        return [JSON.parse((await fs.readText(path!)) ?? 'null')];
      } catch {
        return ['damaged'];
      }
    },
    running: async () => state.running,
    steer: vi.fn(async (..._args: unknown[]) => state.running),
    unqueue: vi.fn(async () => true),
    abort: vi.fn(async () => {}),
    reset: vi.fn(async () => {}),
    approve: vi.fn(async (_id: number, decision: Decision) => decision),
    toolResult: vi.fn(async () => {}),
    toolsReady: async () => {},
    copyTurnFiles: async () => {},
    endedWork: vi.fn(async (_sid: string): Promise<string[]> => []),
    forgetEndedWork: vi.fn(async (_sid: string) => {}),
    rewindFiles: vi.fn(async () => [{ path: '/project/a.txt', existed: true }]),
    undoRewind: vi.fn(async () => [{ path: '/project/a.txt', existed: true }]),
    delegated: vi.fn(async () => ({ subs: [] as string[], runs: [] as string[] })),
    reportSaved: vi.fn(async (_id: string) => {}),
    stopSub: vi.fn(async () => true),
    workflowStatus: vi.fn(async (_run: string): Promise<object | null> => null),
    pendingApprovals: async () => state.pending,
    isOwnLevel: async () => true,
    corvash: {
      catchUp: vi.fn(async () => ({ events: [] as object[], last: 0, reset: false })),
      takeOver: vi.fn(async () => ({ events: [] as object[], last: 0, reset: false })),
      rollback: vi.fn(async (_request: object) => ({ ok: true, session: 's2' })),
      asks: async () => [],
      privacyPending: async () => [],
    },
  };
  const complete = vi.fn(async () => '');

  async function openPage() {
    vi.resetModules();
    const handlers: Handlers = {};
    const on = (added: Handlers) => void Object.assign(handlers, added);
    const toOthers =
      (name: string) =>
      async (...args: unknown[]) => {
        const copy = JSON.parse(JSON.stringify(args));
        for (const page of pages) if (page !== handlers) setTimeout(() => page[name]?.(...copy));
      };
    const sync = {
      on,
      publish: vi.fn(toOthers('state')),
      request: vi.fn(toOthers('request')),
      op: toOthers('op'),
      async queue(key: string, atRest?: boolean) {
        if (atRest && (await fs.readText(PATH)) !== written) queues.clear(key);
        return queues.list(key);
      },
      async changeQueue(key: string, change: QueueChange) {
        const taken = queues.change(key, JSON.parse(JSON.stringify(change)), handlers);
        // Answers come in their order among the events.
        await new Promise((resolve) => setTimeout(resolve));
        return taken;
      },
      windowCount: async () => pages.size,
      claimUnsent: async (ids: string[]) => ids,
    };
    const ofPage = {
      prompt(...args: Parameters<typeof agent.prompt>) {
        runner = handlers;
        return agent.prompt(...args);
      },
      async takeOver() {
        if (!runner || !pages.has(runner)) runner = handlers;
        return runner === handlers;
      },
    };
    const platform = {
      fs,
      ai: { complete, status: async () => ({ effective: {} }) },
      agent: { ...agent, ...ofPage, on, onFiles: (files: never) => on({ files }), sync },
    };
    const { useAppStore } = await import('../../frame/app/index.ts');
    useAppStore.setState({ platform, vault: { subscribe: () => () => {} } } as never);
    const chat = await import('./index.ts');

    pages.add(handlers);
    chat.wireAgentBridge(platform as never);
    chat.newChat('warm-up');
    await vi.waitUntil(() => handlers.state, { timeout: 20_000 });
    for (const page of pages) page.windows?.(pages.size);
    return {
      ...chat,
      useAppStore,
      sync,
      handlers,
      /** Other pages hear nothing of it any more. */
      close: () => pages.delete(handlers),
      /** It reaches nobody any more, not even the application, and the other pages hear that it is gone. */
      end() {
        pages.delete(handlers);
        const gone: unknown = new Proxy(() => {}, { get: () => gone, apply: () => new Promise(() => {}) });
        useAppStore.setState({ platform: gone } as never);
        for (const page of pages) page.windows?.(pages.size);
      },
      session: (key = KEY) => chat.sessionOf(key),
      texts: (key = KEY) => chat.sessionOf(key).messages.map(({ text }) => text),
      toast: () => useAppStore.getState().toast?.text,
      emit(...events: ChatEvent[]) {
        for (const event of events) {
          if (event.type === 'done') state.running = false;
          handlers.event?.(KEY, event);
        }
      },
      showCard: (id: number, card: Partial<Approval> = {}) =>
        handlers.approve?.(KEY, id, { tool: 'bash', title: 'Run', detail: 'ls', ...card }),
    };
  }

  return {
    fs,
    state,
    agent,
    complete,
    openPage,
    file: async () => JSON.parse((await fs.readText(PATH)) ?? 'null'),
    /** A page that shows the saved conversation. */
    async openChat() {
      const page = await openPage();
      await page.openChat('.vibe', 'chat1');
      return page;
    },
    /** Sends a message, and waits until the turn runs and its question is saved. */
    async begin(page: Awaited<ReturnType<typeof openPage>>, text = 'two') {
      const ended = page.sendTurn(KEY, text);
      await vi.waitUntil(async () => state.running && (await fs.readText(PATH))?.includes('"unfinished"'));
      return { ended };
    },
  };
}
