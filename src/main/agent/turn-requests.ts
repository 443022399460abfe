import { randomUUID } from 'node:crypto';
import { type ChatMessage, failure, questionFrom } from '@lumivane/ai/chat';
import { ChatMap } from '@lumivane/core/chat-memory';
import { hasCode } from '@lumivane/core/failures';
import type { Sender } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { chatFileOf } from '../chat-list/index.ts';
import { corvashIfLoaded, corvashReset, loadCorvash } from '../corvash/index.ts';
import { clearLeaseStop, returnLease } from '../desktop/index.ts';
import { resolveInVault } from '../library/index.ts';
import {
  forgetChat,
  giveUpQueue,
  hasLeftQueue,
  provideAgents,
  recallHistory,
  stopAnswer,
  waitingIn,
} from '../open-chats/index.ts';
import { isRestricted } from '../remote/index.ts';
import { sendLeftReport } from './reports/index.ts';
import {
  beginTurn,
  busyError,
  forgetHeard,
  isHeard,
  isWithdrawn,
  noteHeard,
  noteWithdrawn,
  refuseKnown,
  refuseWhileBusy,
  turnOf,
} from './turns/index.ts';

let loading: Promise<typeof import('./conversations/index.ts')> | undefined;
/** One promise for all requests, so that they take effect in the order in which they came. */
const conversations = () => (loading ??= import('./conversations/index.ts'));

const settling = () => import('./settled-folder/index.ts');

async function withEngine(sid: string) {
  const loaded = await conversations();
  await loaded.loadEngineOf(sid);
  return loaded;
}

/** For what the model has to remember the conversation for. */
async function withHistory(sender: Sender, sid: string) {
  await recallHistory(sender, sid);
  return withEngine(sid);
}

function refusalOf(error: unknown): Partial<ChatMessage> {
  const told = failure(error instanceof Error ? error.message : String(error));
  return hasCode(error, 'no-model') ? { ...told, errInfo: { ...told.errInfo, action: { type: 'settings' } } } : told;
}

/** By conversation, its latest configuration. */
const configured = new ChatMap<Promise<void>>();

export function registerTurnRequests(): void {
  // The hub also runs what no prompt has started: a compaction, a goal, a shell that goes on by itself.
  const isRunning = (sid: string) => turnOf(sid) !== undefined || !!corvashIfLoaded()?.isRunning(sid);
  async function historyOf(sid: string) {
    const { transcriptJson } = await withEngine(sid);
    return () => transcriptJson(sid);
  }
  const missedIn = async (sid: string, since = Number.MAX_SAFE_INTEGER) =>
    (await loadCorvash()).kvrHub.catchUp(sid, since);
  const recall = async (file: string, sid: string, isOther: boolean) =>
    (await conversations()).loadFile(sid, file, isOther);
  provideAgents({ historyOf, recall, missedIn, isRunning, isHeard, isWithdrawn });
  handle('agent:prompt', async (sender, sid, text, images, options) => {
    const { window } = sender;
    if (!window) throw new Error('A turn needs a window');
    if (!options?.cid) refuseKnown(sid, options?.turn);
    const { typed = text, question, turn: cp = randomUUID() } = options ?? {};
    const shown = questionFrom({ text: typed, ...question, sent: undefined }, cp);
    if (text !== shown.text) shown.sent = text;
    // A command that comes again after a reconnect may find its own turn still running.
    const turn = options?.cid && turnOf(sid) ? undefined : beginTurn(sid, window, shown);
    const restricted = isRestricted(sender);
    if (turn) clearLeaseStop(sid);
    if (turn) noteHeard(sid, options?.turn);
    // The model's history has it only once all is set up, and what a phone may not say unseen never before that.
    if (turn && !restricted && options?.turn) turn.asked = { id: options.turn, text };
    let hasBegun = false;
    let why: Partial<ChatMessage> | undefined;
    try {
      // The page sends both at once.
      await configured.get(sid);
      const loaded = await withHistory(sender, sid);
      if (loaded.isResent(sid, options?.cid)) return;
      if (!turn) throw busyError();
      await turn.begin();
      await (await settling()).settleFolder(turn, text);
      await loaded.prompt(turn, { text, images: images ?? [], options: options ?? {} }, restricted);
      hasBegun = true;
      const done = turn.finish();
      if (!loaded.keepsQueue(sid)) giveUpQueue(sender, sid);
      await done;
      // After Stop it waits for what the user says next.
      if (!turn.signal.aborted) sendLeftReport(sid);
    } catch (error) {
      // The page answers that one by asking again.
      if (!hasCode(error, 'unseen')) why = refusalOf(error);
      throw error;
    } finally {
      if (turn && !hasBegun) forgetHeard(sid, options?.turn);
      await turn?.withdraw(why).catch(console.warn);
      if (turn) returnLease(sid);
    }
  });
  handle('agent:running', (_, sid) => isRunning(sid));
  handle('agent:abort', (_, sid) => {
    turnOf(sid)?.stop();
    stopAnswer(sid);
    returnLease(sid);
    corvashIfLoaded()?.corvashAbort(sid);
  });
  handle('agent:steer', async (sender, sid, id, text, images, mode, options) => {
    const restricted = isRestricted(sender);
    // Another page may have taken it back meanwhile.
    if (hasLeftQueue(sid, id)) noteWithdrawn(sid, id);
    refuseKnown(sid, id);
    turnOf(sid)?.expect(waitingIn(sid, id) ?? { id, text: options?.typed ?? text, auto: options?.auto });
    const interjection = { id, text, images: images ?? [], auto: options?.auto, typed: options?.typed };
    return (await withEngine(sid)).steer(
      sid,
      { ...interjection, mode: mode === 'followUp' ? mode : 'steer' },
      restricted,
    );
  });
  handle('agent:unqueue', async (_, sid, id) => {
    const { unqueue } = await withEngine(sid);
    if (isHeard(sid, id) || !unqueue(sid, id)) return false;
    noteWithdrawn(sid, id);
    return true;
  });
  handle('agent:isOwnLevel', async (_, sid, level) => (await import('../guard/index.ts')).isOwnLevel(sid, level));
  handle('agent:configure', ({ window }, sid, config) => {
    const isRunning = turnOf(sid) !== undefined;
    const done = conversations().then(async ({ configure, noteOpened }) => {
      configure(sid, isRunning ? await (await settling()).withSettledFolder(sid, config) : config);
      if (window && window.role !== 'phone') await noteOpened(sid).catch(console.warn);
    });
    configured.set(sid, done);
    return done;
  });
  handle('agent:switchEngine', async (sender, sid, engine) => {
    refuseWhileBusy(sid);
    await (await withHistory(sender, sid)).switchEngine(sid, engine);
  });
  handle('agent:load', async (sender, sid, messages, replace) => {
    const loaded = await conversations();
    if (isRestricted(sender)) await loaded.judgeHistory(sid, messages, resolveInVault(chatFileOf(sid), sender));
    // Of a window that sends and one that goes back, the one that came first has its way.
    if (replace) refuseWhileBusy(sid);
    loaded.load(sid, messages, replace);
  });
  handle('agent:transcript', async (sender, sid) => (await withHistory(sender, sid)).transcript(sid));
  handle('agent:context', async (sender, sid) => {
    if (!sender.window) throw new Error('A context needs a window');
    return (await withHistory(sender, sid)).context(sid, sender.window);
  });
  handle('agent:reset', async (sender, sid) => {
    forgetChat(sender, sid);
    // The turn ends here and now: what its agent still reports must not reach a turn that begins after this.
    turnOf(sid)?.stop();
    void turnOf(sid)?.withdraw();
    configured.delete(sid);
    forgetHeard(sid);
    await Promise.all([corvashReset(sid), conversations().then(({ reset }) => reset(sid))]);
  });
}
