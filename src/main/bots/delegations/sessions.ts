/*
 * Starts, steers, inspects and stops coding sessions that a page in an application window carries
 * out for bots. A start claims its project and hands the turn to a window; once the page names the
 * session, begin sets the limits, saves the record and answers the caller, while the work goes on.
 * The set of active tasks is the shared state on which claims, stopping and steering rest. The
 * store outlasts it, so a record that says working without a live task counts as interrupted.
 */
import { randomUUID } from 'node:crypto';
import type { CliTurnRequest, DelegatedAction, DelegatedTurn } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import type { TurnHooks } from '../../outside-agents/index.ts';
import { isInside } from '../../workspace/index.ts';
import { type Delegation, type DelegationOwner, type DelegationStore, receiptOf } from './store.ts';

/**
 * Holds for a task's prompt and for messages to a running session. The error text in
 * startBotZarize repeats the number, so the two change together.
 */
const MOST_TEXT = 8000;
const REPORTED = 1200;
const PROGRESS = 300;
/**
 * Counted from handing the turn to a window until the page names the session.
 */
const START_MS = 30_000;
const LOOK_MS = 30_000;
const RECEIPT_MS = 10_000;
const RETRY_MS = 30_000;
const LISTED = 30;
const TURNS = 10;
const TURN_TEXT = 500;

/** What a start passes on to the page. */
export type Operation = Omit<DelegatedTurn, 'owner'>;

/** True when the bot's chat took the report. */
export type Report = (session: string, text: string, finished: boolean, receipt?: string) => Promise<boolean>;

export interface Start {
  /** Its root, which must still be the open one. */
  library: string;
  owner: DelegationOwner;
  project: string;
  prompt: string;
  engine?: string;
  shell?: string;
  report: Report;
  signal?: AbortSignal;
  operation: Operation;
}

export interface Look {
  library: string;
  project: string;
  action: DelegatedAction;
  query?: string;
  session?: string;
  upTo?: number;
  signal?: AbortSignal;
}

/**
 * Stays in the active set until its result has been saved and reported, so a writer blocks its
 * project for that long, not just for the turn.
 */
interface Task {
  window?: AppWindow;
  /** The project, when it may be written. */
  writer?: string;
  library: string;
  owner: DelegationOwner;
  abort: AbortController;
  /**
   * Set by the onInput hook. Before that, messages to the session are refused.
   */
  send?(message: unknown): void;
  /**
   * Set by begin, so it also tells whether the session came about. Progress and results are
   * dropped without it.
   */
  session?: string;
  /**
   * Messages that the page has not confirmed yet, each with the function that ends its wait.
   */
  receipts: Map<string, (accepted: boolean) => void>;
}

export interface SessionPorts {
  store: DelegationStore;
  /**
   * Asked again after each longer wait, since the user may have opened another library.
   */
  library(): string;
  request(args: Record<string, unknown>): Promise<CliTurnRequest>;
  pickWindow(): Promise<AppWindow>;
  /**
   * Settles when the turn is over, with JSON that holds the session's id and its text.
   */
  turn(window: AppWindow, request: CliTurnRequest, signal: AbortSignal, hooks: TurnHooks): Promise<string>;
  /** Keeps a session within these limits until the function that it gives is called. */
  hold(session: string, operation: Operation): () => void;
  /** Ends a session's turn without its window, which may be gone. */
  endTurn(session: string): void;
  log(tag: string, ...values: unknown[]): void;
}

const WINDOW_GONE = 'Lumivane window disconnected';
const TAKEN_OVER = 'The user took over this session';
const isSameChat = (one: DelegationOwner, other: DelegationOwner) =>
  one.botId === other.botId && one.chatId === other.chatId;

/** Or else the bot would begin again. */
class StoppedByOwner extends Error {}
const stoppedByOwner = () =>
  new StoppedByOwner(
    mt(
      '主人停下了这件事。他没有叫你，就不要再开始。',
      'Your owner stopped this. Do not begin it again unless they ask.',
    ),
  );

const failureText = (error: unknown): string =>
  error instanceof Error ? `${error.name}: ${error.message}` : String(error);

/**
 * The abort's reason goes first, because the turn itself rejects with an error that says nothing
 * of who stopped it. Only a StoppedByOwner or an error marked as stopped gives its bare message;
 * others keep their name, as in "Error: CLI turn cancelled".
 */
const whyStopped = ({ reason }: AbortSignal, error: unknown): string =>
  [reason, error].find((one) => one instanceof StoppedByOwner || one?.stopped)?.message ?? failureText(error);

/** Hands coding work of the bots to Zarize sessions, which run in the user's windows and stay there. */
export function createDelegations({
  store,
  library: current,
  request,
  pickWindow,
  turn,
  hold,
  endTurn,
  log,
}: SessionPorts) {
  // An aborted task stays here until its turn has settled. liveTask passes over it, but
  // claimProject still counts it, since the page may be writing until then.
  const active = new Set<Task>();
  let isQuitting = false;

  const checkLibrary = (library: string) => {
    if (current() !== library) throw new Error('Library changed');
  };
  // Without an owner a task of any chat matches, so a caller that steers or stops one has to pass
  // it.
  const liveTask = (library: string, session: string, owner?: DelegationOwner) =>
    [...active].find(
      (task) =>
        task.library === library &&
        task.session === session &&
        !task.abort.signal.aborted &&
        (!owner || isSameChat(task.owner, owner)),
    );
  const isLive = (library: string, session: string): boolean => liveTask(library, session) !== undefined;

  // Overlap counts both ways: while /a is claimed, /a/sub and a folder that contains /a are
  // refused. No await may come between this and adding the task to the active set, or two starts
  // could both find the project free.
  function claimProject(task: Task, project: string): void {
    const overlaps = ({ writer }: Task) => writer && (isInside(writer, project) || isInside(project, writer));
    if ([...active].some(overlaps))
      throw new Error('Another delegated task can write this project. Wait for its result or use a separate worktree.');
    task.writer = project;
  }

  /** Whatever the user has decided about the session meanwhile stays. */
  function update(task: Task, session: string, change: Partial<Delegation>): void {
    const record = store.read(task.library, task.owner, session);
    store.save(task.library, task.owner, { ...record, ...change, updated: Date.now() });
  }

  async function finish(
    task: Task,
    session: string,
    receipt: string,
    report: Report,
    [state, head, text]: [Delegation['state'], string, string],
  ): Promise<void> {
    // The next start tells of it, since then it is known to have been interrupted.
    if (isQuitting) return;
    const whole = `${head}\n${text.slice(0, REPORTED)}`;
    // Left only by a save that worked or by quitting. Meanwhile the task stays active, so the
    // project remains claimed and the record is not taken for interrupted.
    for (let isKept = false; !isKept; ) {
      try {
        update(task, session, { state, report: whole });
        isKept = true;
      } catch (error) {
        // On a full disk the next start would take it for interrupted.
        log('zarize-result', session, String(error));
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
        if (isQuitting) return;
      }
    }
    // If the chat refuses the report or the call throws, the receipt stays open and the result is
    // offered again later.
    if (await report(session, whole, true, receipt)) store.acknowledge(task.library, task.owner, session, receipt);
  }

  /** Gives the session's id as soon as it exists. The turn then goes on by itself. */
  async function startBotZarize(start: Start): Promise<string> {
    const { library, owner, project, prompt, engine, shell, report, signal, operation } = start;
    if (prompt.length > MOST_TEXT) throw new Error('Task exceeds 8000 characters');
    const named = operation.session;
    // A named session is resumed as it is, so an engine or shell given along with it is not used.
    const args = named ? { resume: named } : { engine: engine || undefined, shell: shell || undefined };
    const checked = await request({ project, prompt, ...args, interactive: true });
    // The claim and the record use the path that request gives back, so it has to be the very one
    // that was asked for.
    if (checked.project !== project) throw new Error('The project folder has been replaced');
    checkLibrary(library);
    const task: Task = { library, owner, abort: new AbortController(), receipts: new Map() };
    const receipt = receiptOf(owner);
    // The same tool call made twice has the same receipt and gets the earlier session's id. This
    // has to come before the claim, or the repeat would be refused because of its own first start.
    const earlier = store.findReceipt(library, owner, receipt);
    if (earlier) return earlier.id;
    if (!operation.readOnly) claimProject(task, checked.project);

    active.add(task);
    // Passes the caller's reason on, since whyStopped looks there for the words meant for the bot.
    const stop = () => task.abort.abort(signal?.reason);
    signal?.addEventListener('abort', stop);
    const started = Promise.withResolvers<string>();
    let release: (() => void) | undefined;
    // Ends the waits of unconfirmed messages with false, so that their senders need not sit out
    // the ten seconds, and gives the project free.
    const leave = () => {
      for (const confirm of task.receipts.values()) confirm(false);
      active.delete(task);
      signal?.removeEventListener('abort', stop);
    };

    // Only a session that existed before can have been taken over, and adopt is let through
    // without a look at its record. Reading also throws for a session that this chat does not own.
    const checkLeader = () => {
      if (named && operation.action !== 'adopt' && store.read(library, owner, named).human) throw new Error(TAKEN_OVER);
    };

    function begin(session: string): void {
      clearTimeout(tooLate);
      // The user may have taken it over while the page was at it.
      checkLeader();
      // From here on the session outlives the run that asked for it. It can still be stopped
      // through controlBotZarize or stopBotZarize.
      signal?.removeEventListener('abort', stop);
      const { readOnly, noCommit } = operation;
      // Before the page's next request arrives, which begins the turn.
      release = hold(session, operation);
      task.session = session;
      // Replaces the whole record, which is why checkLeader has to come before it. If session s1
      // was named and the page answers with s2, s2 is recorded with s1 as its parent.
      store.save(library, owner, {
        id: session,
        project: checked.project,
        ...(readOnly && { readOnly }),
        ...(noCommit && { noCommit }),
        ...(owner.id && { runId: owner.id }),
        receipt,
        state: 'working',
        updated: Date.now(),
        ...(named && named !== session && { parent: named }),
      });
      // Sent after the limits and the record are in place. If either fails, the page is not told
      // to begin.
      task.send?.('begin');
      void report(session, mt('在 Zarize 中查看任务', 'View task in Zarize'), false).catch(() => {});
      started.resolve(session);
    }

    let tooLate: NodeJS.Timeout | undefined;
    const run = async () => {
      // The abort listener does not fire for a signal that was aborted before it was added, so
      // that case is caught here.
      signal?.throwIfAborted();
      const picked = await pickWindow();
      // Finding a window can take a while, so everything that may have changed meanwhile is
      // checked again.
      task.abort.signal.throwIfAborted();
      checkLibrary(library);
      checkLeader();
      // A session that is live in some window goes on there. The picked window serves when there
      // is none or it has been closed.
      const holder = named && liveTask(library, named, owner)?.window;
      task.window = holder && !holder.isDestroyed() ? holder : picked;
      // Started only now, so that the wait for a window does not use up the page's time.
      tooLate = setTimeout(() => task.abort.abort(), START_MS);
      return turn(task.window, checked, task.abort.signal, {
        onInput: (post) => (task.send = post),
        operation: { ...operation, owner: { botId: owner.botId, chatId: owner.chatId } },
        started(session) {
          // A second call for the same turn changes nothing, even if it names another session.
          if (task.session) return;
          try {
            begin(session);
          } catch (error) {
            // Without a session outcomeOf gives null, so nothing is saved or reported for work
            // that never began. The caller learns of it from the rejected promise.
            task.session = undefined;
            started.reject(error);
            task.abort.abort();
          }
        },
        // Text that comes before the session has begun is dropped. A failed save is only logged,
        // because losing a progress line must not end the work.
        progress(text) {
          const { session } = task;
          if (!session) return;
          const progress = text.slice(0, PROGRESS);
          try {
            update(task, session, { progress });
          } catch (error) {
            log('zarize-progress', session, String(error));
          }
          void report(session, progress, false).catch(() => {});
        },
        receipt: (id, accepted) => task.receipts.get(id)?.(accepted),
      });
    };

    // Turns each way a turn can end into a state, a heading and a text. Null means that no session
    // came about.
    async function outcomeOf(): Promise<[Delegation['state'], string, string] | null> {
      try {
        const { id, text } = JSON.parse(await run()) as { id: string; text: string };
        if (!task.session || id !== task.session) throw new Error('Unexpected Zarize session');
        return ['finished', mt('Zarize 本轮已结束', 'Zarize turn finished'), text];
      } catch (error) {
        // Has no effect once begin has resolved the promise, so a later failure reaches the chat
        // as a report instead.
        started.reject(error);
        if (!task.session) return null;
        // Otherwise the turn is over, and the next one may be the user's.
        if (task.abort.signal.aborted || (error as Error).message === WINDOW_GONE) endTurn(task.session);
        // An error marked as stopped counts as cancelled even if this task was not aborted.
        const isStopped = task.abort.signal.aborted || (error as { stopped?: boolean }).stopped;
        return isStopped
          ? ['cancelled', mt('Zarize 任务已取消', 'Zarize task cancelled'), whyStopped(task.abort.signal, error)]
          : ['failed', mt('Zarize 任务失败', 'Zarize task failed'), failureText(error)];
      } finally {
        clearTimeout(tooLate);
        // Lifted before the result is saved and reported, so the limits do not linger while a full
        // disk is retried.
        release?.();
      }
    }
    const end = async () => {
      try {
        const outcome = await outcomeOf();
        if (outcome && task.session) await finish(task, task.session, receipt, report, outcome);
      } finally {
        // Runs even if the report throws. Otherwise the project would stay claimed until the
        // application ends.
        leave();
      }
    };
    // An undelivered result stays in the store, and is offered again with the next start.
    end().catch((error) => log('zarize-report', task.session, String(error)));
    // Rejects if the session does not come about, for instance when the page has not named one
    // within 30 seconds and the turn is aborted.
    return started.promise;
  }

  // The wait ends with whichever comes first: the page's receipt, ten seconds, or the end of the
  // task. The last two give false, and a receipt that arrives later finds no entry and is ignored.
  async function post(task: Task, mode: string, text: string): Promise<boolean> {
    const receipt = randomUUID();
    const { promise, resolve } = Promise.withResolvers<boolean>();
    task.receipts.set(receipt, resolve);
    const timer = setTimeout(resolve, RECEIPT_MS, false);
    task.send?.({ receipt, mode, text });
    return promise.finally(() => {
      clearTimeout(timer);
      task.receipts.delete(receipt);
    });
  }

  // Changes only the copy that is given out. The stored record keeps saying working.
  const shown = (library: string, record: Delegation): Delegation =>
    record.state === 'working' && !isLive(library, record.id) ? { ...record, state: 'interrupted' } : record;

  /** A session's id alone gives no access: only the chat that owns it is served. */
  async function controlBotZarize(
    library: string,
    owner: DelegationOwner,
    session: string,
    action: string,
    message = '',
  ): Promise<string> {
    if (action === 'list') {
      const records = store.list(library, owner).slice(0, LISTED);
      return JSON.stringify(
        records.map((record) => ({ id: record.id, state: shown(library, record).state, parent: record.parent })),
      );
    }
    if (action === 'history') {
      const turns = store.history(library, owner, session).slice(0, TURNS);
      return JSON.stringify(
        turns.map(({ receipt, state, updated, report }) => ({
          ...{ receipt, state, updated },
          report: report?.slice(0, TURN_TEXT),
        })),
      );
    }
    const task = liveTask(library, session, owner);
    // Answered before the checks below, so the bot can still look at a session that has ended or
    // that the user has taken over.
    if (action === 'status') return JSON.stringify(shown(library, store.read(library, owner, session)));
    // Looks through the list instead of reading the record, so an id of another chat ends in the
    // general "No active" error. A takeover is reported first, even if the session is not live.
    const isOwned = store.list(library, owner).find(({ id }) => id === session);
    if (isOwned?.human) throw new Error(TAKEN_OVER);
    if (!task) throw new Error('No active delegated session with this ID in this chat');
    if (action === 'stop') {
      // Only asks for the end. The record turns to cancelled once the turn has settled, hence
      // "Requested" in the answer.
      task.abort.abort();
      return `Requested · ${action}`;
    }
    // The page knows queue as followUp. An empty message is refused for withdraw as well.
    const mode = { steer: 'steer', queue: 'followUp', withdraw: 'withdraw' }[action];
    if (!mode || !message.trim() || message.length > MOST_TEXT || !task.send)
      throw new Error('Invalid session control');
    if (await post(task, mode, message)) return `Accepted · ${action}`;
    // Silence for ten seconds does not prove that the message was lost, so the error speaks of
    // confirmation only.
    throw new Error('Session did not confirm delivery');
  }

  return {
    startBotZarize,
    controlBotZarize,
    isBotZarizeLive: isLive,

    /** Looks only, through a window's page. */
    async inspectBotZarize({ library, project, action, query, session, upTo, signal }: Look): Promise<string> {
      // The query travels as the prompt, and a blank one becomes *.
      const checked = await request({
        ...{ project, prompt: query?.trim() || '*', list: true, interactive: true },
        ...(session && { resume: session }),
      });
      signal?.throwIfAborted();
      // No owner is passed, so the window is found whichever chat leads the session.
      const holder = session ? liveTask(library, session)?.window : undefined;
      const window = holder && !holder.isDestroyed() ? holder : await pickWindow();
      signal?.throwIfAborted();
      checkLibrary(library);
      // Ends the look at 30 seconds or at the caller's signal, whichever comes first.
      const end = AbortSignal.any([AbortSignal.timeout(LOOK_MS), ...(signal ? [signal] : [])]);
      const reply = await turn(window, checked, end, {
        // The hooks are empty because a look makes no task: it claims no project, saves no record
        // and cannot be steered.
        onInput() {},
        progress() {},
        started() {},
        operation: { action, ...(session && { session }), ...(upTo !== undefined && { upTo }) },
      });
      return (JSON.parse(reply) as { text: string }).text;
    },

    /** Stops what fits all that is given. */
    stopBotZarize(library?: string, bot?: string, chat?: string, id?: string): void {
      // A part left out fits everything: a library and b_one stop that bot's tasks in all its
      // chats. A task whose page has not named a session yet is reached only if no id is given.
      const fits = (wanted: string | undefined, has: string | undefined) => wanted === undefined || wanted === has;
      for (const { library: root, owner, session, abort } of active)
        if (fits(library, root) && fits(bot, owner.botId) && fits(chat, owner.chatId) && fits(id, session))
          abort.abort(stoppedByOwner());
    },

    /** Ends all work, which the next start then reports as interrupted. */
    quit(): void {
      // Makes finish return without saving, so the records stay at working. Otherwise these aborts
      // would be stored as cancelled and the next start would have nothing interrupted to tell of.
      isQuitting = true;
      for (const { abort } of active) abort.abort();
    },
  };
}

export type Delegations = ReturnType<typeof createDelegations>;
