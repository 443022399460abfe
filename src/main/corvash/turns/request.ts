// The road of a request, from its registration through all its turns to its one `done`.

import { errorText } from '@lumivane/ai/subagents';
import type { KvEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { withoutMentions } from '@lumivane/core/text';
import { realOf } from '../../workspace/index.ts';
import {
  capsOf,
  type FollowSpec,
  type KvDeps,
  type Send,
  type ShellAdapter,
  type TurnResult,
} from '../adapter/index.ts';
import { stateError } from '../errors/index.ts';
import { denyGuard, planGate } from '../guards/index.ts';
import { withInlineContext } from '../history/index.ts';
import { prepPrompt } from '../mentions/index.ts';
import { errName } from '../processes/index.ts';
import { runEnv, settingsFingerprint } from '../settings/index.ts';
import { createExit } from './exit.ts';
import { type Core, callHandle, isStopped, type Live, untilAbort } from './live.ts';
import type { PromptOpts } from './ports.ts';
import { acknowledge, askTrust, detect, isUsable, refusalOf, untrustedParts, unusableText } from './preparation.ts';
import { type Cur, type Run, revokeToken, runTurn } from './turn.ts';

export const busyError = (): Error => new Error(tx('上一条还在进行中'));
const restoringError = () => new Error(tx('正在还原文件，等它做完再发'));

/** For what must not keep a request from its end, or the other chats from theirs. */
export function shielded({ deps }: Core, sid: string, step: string, action: () => unknown): void {
  const report = (error: unknown) => deps.log(sid, `${step}-failed`, errName(error));
  try {
    const result = action();
    if (result instanceof Promise) result.catch(report);
  } catch (error) {
    report(error);
  }
}

/** Numbers each event as it is handed to the sink. */
export const numbered =
  (core: Core, sid: string, send: Send): Send =>
  (event) =>
    shielded(core, sid, 'send', () => send(core.chats.stamp(sid, event)));

export function abort(core: Core, sid: string): void {
  const live = core.chats.running.get(sid);
  if (!live) return;
  live.queue.length = 0;
  live.ac.abort();
  shielded(core, sid, 'revoke', () => revokeToken(live));
  shielded(core, sid, 'abort', () => callHandle(live.ctl, 'abort'));
}

/** For a chat that has not run in this process the event is dropped. */
export function lateEvent(core: Core, sid: string, event: KvEvent): void {
  const live = core.chats.running.get(sid);
  const last = core.chats.lastRuns.get(sid);
  if (live) live.exit.push(event);
  else if (last) numbered(core, sid, last.send)(event);
}

function follow(core: Core, sid: string, spec: FollowSpec): boolean {
  const { chats } = core;
  const last = chats.lastRuns.get(sid);
  if (!last || chats.isBusy(sid) || chats.awaited.has(sid) || chats.restores.has(sid)) return false;
  prompt(core, { ...last, sid, text: '', follow: spec }).catch(() => {});
  return chats.running.has(sid);
}

function register(core: Core, asked: PromptOpts): Live {
  const { chats } = core;
  const { sid, send, compact } = asked;
  const root = realOf(asked.root);
  if (chats.isBusy(sid)) throw busyError();
  if (!compact && chats.isRestoring(root)) throw restoringError();

  // The copy follows the shell's session: for this request's later turns, and for the continuations after it.
  const opts = { ...asked, harness: { ...asked.harness } };
  const ac = new AbortController();
  const exit = createExit(opts, numbered(core, sid, send), ac.signal);
  const live: Live = { opts, root, exit, ac, queue: [], ctl: {} };
  if (opts.follow) live.follow = { ended: Promise.withResolvers(), ran: false, yielded: false };
  chats.running.set(sid, live);
  chats.lastRuns.set(sid, { root: opts.root, harness: opts.harness, send });

  const others = compact ? [] : chats.othersAt(root, sid);
  if (others.length > 0) for (const each of [live, ...others]) each.exit.warnShared(others.length);
  if (opts.follow) exit.push({ type: 'shell_turn' });
  return live;
}

function portsOf(core: Core, { opts, exit }: Live, env: Record<string, string>): KvDeps {
  const { deps } = core;
  const { privacy } = deps;
  const privacyBlock = privacy && (() => privacy.policy().block);
  return {
    ...deps,
    env: { ...deps.env, ...env },
    check: denyGuard(planGate(deps, opts.root), exit.push, privacyBlock),
    follow: (sid, spec) => follow(core, sid, spec),
    notify: (sid, event) => lateEvent(core, sid, event),
    privacyBlock,
  };
}

/** Nothing when the request ends here. */
async function prepare(core: Core, live: Live, adapter: ShellAdapter, env: Record<string, string>) {
  const { deps } = core;
  const { opts, ac, exit } = live;
  const { meta } = adapter;
  const info = await untilAbort(detect(deps, meta.id, ac.signal), ac.signal);
  if (!info || isStopped(live)) return undefined;
  if (!isUsable(info)) {
    exit.send({ type: 'error', ...stateError(info.state === 'ok' ? 'missing' : info.state, unusableText(meta, info)) });
    return undefined;
  }
  const caps = capsOf(adapter, info);
  live.caps = caps;
  const refusal = refusalOf(opts, adapter, caps);
  if (refusal) throw new Error(refusal);
  // A message asks for it; a goal or a compaction can't.
  if ((await deps.isChosenFolder?.(opts.root)) === false)
    throw new Error(tx('这台设备上还没有人选过这个文件夹。先在这段对话里发一条消息，就会问你'));

  let trust: Run['trust'] | undefined;
  if (opts.follow) trust = (await untrustedParts(deps, opts)) ? 'plain' : 'trusted';
  else if (await acknowledge(deps, live, meta)) trust = await askTrust(deps, live, meta);
  if (!trust) return undefined;
  live.prep = (text) => prepPrompt(text, { shell: meta.id, root: opts.root, atFiles: caps.atFiles });
  return { deps, live, adapter, info, caps, trust, ports: portsOf(core, live, env) } satisfies Run;
}

function firstMessage({ deps, live, adapter, caps }: Run): Cur {
  const { sid, harness, text: raw, images, compact, goal } = live.opts;
  const operation = adapter.runTurn;
  const blank = { id: '', text: '', raw: '' };
  if (compact && adapter.compact) return { ...blank, src: 'compact', operation: adapter.compact };
  if (compact) return { ...blank, src: 'compact', operation, text: adapter.meta.compactCommand! };
  if (goal) return { ...blank, src: 'goal', operation: adapter.goal!, goal, text: goal.op === 'set' ? raw.trim() : '' };

  const message: Cur = { id: '', text: live.prep!(raw), raw, images, src: 'prompt', operation };
  const context = deps.handoff?.peek(sid, harness.shell, harness.session);
  // A slash command must stay at the start, so the context waits for a later message.
  if (!context || message.text.trimStart().startsWith('/')) return message;
  const earlier = caps.atFiles === 'native' ? withoutMentions(context.text) : context.text;
  return { ...message, text: withInlineContext(earlier, message.text), context: context.id };
}

/** Nothing is sent to the shell for a continuation: it only shows what the shell says. */
async function runSegment(live: Live): Promise<TurnResult | undefined> {
  const state = live.follow!;
  if (state.yielded) return undefined;
  state.ran = true;
  live.ctl = {};
  const result = await live.opts.follow!.run(live.ctl, live.exit.send);
  if (result.steered) live.exit.closeTools();
  return state.yielded ? undefined : result;
}

async function runTurns({ chats }: Core, run: Run): Promise<void> {
  const { deps, live, adapter } = run;
  if (isStopped(live)) return;
  let result = await (live.follow ? runSegment(live) : runTurn(run, firstMessage(run)));

  while (result && !result.aborted && !result.failed && !isStopped(live)) {
    const next = live.queue.shift();
    if (!next) return;
    const { id, text: raw, images, src = 'queued' } = next;
    live.exit.beginQueued(id);
    // A compaction may run during a restore, a message queued behind it may not.
    if (live.opts.compact && chats.isRestoring(live.root)) throw restoringError();
    // The turn before may have changed the project's configuration.
    const trust = run.trust === 'trusted' ? await askTrust(deps, live, adapter.meta) : run.trust;
    if (!trust || isStopped(live)) return;
    run.trust = trust;
    result = await runTurn(run, { id, text: live.prep!(raw), raw, images, src, operation: adapter.runTurn });
  }
}

function finish(core: Core, live: Live): void {
  const { sid, root, harness, follow: spec } = live.opts;
  shielded(core, sid, 'handoff-note', () => core.deps.handoff?.note(sid, harness.shell, harness.session, root));
  if (isStopped(live)) live.exit.closeTools();
  core.chats.running.delete(sid);
  live.exit.flush();
  // The window has already begun the request to which a continuation gave way.
  if (!live.follow?.yielded) live.exit.done();
  if (live.follow?.ran === false) shielded(core, sid, 'dropped', () => spec?.dropped?.());
  live.follow?.ended.resolve();
}

/** Up to the detection it runs without a wait: `follow` answers by what has happened until then. */
async function travel(core: Core, live: Live): Promise<void> {
  const { deps, chats } = core;
  const { sid, harness, compact, goal } = live.opts;
  let unlock: (() => void) | undefined;
  try {
    const adapter = deps.adapters.require(harness.shell);
    const { id, configEnv } = adapter.meta;
    const settings = deps.settings?.get(id) ?? {};
    const fingerprint = settingsFingerprint(settings);
    // A resident process would keep the old variables.
    if ((chats.fingerprints.get(sid) ?? fingerprint) !== fingerprint)
      shielded(core, sid, 'stop', () => adapter.stop?.(sid));
    chats.fingerprints.set(sid, fingerprint);

    const lock = chats.configLock.acquire(configEnv && settings.configDir, sid);
    if (!lock.ok) {
      live.exit.send({ type: 'error', kind: 'other', message: tx('这个配置目录正在被另一段对话使用，等它做完再试') });
      return;
    }
    unlock = lock.release;

    deps.log(sid, 'turn-start', id, live.follow ? 'follow' : compact ? 'compact' : goal ? 'goal' : 'prompt');
    const run = await prepare(core, live, adapter, runEnv(settings, configEnv));
    if (run) await runTurns(core, run);
  } catch (error) {
    live.exit.send({ type: 'error', message: errorText(error) });
  } finally {
    unlock?.();
    finish(core, live);
  }
}

/** Resolves when all its turns have ended. It rejects, without any event, only when it is refused at the door. */
export async function prompt(core: Core, opts: PromptOpts): Promise<void> {
  const { sid } = opts;
  const { running, awaited } = core.chats;
  const before = running.get(sid);
  const givesWay = !opts.follow && before?.follow && !isStopped(before);
  if (givesWay) {
    before.follow!.yielded = true;
    awaited.add(sid);
    shielded(core, sid, 'yield', () => callHandle(before.ctl, 'yield'));
    await before.follow!.ended.promise;
    awaited.delete(sid);
  }
  const live = register(core, opts);
  // To the user, a Stop during that wait was meant for this request.
  if (givesWay && isStopped(before)) live.ac.abort();
  await travel(core, live);
}
