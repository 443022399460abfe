/*
 * Runs the phone tools for sessions and keeps what must outlast a single call. A call enters
 * through execute, waits for its turn in its lane, is held against the lane's stop, and runs with
 * a PhoneCall made by callOf; its result or error then gets the guards' remarks. Facts about the
 * phone and allowed apps are shared by all lanes, while screens, refs, guards and records belong
 * to one lane. A lane bears the session's id unless the options name another, so a session can
 * have several. The tools have to be requested before replay can work, because that stores the
 * lane's options.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { PhoneTiming } from '../messages/index.ts';
import { appName, appsOf, findApp } from './apps.ts';
import type { PhoneCall, PhoneToolBody } from './call.ts';
import { PassThrough, phoneErrorText, tooOldFor } from './errors.ts';
import { newGuardState, stopText } from './guards.ts';
import { inTurn, type Lane, newLane } from './lane.ts';
import type { PhoneNative } from './native.ts';
import { measuredPhone } from './operations.ts';
import { ensurePhoneReady, type PhoneFactsheet } from './ready.ts';
import { learnRoute, replayRoute } from './replay.ts';
import { renumberRefs } from './screen/index.ts';
import { countedError, screenText, withPicture, withRemarks } from './told.ts';
import { phoneToolBodies } from './tools/index.ts';
import { createTrustedApps } from './trusted-apps.ts';
import type { PhoneRunner, PhoneRunnerOptions, PhoneToolName, PhoneToolOptions } from './types.ts';

/** Calls whose timing nobody has asked for. */
const MOST_TIMINGS = 200;

const ACTING: readonly PhoneToolName[] = ['phone_act', 'phone_launch', 'phone_share', 'phone_clock'];
/** What the user does themselves is the way out of a stop. */
const FREE_OF_STOPS: readonly PhoneToolName[] = ['phone_hand_over'];
/** They ask by themselves, once they know which app is meant. */
const ASKING_LATER = ACTING;

export function createPhoneRunner(
  native: PhoneNative,
  { remote = false, routes, onChange }: PhoneRunnerOptions = {},
): PhoneRunner {
  // The lane ids in held are those with something to release on the phone; release is what takes
  // them out.
  const facts: PhoneFactsheet = { act: 1, held: new Set() };
  const lanes = new Map<string, Lane>();
  const timings = new Map<string, PhoneTiming>();
  const trusted = createTrustedApps();

  const nameOf = (pkg: string) => appName(facts, pkg);
  const lanesOf = (sid: string) => [...lanes.values()].filter((lane) => lane.sid === sid);

  function laneOf(id: string, sid: string): Lane {
    const lane = lanes.get(id) ?? newLane(id, sid);
    lanes.set(id, lane);
    return lane;
  }

  async function release(id: string): Promise<void> {
    // The id leaves the set before the native call, so a second release while the first still
    // waits does nothing.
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
    // Requires a running call, so callOf may be used only inside the function given to inTurn.
    const timing = lane.running!.timing;
    const phone = measuredPhone(native, lane.id, timing, signal);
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
      // Looks at the lane each time it is asked, so a poke that arrives in the middle of a call is
      // noticed.
      interrupted: () => lane.running?.isPoked ?? false,
      ready: async () => {
        await ensurePhoneReady({ ...ports, onChange: () => onChange?.() });
        // A failure to list the apps doesn't keep the call from going on.
        await appsOf(facts, phone).catch(() => {});
      },
      acting: () => facts.act,
      screen: () => facts.size,
      apps: () => appsOf(facts, phone),
      findApp: (text) => findApp(facts, phone, text),
      appName: nameOf,
      denied: (input) => options.denied({ tool, input }),
      askPerApp: (key, app, step) => trusted.ask(call, key, app, step),
      // The refs, the native indexes and the snapshot are replaced together, since a ref means
      // something only with the table of the same reading.
      hold(reading) {
        const { snap, table } = renumberRefs(lane.refs, { ...reading, at: Date.now() });
        lane.refs = table;
        lane.native = table.indexes;
        lane.snap = snap;
        return snap;
      },
      // Without a new reading it goes on with the lane's current snapshot, which must exist then.
      // Unlike hold, it also sets seen, which is what snapshot hands out.
      async take(reading) {
        const snap = await withPicture(facts, lane, phone, reading ? call.hold(reading) : lane.snap!);
        lane.snap = snap;
        lane.seen = snap;
        return snap;
      },
      screenText: (snap) => screenText(facts, lane, snap),
      phoneError: (error, app) =>
        phoneErrorText(error, { bot, ...(app && { app }), ...(facts.maker && { maker: facts.maker }) }),
      tooOld: tooOldFor,
      passThrough: (message) => new PassThrough(message),
    };
    return call;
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
    // Checked before the call joins the queue; the acting tools leave this to later.
    if (!ASKING_LATER.includes(name)) options.denied({ tool: name, input: args });
    return inTurn(lane, steerable, signal, async (timing) => {
      timings.set(`${sid}\n${id}`, timing);
      // A Map keeps the order of insertion, so the first key is the oldest: the 201st timing
      // pushes out the first.
      if (timings.size > MOST_TIMINGS) timings.delete(timings.keys().next().value!);
      lane.options = options;
      const { stopped } = lane.guard;
      if (stopped && !FREE_OF_STOPS.includes(name)) throw new PassThrough(stopText(stopped, options.bot));
      // A copy, because the run may change the counters in place and countedError needs their
      // state from before.
      const before = { ...lane.guard };
      try {
        const result = await body.run(callOf(lane, options, name, args, signal));
        if (name !== 'phone_act') lane.guard.fails = 0;
        return withRemarks(facts, lane, result, ACTING.includes(name));
      } catch (error) {
        throw countedError(lane, error, before, signal);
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
      // Stored at once and not only at the first call, so a turn can begin with a replay.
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
      // Must come after endLane, which looks the lane up in the map. The later release still
      // works, because held is keyed by id.
      lanes.delete(id);
    },
    newTurn(sid, auto = false) {
      for (const lane of lanesOf(sid)) {
        lane.fresh = true;
        lane.records = [];
      }
      // An automatic turn keeps the counters, so it doesn't lift a stop.
      if (!auto) resetGuards(sid);
    },
    poke(sid) {
      // A replay is marked even between two of its steps, when no call is running. The returned
      // value speaks only of running calls that can be steered.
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
      // Gives null without a route store, or if no tools were requested for this session's own
      // lane.
      if (!routes || !options) return null;
      const road = { isPoked: false };
      lane.road = road;
      const replayed = replayRoute(routes, task, {
        ...(signal && { signal }),
        ...(onStart && { onStart }),
        lane,
        appName: nameOf,
        screenText: (snap) => screenText(facts, lane, snap),
        interrupted: () => road.isPoked,
        run: (name, args) => {
          const body = phoneToolBodies().find((one) => one.name === name)!;
          // A replayed step queues like any other call but goes past execute, so it leaves no
          // entry in timings. Its arguments are computed only when its turn comes, after the calls
          // ahead of it.
          return inTurn(lane, true, signal, () => body.run(callOf(lane, options, name, args(), signal)));
        },
      });
      return replayed.finally(() => {
        lane.road = undefined;
      });
    },
    async learn(sid, task, outcome) {
      const lane = lanes.get(sid);
      // A failure to learn is swallowed, so it can't make the caller's turn fail.
      if (routes && lane) await learnRoute(routes, lane, task, outcome).catch(() => {});
    },
    timing(sid, callId) {
      const key = `${sid}\n${callId}`;
      const timing = timings.get(key);
      // A timing can be fetched once; a second request gives undefined.
      timings.delete(key);
      return timing;
    },
    resetGuards,
    snapshot(sid, gen) {
      const { seen: snap, shared } = lanes.get(sid) ?? {};
      // Only the screen last seen is on offer: an older gen, an unknown lane or a phone whose size
      // isn't known yet gives null.
      if (snap?.gen !== gen || !facts.size) return null;
      const name = snap.app ? nameOf(snap.app) : undefined;
      return { ...snap, ...(name && { appName: name }), screen: facts.size, ...(shared && { shared }) };
    },
    appName: nameOf,
    allowed: trusted.all,
    forgetAllowed: trusted.forget,
  };
}
