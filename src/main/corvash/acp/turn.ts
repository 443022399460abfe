// One turn. It ends exactly once: with its last prompt's answer, a failed setup, a stop, or the agent's exit.
import { setTimeout as sleep } from 'node:timers/promises';
import type { KvErrorInfo, KvEvent } from '@lumivane/core/channels';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Img, KvDeps, Send, TurnCtl, TurnRequest, TurnResult } from '../adapter/index.ts';
import { classifyAcpStart } from '../errors/index.ts';
import { watchGarbage } from '../resident/index.ts';
import { isRpcTimeout, type Notification, recordOf, textOf } from '../streams/index.ts';
import { permReq } from './approvals.ts';
import { type AcpBlock, acpCaps, isAuthErr, redactedMessage } from './client.ts';
import { type AcpAgent, type Conn, takeConn } from './connection.ts';
import { armIdle, hasBackground } from './follow-on.ts';
import { openSession } from './session.ts';
import { hearUpdate, sync } from './settings.ts';

/** For the agent to answer a cancel. */
const STOP_GRACE_MS = 1500;
/** For the prompt that an interjection is to follow. */
const STEER_WAIT_MS = 5000;

interface Prompt {
  text: string;
  /** Of an interjection, until the agent has read it. */
  unread?: { onInjected?(): void; onLost?(): void };
}

const withTail = (text: string, conn: Conn) => `${text}\n${conn.stderrTail()}`.trim();

function exitError(conn: Conn): KvErrorInfo {
  const { name, exitedText } = conn.agent.spec.dialect;
  const detail = conn.exit?.spawnError;
  if (conn.init) return { kind: 'crash', message: withTail(exitedText(), conn) };
  return classifyAcpStart({ name, stage: detail ? 'spawn' : 'exit', detail, stderr: conn.stderrTail() });
}

/** It also ends a process that is of no further use. */
function setupError(conn: Conn, error: unknown): KvErrorInfo {
  const { name, authText, cachedAuthMethod } = conn.agent.spec.dialect;
  const detail = redactedMessage(error);
  const isSignedOut = isAuthErr(error);
  // Other errors leave the process running; a sign-out or a timeout goes on to stop it.
  if (!isSignedOut && !isRpcTimeout(error)) return { message: cachedAuthMethod ? detail : withTail(detail, conn) };
  void conn.stop();
  if (isSignedOut) return { message: authText() };
  const { initMs, sessMs } = conn.client.timeouts;
  const secs = Math.round((detail.startsWith('initialize') ? initMs : sessMs) / 1000);
  return classifyAcpStart({ name, stage: 'timeout', detail, secs, stderr: conn.stderrTail() });
}

const blocksOf = (text: string, images: Img[]): AcpBlock[] => [
  { type: 'text', text },
  ...images.map(({ data, mimeType }) => ({ type: 'image' as const, data, mimeType })),
];

function markRead(prompt: Prompt | undefined): void {
  if (!prompt?.unread) return;
  // `unread` is cleared before the callback, so a later echo or answer is ignored and `onLost` can
  // no longer follow.
  const { onInjected } = prompt.unread;
  prompt.unread = undefined;
  onInjected?.();
}

/**
 * The controls on `ctl` are in place when this returns, while `start` still runs, so each must
 * cope with a missing session or prompt. `finish` alone resolves the promise.
 */
export function runAcpTurn(
  agent: AcpAgent,
  deps: KvDeps,
  request: TurnRequest,
  ctl: TurnCtl,
  send: Send,
): Promise<TurnResult> {
  const level = deps.getPerm(request.sid);
  const conn = takeConn(agent, deps, request, send);
  const { client, mapper } = conn;
  const result: TurnResult = { aborted: false, failed: false };
  const ended = Promise.withResolvers<TurnResult>();
  // Settled when the first prompt is out or the turn has ended, so that a waiting `steer` gets on
  // in either case.
  const prompting = Promise.withResolvers<void>();
  const approvals = new AbortController();
  /** Sent and not yet answered, oldest first. */
  const outstanding = new Set<Prompt>();
  /** In the order in which their prompts were sent, which need not be that of their arrival. */
  const answers: (JsonRecord | undefined)[] = [];
  let isClosed = false;
  /** The session is open, and in the right mode. */
  let isReady = false;
  let endCommands: (() => void) | undefined;
  let unwatch: (() => void) | undefined;
  let grace: NodeJS.Timeout | undefined;
  let openRequests = 0;

  function emit(event: KvEvent): void {
    if (isClosed) return;
    if (event.type === 'error') result.failed = true;
    // An agent need not ask before every command.
    if (event.type === 'tool_start' && event.name === 'bash') conn.watchCommands();
    send(event);
  }

  // Takes a function, so that a late caller does not touch the mapper. The closing events go out
  // before `isClosed` is set, since `emit` drops whatever comes after.
  function finish(closing: () => KvEvent[]): void {
    if (isClosed) return;
    closing().forEach(emit);
    isClosed = true;
    for (const { unread } of outstanding) unread?.onLost?.();
    outstanding.clear();
    approvals.abort();
    clearTimeout(grace);
    unwatch?.();
    conn.turn = undefined;
    // Keeps an earlier time if there is one, so background work that spans several turns is not
    // counted afresh from each.
    if (hasBackground(conn)) conn.bgSince ??= Date.now();
    armIdle(conn);
    prompting.resolve();
    ended.resolve(result);
  }

  function fail(error: KvErrorInfo): void {
    // Open work is given up if this connection is no longer the current one; otherwise sub-agents
    // may go on after the failed turn.
    const lost = () => (conn.isCurrent() ? [] : mapper.abandon(tx('已中止')));
    finish(() => [...lost(), { type: 'error', ...error }, { type: 'done' }]);
  }

  // Leaves `aborted` as it is: `ctl.abort` sets the flag itself, while `ctl.stopBg` ends the turn
  // with `aborted: false`.
  function stopNow(reason = tx('已中止')): void {
    void conn.stop();
    finish(() => [...mapper.abandon(reason), ...mapper.finish('cancelled')]);
  }

  function giveUp(): void {
    conn.log('acp-garbage');
    void conn.stop();
    const message = tx('{name} 发来的内容无法解析，这一轮已停下，可以再发一次试试', { name: agent.spec.dialect.name });
    if (result.aborted) stopNow();
    else fail({ message });
  }

  /** All or none, as the agent has declared. */
  function shownTo(images: Img[]): Img[] {
    if (images.length === 0 || acpCaps(conn.init).image) return images;
    conn.log('acp-images-unsupported');
    emit({ type: 'ext_notify', text: tx('{name} 看不了图片，只发了文字', { name: agent.spec.dialect.name }) });
    return [];
  }

  async function submit(sessionId: string, prompt: Prompt, images: Img[] = []): Promise<void> {
    // Reserves the slot at sending: the first prompt gets place 0, an interjection 1. If answer 1
    // arrives first, it is still the last in the list, and its stop reason ends the turn.
    const place = answers.push(undefined) - 1;
    outstanding.add(prompt);
    try {
      const answer = (await client.prompt(sessionId, blocksOf(prompt.text, shownTo(images)))) ?? {};
      if (isClosed) return;
      if (!isRecord(answer)) return giveUp();
      answers[place] = answer;
      markRead(prompt);
    } catch (error) {
      if (isClosed) return;
      if (prompt.unread) {
        conn.log('acp-steer-rejected', redactedMessage(error, 120));
        // A refused interjection does not fail the turn. It leaves `outstanding` below, so
        // `finish` cannot report it lost again.
        prompt.unread.onLost?.();
      } else if (!result.aborted)
        emit({ type: 'error', message: isAuthErr(error) ? agent.spec.dialect.authText() : redactedMessage(error) });
    }
    outstanding.delete(prompt);
    // An agent that does not echo reads an interjection when it has answered all prompts before it.
    const [next] = outstanding;
    if (next) return markRead(next);
    // Some agents cancel a prompt for the next one, which does not make the turn an aborted one.
    const { stopReason, usage } = answers.findLast(Boolean) ?? {};
    finish(() => mapper.finish(result.aborted ? 'cancelled' : stopReason, usage));
  }

  function onNote(note: Notification): void {
    const update = hearUpdate(conn, note);
    if (!update) return;
    if (update.sessionUpdate === 'user_message_chunk') {
      const echoed = textOf(recordOf(update.content).text).trim();
      // The oldest unread match is taken, so two interjections with the same text are marked in
      // the order of sending. The turn's first prompt has no `unread`, and its echo marks nothing.
      markRead([...outstanding].find(({ text, unread }) => unread && text.trim() === echoed));
    }
    mapper.feed(update).forEach(emit);
  }

  async function start(): Promise<void> {
    await conn.ready;
    await conn.vacated;
    const session = conn.session ?? (await openSession(conn, request, emit));
    // Begun before `sync` and awaited together with the checkpoint, so no prompt goes out until
    // both are done.
    const marking = conn.markTurn();
    await sync(conn, session, request, level);
    isReady = true;
    const [end] = await Promise.all([marking, request.checkpoint?.()]);
    // The turn may have ended during the waits above, and a prompt sent now would belong to no
    // turn.
    if (isClosed) return;
    endCommands = end;
    unwatch = watchGarbage(conn, {
      waitsForUser: () => openRequests > 0,
      runsTool: () => mapper.open() > 0,
      onLost: giveUp,
    });
    void submit(session.id, { text: request.text }, request.images);
    // `submit` enters the prompt in `outstanding` before its first await, so a `steer` released
    // here finds it.
    prompting.resolve();
  }

  mapper.begin();
  if (hasBackground(conn)) emit({ type: 'bg_tasks', tasks: mapper.pending() });
  else conn.bgSince = undefined;
  conn.turn = {
    onNote,
    onReq(method, params) {
      // A count and not a flag, as requests can overlap; the garbage watch uses it to know that
      // the agent is waiting for the user.
      openRequests++;
      return permReq(conn, method, params, approvals.signal).finally(() => openRequests--);
    },
    onExit: () => (result.aborted ? stopNow() : fail(exitError(conn))),
  };
  conn.offq.drain().forEach(onNote);

  ctl.abort = () => {
    if (isClosed || result.aborted) return;
    result.aborted = true;
    approvals.abort();
    conn.log('acp-abort', endCommands ? 'in-turn' : conn.init ? 'session-setup' : 'handshake');
    // Three cases: an unfinished setup has no prompt to cancel, so the process is stopped; a ready
    // session without a prompt just closes the turn; a sent prompt is cancelled, and its answer
    // ends the turn.
    if (!isReady || !conn.session) return stopNow();
    if (!endCommands) return finish(() => mapper.finish('cancelled'));
    endCommands();
    client.cancel(conn.session.id);
    // If the answer stays out for 1500 ms, the process is stopped. `finish` clears the timer when
    // it comes in time.
    grace = setTimeout(stopNow, STOP_GRACE_MS).unref();
  };

  ctl.stopBg = () => {
    if (isClosed || result.aborted || !hasBackground(conn)) return false;
    conn.log('acp-stop-bg', 'in-turn');
    stopNow(tx('已停止'));
    return true;
  };

  ctl.steer = async (text, images, onInjected, onLost) => {
    // Lets an early interjection wait for the first prompt, for 5 seconds at most. If nothing is
    // outstanding then, false tells the caller that the text was not sent.
    await Promise.race([prompting.promise, sleep(STEER_WAIT_MS, undefined, { ref: false })]);
    if (outstanding.size === 0 || result.aborted || !conn.session) return false;
    void submit(conn.session.id, { text, unread: { onInjected, onLost } }, images);
    return 'pending';
  };

  // Errors after the end are dropped, such as those of a setup whose process an abort has just
  // stopped.
  start().catch((error) => isClosed || fail(setupError(conn, error)));
  return ended.promise;
}
