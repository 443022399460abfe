import type { AgentTool } from '@earendil-works/pi-agent-core';
import { mt, tx } from '@lumivane/core/i18n';
import { appBlocked } from '../desktop/index.ts';
import type { PhoneTiming } from '../messages/index.ts';
import { addTiming } from '../metrics/index.ts';
import type { PhoneCall, PhoneToolBody, PhoneToolResult } from './call.ts';
import { cancelled, decisionOf, injectAdvice, PassThrough, PhoneFailure, phoneErrorText, tooOldFor } from './errors.ts';
import { type GuardState, guardNotes, newGuardState, stopText } from './guards.ts';
import { phoneGuide } from './guides.ts';
import { type Lane, newLane } from './lane.ts';
import type { PhoneActed, PhoneApp, PhoneNative, PhoneSnap } from './native.ts';
import { cleanActed, cleanReading } from './readings.ts';
import { ensurePhoneReady, type PhoneFactsheet } from './ready.ts';
import { learnRoute, replayRoute } from './replay.ts';
import { onOneLine, phoneUiText, renumberRefs } from './screen/index.ts';
import { phoneToolBodies } from './tools/index.ts';
import type { PhoneRunner, PhoneRunnerOptions, PhoneToolName, PhoneToolOptions } from './types.ts';

const WIDEST_PICTURE = 720;
const LONGEST_NAME = 80;
/** Calls whose timing nobody has asked for. */
const MOST_TIMINGS = 200;

const ACTING: readonly PhoneToolName[] = ['phone_act', 'phone_launch', 'phone_share', 'phone_clock'];
/** What the user does themselves is the way out of a stop. */
const FREE_OF_STOPS: readonly PhoneToolName[] = ['phone_hand_over'];
/** They ask by themselves, once they know which app is meant. */
const ASKING_LATER = ACTING;

const READINGS = ['observe', 'launch', 'share', 'takeBack'];

export function createPhoneRunner(
  native: PhoneNative,
  { remote = false, routes, onChange }: PhoneRunnerOptions = {},
): PhoneRunner {
  const facts: PhoneFactsheet = { act: 1, held: new Set() };
  const lanes = new Map<string, Lane>();
  const timings = new Map<string, PhoneTiming>();
  /** By conversation, the keys that the user has allowed, with the apps' names. */
  const trusted = new Map<string, Map<string, string>>();
  let installed: PhoneApp[] | undefined;

  const lanesOf = (sid: string) => [...lanes.values()].filter((lane) => lane.sid === sid);
  const appName = (pkg: string) => installed?.find((app) => app.pkg === pkg)?.name;
  /** Why nobody is told what an app shows. */
  const blocked = ({ app }: PhoneSnap) => (app ? appBlocked(appName(app), app) : undefined);

  function laneOf(id: string, sid: string): Lane {
    const lane = lanes.get(id) ?? newLane(id, sid);
    lanes.set(id, lane);
    return lane;
  }

  /** The phone for one call: measured, and given up once the call is stopped. */
  function phoneFor(lane: Lane, timing: PhoneTiming, signal?: AbortSignal): PhoneNative {
    const operate = async (name: string, args: object): Promise<unknown> => {
      const outlives = name === 'takeBack';
      if (signal?.aborted && !outlives) throw cancelled();
      const stopped = Promise.withResolvers<never>();
      const stop = () => {
        native.cancel?.({ lane: lane.id }).catch(() => {});
        stopped.reject(cancelled());
      };
      if (!outlives) signal?.addEventListener('abort', stop);
      const since = performance.now();
      let answer: unknown;
      try {
        const run = native[name as keyof PhoneNative] as (args: object) => Promise<unknown>;
        const work = run.call(native, { ...args, lane: lane.id });
        answer = await Promise.race([work, stopped.promise]);
        if (name === 'act') return cleanActed(answer as PhoneActed, (args as { steps: unknown[] }).steps.length);
        return READINGS.includes(name) ? cleanReading(answer as PhoneSnap) : answer;
      } catch (error) {
        if (error instanceof PassThrough) throw error;
        const message = error instanceof Error ? error.message : String(error);
        // A phone that slept gets both when it wakes, and must not press then what has been given up.
        if (/device timeout/i.test(message)) native.cancel?.({ lane: lane.id }).catch(() => {});
        throw new PhoneFailure(message);
      } finally {
        signal?.removeEventListener('abort', stop);
        Object.assign(timing, addTiming(timing, name, performance.now() - since, answer));
      }
    };
    const offered = Object.keys(native).filter((name) => typeof native[name as keyof PhoneNative] === 'function');
    return Object.fromEntries(
      offered.map((name) => [name, (args: object = {}) => operate(name, args)]),
    ) as unknown as PhoneNative;
  }

  async function appsOf(phone: PhoneNative): Promise<PhoneApp[]> {
    installed ??= (await phone.apps({}))
      .filter(({ pkg, name }) => typeof pkg === 'string' && typeof name === 'string')
      .map(({ pkg, name }) => ({ pkg, name: onOneLine(name).slice(0, LONGEST_NAME) }));
    return installed;
  }

  async function findApp(phone: PhoneNative, wanted: string): Promise<PhoneApp> {
    const lower = wanted.toLowerCase();
    const find = (apps: PhoneApp[]) =>
      apps.find(({ pkg, name }) => pkg === wanted || name.toLowerCase() === lower) ??
      apps.find(({ name }) => name.toLowerCase().includes(lower));
    let app = find(await appsOf(phone));
    if (!app) {
      // It may have been installed since.
      installed = undefined;
      app = find(await appsOf(phone));
    }
    if (app) return app;
    throw new Error(
      mt(`没找到 App「${wanted}」：用 phone_apps 看有哪些`, `App "${wanted}" not found: see the list with phone_apps`),
    );
  }

  /** Once a lane has looked at an app, its further readings there come with a picture. */
  async function withPicture(lane: Lane, phone: PhoneNative, snap: PhoneSnap): Promise<PhoneSnap> {
    if (blocked(snap)) {
      const { jpeg: _, ...rest } = snap;
      return rest;
    }
    const { app, jpeg, frame } = snap;
    if (jpeg || !app || frame === 'black' || !lane.shots.has(app) || !lane.options?.canSee()) return snap;
    const fresh = await phone.observe({ shot: true, maxW: WIDEST_PICTURE, tree: false }).catch(() => undefined);
    if (!fresh || (fresh.gen !== snap.gen && fresh.app !== app)) return snap;
    const { frame: _, ...rest } = snap;
    if (fresh.jpeg) return { ...rest, jpeg: fresh.jpeg };
    return fresh.frame ? { ...snap, frame: fresh.frame } : snap;
  }

  function screenText(lane: Lane, snap: PhoneSnap): string {
    const reason = blocked(snap);
    if (reason) return reason;
    const name = snap.app ? appName(snap.app) : undefined;
    const text = phoneUiText(snap, name, facts.size, lane.options?.bot);
    const guide = phoneGuide(snap.app);
    if (!guide || lane.guided.has(snap.app!)) return text;
    lane.guided.add(snap.app!);
    const about = name ?? snap.app;
    const heading = mt(
      `关于「${about}」（使用要点，界面以实际读到的为准）`,
      `About "${about}" (tips; go by the UI you actually read)`,
    );
    return `${text}\n\n# ${heading}\n${guide}`;
  }

  async function askPerApp(call: PhoneCall, key: string, app: string, step: string): Promise<void> {
    const { options, signal, timing, tool } = call;
    const allowed = trusted.get(options.sid) ?? new Map<string, string>();
    if (options.level() !== 'all' || options.bypass() || allowed.has(key)) return;
    const since = Date.now();
    const detail = tx(
      '这一步：{what}\n\n在手机的后台屏上操作，不影响你正在用的屏幕。选「这个 App 都允许」后，这段对话里读取、操作「{app}」不再询问（发送、付款、删除这类仍然每次问）。',
      { what: step, app },
    );
    const title = tx('让 AI 读取、操作「{app}」', { app });
    const card = { tool, title, detail, allLabel: tx('这个 App 都允许') };
    const answer = await options.ask(card, signal).finally(() => {
      timing.user = (timing.user ?? 0) + Date.now() - since;
    });
    if (signal?.aborted) throw cancelled();
    if (decisionOf(answer) === 'allowAll') trusted.set(options.sid, allowed.set(key, app));
  }

  async function release(id: string): Promise<void> {
    if (!facts.held.delete(id)) return;
    const lane = lanes.get(id);
    if (lane) Object.assign(lane, { snap: undefined, seen: undefined });
    await native.release({ lane: id }).catch(() => {});
  }

  function callOf(
    lane: Lane,
    options: PhoneToolOptions,
    tool: PhoneToolName,
    args: PhoneCall['args'],
    signal?: AbortSignal,
  ) {
    const timing = lane.running!.timing;
    const phone = phoneFor(lane, timing, signal);
    const bot = options.bot ?? false;
    const ports = { phone, facts, lane, signal, release, isIdle: (id: string) => !lanes.get(id)?.running };
    const call: PhoneCall = {
      tool,
      args,
      ...(signal && { signal }),
      options,
      remote,
      lane,
      phone,
      timing,
      interrupted: () => lane.running?.isPoked ?? false,
      ready: async () => {
        await ensurePhoneReady({ ...ports, onChange: () => onChange?.() });
        await appsOf(phone).catch(() => {});
      },
      acting: () => facts.act,
      screen: () => facts.size,
      apps: () => appsOf(phone),
      findApp: (text) => findApp(phone, text),
      appName,
      denied: (input) => options.denied({ tool, input }),
      askPerApp: (key, app, step) => askPerApp(call, key, app, step),
      hold(reading) {
        const { snap, table } = renumberRefs(lane.refs, { ...reading, at: Date.now() });
        lane.refs = table;
        lane.native = table.indexes;
        lane.snap = snap;
        return snap;
      },
      async take(reading) {
        const snap = await withPicture(lane, phone, reading ? call.hold(reading) : lane.snap!);
        lane.snap = snap;
        lane.seen = snap;
        return snap;
      },
      screenText: (snap) => screenText(lane, snap),
      phoneError: (error, app) =>
        phoneErrorText(error, { bot, ...(app && { app }), ...(facts.maker && { maker: facts.maker }) }),
      tooOld: tooOldFor,
      passThrough: (message) => new PassThrough(message),
    };
    return call;
  }

  /** Adds what the phone has to say besides: that it began anew, or that it can't do everything. */
  function decorate(lane: Lane, tool: PhoneToolName, result: PhoneToolResult): PhoneToolResult {
    const [first, ...others] = result.content;
    if (first?.type !== 'text') return result;
    let { text } = first;
    if (facts.epoch !== undefined) {
      const restarted = lane.epoch !== undefined && lane.epoch !== facts.epoch;
      lane.epoch = facts.epoch;
      const note = mt(
        '（手机上的后台助手重新启动过：刚才打开的 App 可能回到了首页）',
        '(The background helper on the phone was restarted: apps that were open may be back on their first page)',
      );
      if (restarted) text = text.replace(/\n|$/, `\n${note}$&`);
    }
    if (ACTING.includes(tool) && !lane.hasNotes) {
      const notes = [
        facts.diag && mt(`后台屏有点问题：${facts.diag}`, `The background screen has a problem: ${facts.diag}`),
        facts.inject === 'denied' && injectAdvice(facts.maker),
      ].filter(Boolean);
      lane.hasNotes = notes.length > 0;
      text = [text, ...notes].join('\n\n');
    }
    return { ...result, content: [{ ...first, text }, ...others] };
  }

  /** An error as the model reads it, which brings the lane closer to its stop. */
  function failed(lane: Lane, error: unknown, before: GuardState, signal?: AbortSignal): Error {
    if (error instanceof PassThrough) return error;
    if (signal?.aborted) return cancelled();
    const bot = lane.options?.bot ?? false;
    const told = error instanceof Error && !(error instanceof PhoneFailure) ? error : phoneErrorText(error, { bot });
    if (told instanceof PassThrough) return told;
    lane.guard.fails++;
    const notes = guardNotes(before, lane.guard, bot);
    return notes.length > 0 ? new Error([told.message, ...notes].join('\n\n')) : told;
  }

  /** Runs something in its lane's turn. */
  async function inTurn<Result>(
    lane: Lane,
    isSteerable: boolean,
    signal: AbortSignal | undefined,
    work: (timing: PhoneTiming) => Promise<Result>,
  ): Promise<Result> {
    const since = performance.now();
    const previous = lane.queue;
    const done = Promise.withResolvers<void>();
    lane.queue = done.promise;
    await previous;
    const timing: PhoneTiming = { queue: Math.round(performance.now() - since) };
    lane.running = { timing, isSteerable, isPoked: false };
    try {
      if (signal?.aborted) throw cancelled();
      return await work(timing);
    } finally {
      timing.ms = Math.round(performance.now() - since);
      lane.running = undefined;
      done.resolve();
    }
  }

  function execute(
    body: PhoneToolBody,
    options: PhoneToolOptions,
    id: string,
    args: PhoneCall['args'],
    signal?: AbortSignal,
  ) {
    const { sid, steerable = true } = options;
    const lane = laneOf(options.lane ?? sid, sid);
    const { name } = body;
    if (!ASKING_LATER.includes(name)) options.denied({ tool: name, input: args });
    return inTurn(lane, steerable, signal, async (timing) => {
      timings.set(`${sid}\n${id}`, timing);
      if (timings.size > MOST_TIMINGS) timings.delete(timings.keys().next().value!);
      lane.options = options;
      const { stopped } = lane.guard;
      if (stopped && !FREE_OF_STOPS.includes(name)) throw new PassThrough(stopText(stopped, options.bot));
      const before = { ...lane.guard };
      try {
        const result = await body.run(callOf(lane, options, name, args, signal));
        if (name !== 'phone_act') lane.guard.fails = 0;
        return decorate(lane, name, result);
      } catch (error) {
        throw failed(lane, error, before, signal);
      }
    });
  }

  function endLane(id: string): void {
    const lane = lanes.get(id);
    if (!lane) return;
    lane.records = [];
    lane.replayed = undefined;
    // A call that still runs keeps the screen until it is over.
    void lane.queue.then(() => (lane.running ? undefined : release(id)));
  }

  function resetGuards(sid: string): void {
    for (const lane of lanesOf(sid)) {
      lane.guard = newGuardState();
      lane.failure = undefined;
    }
  }

  return {
    tools(options) {
      laneOf(options.lane ?? options.sid, options.sid).options = options;
      return phoneToolBodies().map((body) => {
        const { name, label, description, parameters } = body;
        const tool: AgentTool = {
          ...{ name, label, description, parameters },
          execute: async (id, args, signal) => execute(body, options, id, args as PhoneCall['args'], signal),
        };
        return tool;
      });
    },
    end(sid) {
      endLane(sid);
    },
    endLane(id) {
      endLane(id);
      lanes.delete(id);
    },
    newTurn(sid, auto = false) {
      for (const lane of lanesOf(sid)) {
        lane.fresh = true;
        lane.records = [];
      }
      if (!auto) resetGuards(sid);
    },
    poke(sid) {
      for (const { road } of lanesOf(sid)) if (road) road.isPoked = true;
      const running = lanesOf(sid).filter((lane) => lane.running?.isSteerable);
      for (const lane of running) {
        lane.running!.isPoked = true;
        native.interrupt({ lane: lane.id }).catch(() => {});
      }
      return running.length > 0;
    },
    async replay(sid, task, { signal, onStart } = {}) {
      const lane = lanes.get(sid);
      const options = lane?.options;
      if (!routes || !options) return null;
      const road = { isPoked: false };
      lane.road = road;
      const replayed = replayRoute(routes, task, {
        ...(signal && { signal }),
        ...(onStart && { onStart }),
        lane,
        appName,
        screenText: (snap) => screenText(lane, snap),
        interrupted: () => road.isPoked,
        run: (name, args) => {
          const body = phoneToolBodies().find((one) => one.name === name)!;
          return inTurn(lane, true, signal, () => body.run(callOf(lane, options, name, args(), signal)));
        },
      });
      return replayed.finally(() => {
        lane.road = undefined;
      });
    },
    async learn(sid, task, outcome) {
      const lane = lanes.get(sid);
      if (routes && lane) await learnRoute(routes, lane, task, outcome).catch(() => {});
    },
    timing(sid, callId) {
      const key = `${sid}\n${callId}`;
      const timing = timings.get(key);
      timings.delete(key);
      return timing;
    },
    resetGuards,
    snapshot(sid, gen) {
      const { seen: snap, shared } = lanes.get(sid) ?? {};
      if (snap?.gen !== gen || !facts.size) return null;
      const name = snap.app ? appName(snap.app) : undefined;
      return { ...snap, ...(name && { appName: name }), screen: facts.size, ...(shared && { shared }) };
    },
    appName,
    allowed: () => [...trusted].flatMap(([sid, apps]) => [...apps.values()].map((app) => ({ sid, app }))),
    forgetAllowed(sid) {
      if (sid === undefined) trusted.clear();
      else trusted.delete(sid);
    },
  };
}
