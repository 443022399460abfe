/*
 * Plays seeded random runs of user actions and engine events against three windows that share one
 * fake host, one browser storage and one stubbed lock manager. `openWindows` builds the windows
 * and a small engine whose `turn` they all share, and `play` fires the events without waiting for
 * the sends, so that actions overlap. After the last event the engine works off what waits, the
 * windows save, and each is compared with the saved file. Each text that was sent must then be
 * accounted for, in the conversation, in a message box or among what was rewound.
 */
import { codedError } from '@lumivane/core/failures';
import { expect, it, vi } from 'vitest';
import { createChance } from '../../../../../../tests/harness/chance.ts';
import { fakeHost, KEY, replied, SAVED, said } from '../fake-host.ts';

/**
 * Each fault names its seed, so FROM=17 with SEEDS=1 plays seed 17 alone again.
 */
const SEEDS = Number(process.env.SEEDS ?? 40);
const FROM = Number(process.env.FROM ?? 1);
const STEPS = 60;

type Page = Awaited<ReturnType<ReturnType<typeof fakeHost>['openChat']>>;

/** By the locks of their pages, the windows that are open. */
const held = new Map<string, boolean>();
/**
 * The tail of the lock queue: the next request starts when this settles.
 */
let latest = Promise.resolve();
vi.stubGlobal('navigator', {
  ...navigator,
  locks: {
    // A closed window stays in the map as false and is filtered out here.
    query: async () => ({ held: [...held].flatMap(([name, isOpen]) => (isOpen ? { name } : [])) }),
    request(name: string, work: () => Promise<void>) {
      // A page's own lock is noted as held at once, and its work is not run.
      if (name.startsWith('kq:page:')) return void held.set(name, true);
      const done = latest.then(work);
      // A page that has ended holds it no longer.
      const over = () => new Promise<void>((resolve) => setTimeout(resolve, 5000));
      // The next request waits until this work settles, or for 5000 ms at most, so a killed window
      // cannot block the others. A failure is swallowed for the queue alone; the caller still gets
      // it through `done`.
      latest = latest.then(() => Promise.race([done.catch(() => {}), over()]));
      return done;
    },
  },
});

/** Time passes until it is done. */
async function lasting(work: Promise<unknown>): Promise<void> {
  let isOver = false;
  void work.finally(() => (isOver = true));
  while (!isOver) {
    await vi.advanceTimersByTimeAsync(20);
    // `setImmediate` is not among the faked timers, so real asynchronous work gets a turn between
    // two steps of fake time. Awaiting the work alone would hang wherever it waits for a faked
    // timer.
    await new Promise((resolve) => setImmediate(resolve));
  }
}

/** Three windows on an empty conversation, and an engine that runs one turn at a time for the window that began it. */
async function openWindows() {
  const host = fakeHost({ ...SAVED, messages: [], transcript: [] });
  // One list for all windows, since the windows of a device share their message boxes.
  const boxes: string[] = [];
  const heard: string[] = [];
  let turn: { next: { id: string; text: string }[] } | undefined;
  const pages: Page[] = [];
  const lockOf = new Map<Page, string>();

  /** Each at a time of its own, by which pages tell what is new. */
  function remember(message: object): void {
    const { history } = host.state;
    host.state.history = [...(history ?? []), { ...message, timestamp: history?.length ?? 0 }];
  }
  function hear(id: string, text: string): void {
    heard.push(id);
    host.heard.add(id);
    remember(said(text, id));
  }
  function end(): void {
    if (!turn) return;
    void host.hear({ type: 'done' });
    turn = undefined;
  }
  const engineFor = (page: Page) => ({
    async prompt(_key: string, text: string, _images: unknown, { turn: id = '' }: { turn?: string }) {
      if (turn) throw codedError('busy', 'Busy');
      turn = { next: [] };
      host.state.running = true;
      void host.openAnswer(page.handlers, { text, cp: id });
      hear(id, text);
      // This promise never settles; the end of a turn is told by the `done` event alone.
      await new Promise(() => {});
    },
    // Answers come in the order of the questions.
    async running() {
      // Ten microtasks pass before the state is read, so the answer reflects what changed
      // meanwhile.
      for (let tick = 0; tick < 10; tick++) await null;
      return host.state.running;
    },
    async steer(_key: string, id: string, text: string) {
      // A message offered twice under one id is queued once. Without a turn nothing is pushed, and
      // the result is false.
      if (turn?.next.every((item) => item.id !== id)) turn.next.push({ id, text });
      return turn !== undefined;
    },
    async unqueue(_key: string, id: string) {
      // What `goOn` has already shifted out is not found, which gives -1 and so false: it was
      // withdrawn too late.
      const at = turn?.next.findIndex((item) => item.id === id) ?? -1;
      if (at >= 0) turn!.next.splice(at, 1);
      if (at >= 0) host.withdrawn.add(id);
      return at >= 0;
    },
    abort: async () => end(),
  });

  async function open(): Promise<void> {
    const page = await host.openPage();
    const { platform } = page.useAppStore.getState();
    page.useAppStore.setState({
      platform: { ...platform, agent: { ...platform?.agent, ...engineFor(page) } } as never,
    });
    const takeBack = () => {
      const restored = page.takeRestored(KEY);
      // As in the composer, nothing comes into the box that stands there already.
      const isInBox = restored && ` ${boxes.join(' ')} `.includes(` ${restored.text.replaceAll('\n\n', ' ')} `);
      if (restored && !isInBox) boxes.push(...restored.text.split('\n\n'));
    };
    page.useChatStore.subscribe(() => {
      if (page.session().restore !== undefined) queueMicrotask(takeBack);
    });
    await page.openChat('.vibe', 'chat1');
    // Keeping a message and dropping it at once makes the page ask for its lock, whose name is
    // then the last in `held`. That is why the windows are opened one after another.
    page.keepUnsent(KEY, 'lock', 'x')();
    lockOf.set(page, [...held.keys()].at(-1)!);
    pages.push(page);
    await page.returnUnsent(KEY);
  }
  for (let count = 0; count < 3; count++) await open();
  return {
    host,
    boxes,
    heard,
    pages,
    /** A window is closed, which saves what it knows, or killed, and another one is opened. */
    async renew(page: Page, isKilled: boolean) {
      if (!isKilled) await lasting(page.saveChat(KEY));
      pages.splice(pages.indexOf(page), 1);
      // The lock goes before the new window opens, so that it counts the old one as closed and
      // looks after what that left.
      held.set(lockOf.get(page)!, false);
      page.end();
      await lasting(open());
    },
    isRunning: () => turn !== undefined,
    end,
    answer() {
      if (!turn) return;
      remember(replied('x'));
      void host.hear({ type: 'delta', text: 'x' });
    },
    /** Takes what waits for the turn, or ends it. */
    goOn() {
      const item = turn?.next.shift();
      if (!item) return end();
      hear(item.id, item.text);
      void host.hear({ type: 'injected', id: item.id });
    },
  };
}

async function play(seed: number): Promise<string[]> {
  localStorage.clear();
  sessionStorage.clear();
  held.clear();
  latest = Promise.resolve();
  const chance = createChance(seed);
  const { host, boxes, heard, pages, ...engine } = await openWindows();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  const any = () => pages[chance(pages.length)]!;
  const sent: string[] = [];
  const send = () => {
    // The texts m0, m1 and so on are unique, so occurrences can be counted at the end.
    sent.push(`m${sent.length}`);
    void any().sendTurn(KEY, sent.at(-1)!, { id: crypto.randomUUID() });
  };
  const withdraw = () => {
    const page = any();
    const [item] = page.session().queued;
    if (item) void page.withdrawQueued(KEY, item.id);
  };
  const rewound = new Set<string>();
  const rewind = () => {
    const page = any();
    const { messages } = page.session();
    const questions = messages.filter(({ role }) => role === 'user');
    const question = questions[chance(questions.length)];
    if (!question || page.session().running) return;
    // Questions after the chosen one may vanish: of m0, m1 and m2, going back to m1 excuses m2
    // alone.
    for (const { text } of questions.slice(questions.indexOf(question) + 1)) rewound.add(text);
    void page.rewindChat(KEY, messages.indexOf(question), { chat: true }).catch(() => {});
  };
  const events: (() => unknown)[] = [
    ...[send, send, send, engine.answer, engine.answer, engine.answer, engine.goOn, engine.end, withdraw],
    ...[() => engine.renew(any(), false), () => engine.renew(any(), true), rewind],
    ...[() => void any().stopTurn(KEY), () => pass(50), () => pass(3000)],
  ];
  for (let step = 0; step < STEPS; step++) {
    await events[chance(events.length)]!();
    // When `chance(3)` gives 0 no time passes, and the next event meets the last one still under
    // way.
    if (chance(3) > 0) await pass(chance(80));
  }

  // From here on all are left alone. What was sent last may begin a turn only now.
  for (await pass(1000); engine.isRunning(); await pass(1000)) engine.goOn();
  await pass(20_000);
  // Time has to pass beside the save, which may wait for a faked timer.
  for (const page of pages) await Promise.all([page.saveChat(KEY), pass(5000)]);
  vi.useRealTimers();

  const textsOf = (messages: readonly { text: string }[]) => messages.map(({ text }) => text);
  const texts = textsOf((await host.file()).messages);
  const faults: string[] = [];
  for (const page of pages) {
    const { messages, running } = page.session();
    if (running) faults.push('a window takes the turn for running');
    if (textsOf(messages).join() !== texts.join()) faults.push(`a window shows ${textsOf(messages)}, not ${texts}`);
  }
  for (const text of sent) {
    const said = texts.filter((each) => each === text).length;
    // Rather twice than not at all: who acts in the same moment as another may find words in the box as well.
    const given = boxes.filter((each) => each === text).length;
    if (given > 1 || (given > 0 && said > 0)) faults.push(`${text} stands ${said} times, and in ${given} boxes`);
    // A text may be missing from both places if a rewind removed it.
    if (said > 1 || (said === 0 && given === 0 && !rewound.has(text))) faults.push(`${text} stands ${said} times`);
  }
  if (new Set(heard).size < heard.length) faults.push('the model heard a message twice');
  if ((await host.fs.list('.vibe/.ai/chats')).length > 1) faults.push('there is a second chat');
  return faults.map((fault) => `seed ${seed}: ${fault}`);
}

it('loses and doubles no message while windows send, queue, withdraw, stop, rewind, open, close and are killed at the same moments', async () => {
  // Faults of all seeds are gathered before the check, so one run lists each seed that fails.
  const faults: string[] = [];
  for (let seed = FROM; seed < FROM + SEEDS; seed++) {
    faults.push(...(await play(seed)));
  }
  expect(faults).toEqual([]);
}, 3_000_000);
