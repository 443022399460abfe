// For tests: a main process of which nothing is real but the library, and pages that each have their own modules.

import { type ChatEvent, type ChatMessage, createAnswers, failure, mendChat, type QueueItem } from '@lumivane/ai/chat';
import { type Message, userMessage, withQuestion } from '@lumivane/ai/messages';
import type { Approval, CatchUp, Decision, PendingApproval, PromptOptions } from '@lumivane/core/channels';
import {
  createTalks,
  createWaitingLists,
  type Fields,
  type Placed,
  type QueueChange,
  reportItem,
  type SaidChange,
  type TalkPorts,
  THIS_COMPUTER,
  type Waiting,
} from '@lumivane/core/conversations';
import { codedError, hasCode } from '@lumivane/core/failures';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { MemoryFS } from '@lumivane/core/library';
import { onTestFinished, vi } from 'vitest';

export const KEY = '.vibe::chat1';
export const PATH = '.vibe/.ai/chats/chat1.json';

type Handlers = Record<string, ((...args: unknown[]) => void) | undefined>;

/**
 * The JSON round trip keeps the two sides from sharing objects, as messages between processes
 * would. It drops undefined fields, and a bare undefined comes back as null.
 */
const copyOf = <T>(value: T): T => JSON.parse(JSON.stringify(value) ?? 'null');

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
  /**
   * Only a falsy result passes through undecoded, so an empty file reads as an empty text and
   * stays distinct from a missing one, which `read` and `write` expect as null.
   */
  override async readText(path: string) {
    const bytes = await this.readBinary(path);
    return bytes && new TextDecoder().decode(bytes);
  }
}

/**
 * `talks` comes as a function because it is created after the queues and replaced by `restart`; a
 * direct value would tie the queues to the old one.
 */
function fakeQueues(
  pages: ReadonlySet<Handlers>,
  talks: () => ReturnType<typeof createTalks<Placed & object, Handlers>>,
  isRunning: () => boolean,
) {
  /** The phones among the pages; all others are windows of one computer. */
  const phones = new Map<Handlers, string>();
  const deviceOf = (page: Handlers) => phones.get(page) ?? THIS_COMPUTER;
  const heard = new Set<string>();
  const withdrawn = new Set<string>();
  const queues = createWaitingLists<Handlers>({
    deviceOf,
    boxes: new Map(),
    keepBoxes: async () => {},
    isPaired: () => true,
    isRunning,
    isHeard: (_, id) => heard.has(id),
    isWithdrawn: (_, id) => withdrawn.has(id),
    read: (page, key, use) => talks().read(page, key, use),
    save: (page, key) =>
      void talks()
        .saveQueue(page, key)
        .catch(() => {}),
    // Something taken is announced only to the pages of the device it came from. Any other change
    // sends each page the queue as its own device sees it, copied before the timer so that later
    // changes don't alter the message.
    tell(key, taken) {
      for (const page of pages) {
        const device = deviceOf(page);
        if (taken?.from === device) setTimeout(() => page.op?.(key, { type: 'taken' }));
        const queue = copyOf(queues.shownTo(device, key));
        if (!taken) setTimeout(() => page.queue?.(key, queue));
      }
    },
  });
  return { queues, phones, heard, withdrawn, deviceOf };
}

const fakeShells = () => ({
  catchUp: vi.fn(async () => ({ events: [] as object[], last: 0, reset: false })),
  takeOver: vi.fn(async () => ({ events: [] as object[], last: 0, reset: false })),
  rollback: vi.fn(async (_request: object) => ({ ok: true, session: 's2' })),
  asks: async () => [],
  privacyPending: async () => [],
});

const fakeHelpers = () => ({
  isOwnLevel: async () => true,
  chatEnd: async () => null,
  endedWork: vi.fn(async (_sid: string): Promise<string[]> => []),
  forgetEndedWork: vi.fn(async (_sid: string) => {}),
  delegated: vi.fn(async () => ({ subs: [] as string[], runs: [] as string[] })),
  stopSub: vi.fn(async () => true),
  workflowStatus: vi.fn(async (_run: string): Promise<object | null> => null),
});

/** Nothing that a page asks of it is ever answered. */
const GONE: unknown = new Proxy(() => {}, { get: () => GONE, apply: () => new Promise(() => {}) });

/**
 * `.vibe::chat1` becomes `.vibe/.ai/chats/chat1.json`, which is `PATH`.
 */
const pathOf = (key: string) => key.replace(/::(.*)/, '/.ai/chats/$1.json');

const reading = {
  read: (message: Placed & object) => message as ChatMessage,
  keep: (message: unknown) => copyOf(message) as Placed & object,
};

/** Puts what agents do into the conversation, and leaves to one page what only a page can do. */
function fakeAnswers(
  pages: ReadonlySet<Handlers>,
  talks: () => ReturnType<typeof createTalks<Placed & object, Handlers>>,
  queues: ReturnType<typeof fakeQueues>['queues'],
  note: (event: ChatEvent) => ChatEvent,
) {
  /** The page that has sent the message. */
  let asker: Handlers | undefined;
  let works = 0;
  const begin = () =>
    createAnswers<Placed & object>({
      ...reading,
      mentions: (message, word) => JSON.stringify(message).includes(word),
      queued: () => (queues.list(KEY) ?? []) as unknown as QueueItem[],
      leave(event) {
        // If the asking page is gone, the first page that remains gets the event; with no pages
        // left it goes nowhere. The growing number gives each event an id of its own.
        const page = asker && pages.has(asker) ? asker : [...pages][0];
        setTimeout(() => page?.event?.(KEY, copyOf(event), `${++works}`));
      },
    });
  let answers = begin();
  return {
    answers: () => answers,
    restart(): void {
      answers = begin();
    },

    /** The question of a page stands in the conversation from now on. */
    openAnswer(page: Handlers, question: Partial<ChatMessage>, key = KEY): Promise<boolean> {
      asker = page;
      // New answers are begun before the edit, since its callback and the later events must use
      // the same ones. Saving follows in the background, so the result tells only whether the
      // question got into the conversation.
      answers = begin();
      const asked: ChatMessage = { text: '', ...question, role: 'user', tools: [] };
      const isBegun = talks().edit(page, key, (talk) => answers.begin(talk, asked));
      isBegun.then(() => talks().saveHeard(page, key)).catch(() => {});
      return isBegun;
    },

    /** Resolves when the pages have what this makes of the conversation. */
    async hear(...events: ChatEvent[]): Promise<void> {
      // Waiting items are given up at the end of a turn only for engines other than `harness`.
      const giveUp = ({ fields }: { fields: Fields }) => fields.engine !== 'harness' && queues.giveUp({}, KEY);
      for (const event of events) {
        // The report of finished work is put into the queue before `answers.hear`, so that the
        // answers can already find it through `queued`.
        if (event.type === 'sub_done' || event.type === 'bg_done') await queues.add({}, KEY, reportItem(event));
        answers.hear(note(event));
        if (event.type === 'done')
          talks()
            .read({}, KEY, giveUp)
            .catch(() => {});
      }
      await talks()
        .edit({}, KEY, answers.take)
        .catch(() => {});
      // The pages are told through zero timers set during the edit, so a timer set now runs after
      // those.
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

/**
 * A string is written as it is, which lets a test start from a file that isn't valid JSON.
 */
export function fakeHost(file: object | string = SAVED) {
  const fs = new Disk();
  void fs.writeText(PATH, typeof file === 'string' ? file : JSON.stringify(file));
  const pages = new Set<Handlers>();
  const { queues, phones, heard, withdrawn, deviceOf } = fakeQueues(
    pages,
    () => talks,
    () => state.running,
  );
  /** What was put into the turn. */
  const steered = new Map<string, Waiting>();
  const { answers, openAnswer, hear, restart } = fakeAnswers(
    pages,
    () => talks,
    queues,
    (event) => {
      if (event.type === 'injected') heard.add(event.id);
      if (event.type === 'done') state.running = false;
      // From the first delta on, `write` no longer gets the question apart from the history, and
      // only `running` still makes a second prompt busy.
      if (event.type === 'done' || event.type === 'delta') state.asked = undefined;
      // The event carries the item that `steer` found in the queue, which may have left it since.
      return event.type === 'injected' ? { ...event, item: steered.get(event.id) } : event;
    },
  );
  const state = {
    history: null as unknown[] | null,
    running: false,
    /** The question of a turn that is being set up. */
    asked: undefined as object | undefined,
    pending: [] as PendingApproval[],
  };
  const ports: TalkPorts<Placed & object, Handlers> = {
    reading,
    limit: (change) => change,
    catchUp: async (_asker, _key, stored) => {
      // A turn counts as open by the `turnOpen` field or by an unfinished last message; an empty
      // conversation falls back to `{}`, which is not unfinished. Only an open turn of `harness`
      // asks for what was missed.
      const isOpen = stored.fields.turnOpen !== undefined || reading.read(stored.messages.at(-1) ?? {}).unfinished;
      if (stored.fields.engine !== 'harness' || !isOpen) return null;
      return answers().catchUp(stored, (await agent.corvash.catchUp()) as CatchUp);
    },
    async recall(_, key, isOther) {
      // A history in memory wins over the file unless `isOther` is set, for the saved transcript
      // may lag behind a running turn.
      if (key === KEY && (isOther || !state.history))
        state.history = (parseJson((await fs.readText(pathOf(key))) ?? '') as Partial<typeof SAVED>).transcript ?? null;
    },
    queue: queues.list,
    noteSaid: queues.noteSaid,
    fileOf: (_, key) => pathOf(key),
    versionOf: (file) => fs.readText(file),
    async read(file) {
      const version = await fs.readText(file);
      if (version === null) return null;
      const chat = parseJson(version);
      // A chat must carry the id that its file name has: `chat1.json` holding the id `copy` is
      // damaged. So is one whose messages are not a list of records.
      const isOwn = isRecord(chat) && pathOf(`.vibe::${chat.id}`).split('/').at(-1) === file.split('/').at(-1);
      if (!isOwn || !Array.isArray(chat.messages) || !chat.messages.every(isRecord)) return 'damaged';
      const { id: _, messages, transcript: _history, ...fields } = chat;
      mendChat(fields);
      return { version, fields, messages };
    },
    async write(_, key, compose, remembers) {
      const file = pathOf(key);
      const before = await fs.readText(file);
      const content = compose(before);
      if (!content) return null;
      const { transcript: stored } = parseJson(before ?? '{}') as Fields;
      const history = withQuestion(state.history as Message[] | null, state.asked as Message | undefined);
      // A save that `remembers` writes the agent's history, with the question of a turn still
      // being set up; any other keeps the transcript already in the file. A null history leaves
      // the field out, as JSON skips undefined.
      const transcript = remembers ? (history ?? undefined) : stored;
      const id = key.replace(/.*::/, '');
      const text = `${JSON.stringify({ id, ...content.fields, messages: content.messages, transcript })}\n`;
      await fs.writeText(file, text);
      // The text is returned because it also serves as the version: `versionOf` gives the same
      // string as long as the file is unchanged.
      return text;
    },
    async setAside(page, key) {
      const kept = `${pathOf(key)}.damaged-1`;
      await fs.rename(pathOf(key), kept);
      setTimeout(() => page.aside?.({ kept }));
    },
    async keepCopy(page, key) {
      const chat = parseJson((await fs.readText(pathOf(key)))!) as typeof SAVED;
      const copy = { ...chat, id: 'copy', title: `${chat.title}（另一台设备）` };
      await fs.writeText(pathOf('.vibe::copy'), JSON.stringify(copy));
      setTimeout(() => page.aside?.({ title: chat.title, key: '.vibe::copy' }));
    },
    tell(key, change, sayer) {
      for (const page of pages) if (page !== sayer) setTimeout(() => page.changed?.(key, copyOf(change)));
    },
  };
  let talks = createTalks(ports);
  // Saving runs 50 ms after a change, apart from the call that made it, so a failure can reach the
  // page only as an `unsaved` notice.
  const saveSoon = (page: Handlers, key: string) =>
    setTimeout(() => {
      talks.saveHeard(page, key).catch(() => page.aside?.({ unsaved: key }));
    }, 50);
  const agent = {
    configure: vi.fn(async (_key: string, _config: object) => {}),
    prompt: vi.fn(async (_key: string, text: string, _images: unknown, { turn }: PromptOptions) => {
      state.running = true;
      state.history = [...(state.history ?? []), said(text, turn)];
    }),
    load: vi.fn(async (_key: string, json: Uint8Array, replace?: boolean) => {
      // Replacing is refused while a turn runs, as it would lose what the turn has added. Without
      // `replace`, a history that is already there stays.
      if (replace && state.running) throw codedError('busy', 'Busy');
      if (replace || !state.history) state.history = JSON.parse(new TextDecoder().decode(json));
    }),
    transcript: vi.fn(async (key: string) => (key === KEY ? state.history : null)),
    // Only the first path is looked at. A missing file is parsed as `null` and so comes back as
    // `damaged`.
    chatHeads: async ([path]: string[]) => [parseJson((await fs.readText(path!)) ?? 'null') ?? 'damaged'],
    running: async () => state.running,
    steer: vi.fn(async (key: string, id: string, text: string, ..._more: unknown[]) => {
      // An item that isn't in the queue is noted by its id and text alone. The result tells
      // whether there is a turn to put it into.
      steered.set(id, queues.list(key)?.find((item) => item.id === id) ?? { id, text });
      return state.running;
    }),
    unqueue: vi.fn(async (_key: string, _id: string) => true),
    abort: vi.fn(async () => {}),
    reset: vi.fn(async () => {}),
    approve: vi.fn(async (_id: number, decision: Decision) => decision),
    toolResult: vi.fn(async () => {}),
    toolsReady: async () => {},
    copyTurnFiles: async () => {},
    rewindFiles: vi.fn(async () => [{ path: '/project/a.txt', existed: true }]),
    undoRewind: vi.fn(async () => [{ path: '/project/a.txt', existed: true }]),
    takeWork: vi.fn(async (_id: string) => true),
    reportSaved: vi.fn(async (_id: string) => {}),
    pendingApprovals: async () => state.pending,
    ...fakeHelpers(),
    corvash: fakeShells(),
  };
  const complete = vi.fn(async () => '');

  /** Of a phone, or a window of the computer. A cold one has not shown anything yet. */
  async function openPage(phone?: string, isCold = false) {
    // Each page needs its own module instances, so the registry is emptied before the dynamic
    // imports below; a static import would give all pages one store.
    vi.resetModules();
    const handlers: Handlers = {};
    if (phone) phones.set(handlers, phone);
    let isOver = false;
    /** Messages of the main process reach a page in their order, its answers among them. */
    const inTurn = <T>(value: T) => new Promise<T>((resolve) => setTimeout(() => !isOver && resolve(value)));
    const on = (added: Handlers) => void Object.assign(handlers, added);
    const toOthers =
      (name: string) =>
      async (...args: unknown[]) => {
        for (const page of pages) if (page !== handlers) setTimeout(() => page[name]?.(...copyOf(args)));
      };
    const sync = {
      on,
      change: vi.fn(async (key: string, said: SaidChange) => {
        const taken = await talks.change(handlers, key, copyOf(said));
        saveSoon(handlers, key);
        return inTurn(taken);
      }),
      async look(key: string, known?: number) {
        const now = await talks.look(handlers, key, known);
        if (!now || now === 'gone') return inTurn(now);
        const { number, shown, fields, messages } = copyOf(now);
        // The messages travel as JSON without the outer brackets: `[1,2]` would become `1,2`, and
        // an empty list gives no bytes. The fields go separately, with an empty list in place of
        // the messages.
        const json = new TextEncoder().encode(JSON.stringify(messages).slice(1, -1));
        const id = key.replace(/.*::/, '');
        const content = { fields: JSON.stringify({ id, ...fields, messages: [] }), messages: [json] };
        return inTurn({ number, shown, content });
      },
      save: vi.fn(async (key: string, known: number) => inTurn(await talks.save(handlers, key, known))),
      async op(key: string, action: { type: string }) {
        if (action.type === 'deleted') talks.forget(handlers, key, true);
        await toOthers('op')(key, action);
      },
      async queue(key: string, isInFile?: boolean) {
        await queues.look(handlers, key, isInFile);
        return inTurn(copyOf(queues.shownTo(deviceOf(handlers), key)));
      },
      changeQueue: async (key: string, change: QueueChange) =>
        inTurn(await queues.change(handlers, key, copyOf(change), handlers)),
      takeBack: async (key: string, ids: string[]) => inTurn(await queues.takeBack(handlers, key, ids)),
      whereIs: async (key: string, ids: string[]) => inTurn(await queues.whereIs(handlers, key, ids)),
      windowCount: async () => pages.size,
    };
    const ofPage = {
      async prompt(...args: Parameters<typeof agent.prompt>) {
        const [key, text, , { turn = '', question }] = args;
        // The check for `known` comes first, so a turn that is sent again after it got through is
        // told apart from a busy conversation. No await stands between the checks and the two
        // marks, so two calls can't both pass.
        if (heard.has(turn)) throw codedError('known', 'Busy');
        if (state.running || state.asked) throw codedError('busy', 'Busy');
        heard.add(turn);
        state.asked = userMessage(text, [], { turn });
        const begun = openAnswer(handlers, { text, ...question, cp: turn }, key);
        // Only a false from the edit counts as deleted; an edit that fails is treated as if the
        // conversation were there.
        const refuseDeleted = () =>
          begun.catch(() => true).then((isThere) => isThere || Promise.reject(codedError('deleted', 'Gone')));
        await talks.recall(handlers, key);
        await Promise.all([agent.prompt(...args), refuseDeleted()]).catch(async (error) => {
          // The turn is freed so that it can be sent once more. The question must be in the
          // conversation before it can be refused there, hence the wait for `begun`.
          heard.delete(turn);
          state.asked = undefined;
          await begun;
          // With `unseen` only the sign of a running turn is cleared; any other failure goes to
          // `refuse` with its message.
          const isAskedAgain = hasCode(error, 'unseen');
          await talks.edit(handlers, KEY, (talk) =>
            isAskedAgain ? { shown: { running: null } } : answers().refuse(talk, failure(error.message)),
          );
          await inTurn(null);
          throw error;
        });
      },
      async transcript(key: string) {
        await talks.recall(handlers, key);
        return agent.transcript(key);
      },
      async abort(...args: Parameters<typeof agent.abort>) {
        answers().stop();
        await talks.recall(handlers, KEY);
        await agent.abort(...args);
      },
      async unqueue(...args: Parameters<typeof agent.unqueue>) {
        const isFree = await agent.unqueue(...args);
        if (isFree) withdrawn.add(args[1]);
        return isFree;
      },
    };
    // `ofPage` is spread after `agent`, so the page's `prompt`, `transcript`, `abort` and
    // `unqueue` stand in front of the bare mocks and call them in turn.
    const platform = {
      fs,
      ai: { complete, status: async () => ({ effective: {} }) },
      agent: { ...agent, ...ofPage, on, onFiles: (files: never) => on({ files }), sync },
    };
    const { useAppStore } = await import('../../frame/app/index.ts');
    useAppStore.setState({ platform, vault: { subscribe: () => () => {} } } as never);
    const chat = await import('./index.ts');

    /** It reaches nobody any more, not even the application, and the other pages hear that it is gone. */
    function end() {
      isOver = true;
      pages.delete(handlers);
      useAppStore.setState({ platform: GONE } as never);
      for (const page of pages) page.windows?.(pages.size);
    }

    // Else its timers go on, and the next test finds what it has kept.
    onTestFinished(() => {
      end();
      localStorage.clear();
    });
    pages.add(handlers);
    chat.wireAgentBridge(platform as never);
    // A warm page starts a chat and waits until its `changed` handler is there, so that it misses
    // no later change. A cold one returns without waiting for it.
    if (!isCold) chat.newChat('warm-up');
    await vi.waitUntil(() => isCold || handlers.changed, { timeout: 20_000 });
    for (const page of pages) page.windows?.(pages.size);
    return {
      ...chat,
      useAppStore,
      sync,
      handlers,
      /** Other pages hear nothing of it any more. */
      close: () => pages.delete(handlers),
      end,
      session: (key = KEY) => chat.sessionOf(key),
      texts: (key = KEY) => chat.sessionOf(key).messages.map(({ text }) => text),
      toast: () => useAppStore.getState().toast?.text,
      /** Resolves when the pages follow. */
      emit: hear,
      showCard: (id: number, card: Partial<Approval> = {}) =>
        handlers.approve?.(KEY, id, { tool: 'bash', title: 'Run', detail: 'ls', ...card }),
    };
  }

  return {
    fs,
    state,
    agent,
    heard,
    withdrawn,
    giveUp: () => queues.giveUp([...pages][0]!, KEY),
    complete,
    openPage,
    ...{ hear, openAnswer },
    /** The model says this, whoever hears it. */
    reply(text: string): Promise<void> {
      // The history gets the reply before the pages hear of it, so a save that follows includes
      // it. There must be a history already, from a prompt, a load or the file.
      state.history!.push(replied(text));
      return hear({ type: 'delta', text });
    },
    async endTurn(): Promise<void> {
      await hear({ type: 'done' });
      // Saved at once rather than on a timer, so a test can read the file as soon as this
      // resolves.
      await talks.saveHeard({}, KEY);
    },
    /** The main process is killed, and begins anew. */
    restart() {
      // The disk, the pages, the queues and the `heard` and `withdrawn` ids survive; the talks,
      // the answers and the agent's state do not. With `history` null, the next `recall` reads the
      // transcript from the file.
      talks = createTalks(ports);
      restart();
      Object.assign(state, { history: null, running: false, asked: undefined });
    },
    file: async () => JSON.parse((await fs.readText(PATH)) ?? 'null'),
    /** A page that shows the saved conversation. */
    async openChat() {
      const page = await openPage();
      await page.openChat('.vibe', 'chat1');
      return page;
    },
    /** Sends a message, and waits until the turn runs and its question is saved. */
    async begin(page: Awaited<ReturnType<typeof openPage>>, text = 'two') {
      // `sendTurn` isn't awaited, and its promise is wrapped in an object: an async function that
      // returned it bare would wait until it settles.
      const ended = page.sendTurn(KEY, text);
      await vi.waitUntil(async () => state.running && (await fs.readText(PATH))?.includes('"unfinished"'));
      return { ended };
    },
  };
}
