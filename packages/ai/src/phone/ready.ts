// Gets a phone to the point where an agent can act on a background screen of it.
import { cancelled, interjected, notReadyText, phoneErrorText, screensBusy, tooOldAndroid } from './errors.ts';
import type { Lane } from './lane.ts';
import type { PhoneApp, PhoneEnsured, PhoneNative, PhoneScreen, PhoneStatus } from './native.ts';

const HELPER_MS = 15_000;
const A11Y_MS = 29_000;
/**
 * How often waitEnsure looks whether the user has spoken: `isPoked` is a plain flag that announces
 * nothing.
 */
const LOOK_MS = 250;
const RETRY_MS = 1000;
const PATIENCE_MS = 10 * 60_000;

/** What a runner has learned of its phone. */
export interface PhoneFactsheet {
  act: number;
  maker?: string;
  /**
   * Undefined means that the phone has a single background screen, which the lanes must then share
   * by way of `held`.
   */
  screens?: number;
  inject?: string;
  epoch?: number;
  size?: { width: number; height: number };
  diag?: string;
  /** Those that are installed, once somebody has asked. */
  apps?: PhoneApp[];
  /** It knows no `ensure`. */
  isOld?: boolean;
  /** The lanes that have a background screen. */
  held: Set<string>;
}

export interface ReadyPorts {
  phone: PhoneNative;
  facts: PhoneFactsheet;
  lane: Lane;
  /** The main agent's, which waits while its subagents work. */
  isIdle(lane: string): boolean;
  /** Gives a lane's background screen back to the phone. */
  release(lane: string): Promise<void>;
  signal: AbortSignal | undefined;
  onChange(): void;
}

/**
 * Tells a phone that does not know an operation from one where it failed. Only the former may lead
 * to the older road.
 */
const isRefusal = (error: unknown) =>
  error instanceof Error && (/is not implemented/i.test(error.message) || error.message === 'not allowed');

/**
 * An abort ends the pause early but does not reject, so the caller has to check the signal
 * afterwards. A signal aborted beforehand fires no event, and the pause would run its full time.
 */
function pause(ms: number, signal?: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, ms);
  const end = () => resolve();
  signal?.addEventListener('abort', end);
  return promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', end);
  });
}

function throwIfOver({ lane, signal }: ReadyPorts): void {
  if (signal?.aborted) throw cancelled();
  if (lane.running?.isPoked) throw interjected();
}

/** The phone's own way, where it has one; the wait ends when the user speaks. */
async function waitEnsure(ports: ReadyPorts): Promise<PhoneEnsured | undefined> {
  const { phone, facts } = ports;
  if (facts.isOld || !phone.ensure) return undefined;
  const over = Promise.withResolvers<never>();
  const timer = setInterval(() => {
    try {
      throwIfOver(ports);
    } catch (error) {
      // An error thrown inside a timer callback would never reach the awaiting code, so it is
      // passed on through the promise in the race.
      over.reject(error);
    }
  }, LOOK_MS);
  try {
    return await Promise.race([phone.ensure({ helperMs: HELPER_MS, a11yMs: A11Y_MS }), over.promise]);
  } catch (error) {
    if (!isRefusal(error)) throw error;
    // Remembered for the whole runner, so later calls go straight to startByHand.
    facts.isOld = true;
    return undefined;
  } finally {
    clearInterval(timer);
  }
}

function learn(facts: PhoneFactsheet, told: PhoneEnsured | PhoneStatus, act: number): void {
  facts.act = told.act ?? act;
  facts.maker = told.maker ?? facts.maker;
  // Unlike `maker`, an earlier value is not kept: an answer without a number means a single
  // screen.
  facts.screens = typeof told.screens === 'number' ? told.screens : undefined;
}

/** The older road. Answers whether the phone has a background screen. */
async function startByHand({ phone, facts, lane }: ReadyPorts, told?: PhoneStatus): Promise<number> {
  const bot = lane.options?.bot ?? false;
  const status = told ?? (await phone.status({}));
  learn(facts, status, 1);
  facts.inject = status.inject;
  if (!status.supported) throw tooOldAndroid();
  if (!status.a11y) throw phoneErrorText(new Error('accessibility service off'), { bot });
  if (!status.helper) {
    const { paired } = await phone.wireless({});
    // A helper that fails to start is treated like an unpaired phone: both end in the same "helper
    // not running" error, and the cause is dropped.
    const isStarted =
      paired &&
      (await phone.startHelper({}).then(
        () => true,
        () => false,
      ));
    if (!isStarted) throw phoneErrorText(new Error('helper not running'), { bot });
  }
  return status.display;
}

async function ensured(ports: ReadyPorts, answer: PhoneEnsured): Promise<number> {
  const { phone, facts, lane } = ports;
  learn(facts, answer, 2);
  if (answer.ok) {
    lane.failure = undefined;
    facts.inject = answer.inject;
    facts.epoch = answer.epoch;
    // An answer that is ok but names no display counts as having one, since only numbers below 0
    // mean none.
    return answer.display ?? 0;
  }
  const { helper, a11y } = answer;
  let reason = answer.reason ?? (helper !== 'running' ? `helper:${helper}` : `a11y:${a11y}`);
  // These two states may also come from a phone that has to be started the older way. If its
  // status is supported but names no `helperState`, startByHand takes over with that status
  // instead of asking again.
  const status = helper === 'not_paired' || helper === 'start_failed' ? await phone.status({}) : undefined;
  if (status?.supported && !status.helperState) return startByHand(ports, status);
  if (status && !status.supported) reason = 'helper:unsupported';
  // The same reason twice gives 2, another reason starts at 1 again. From 2 on, ensurePhoneReady
  // repeats the failure without asking the phone.
  const count = lane.failure?.reason === reason ? lane.failure.count + 1 : 1;
  lane.failure = { reason, count };
  throw notReadyText(reason, count, lane.options?.bot ?? false);
}

/** Whether another agent has the only screen. The main agent lends its own to the subagents that it waits for. */
async function isTaken({ facts, lane, isIdle, release }: ReadyPorts): Promise<boolean> {
  if (facts.screens !== undefined || facts.held.has(lane.id)) return false;
  // Only the main agent's lane, whose id is the `sid`, can lend its screen, and only while idle.
  // The size is read afterwards, so `release` must have taken the id out of `held` for the screen
  // to count as free.
  for (const id of facts.held) if (id === lane.sid && isIdle(id)) await release(id);
  return facts.held.size > 0;
}

async function prepareScreen(ports: ReadyPorts): Promise<void> {
  const { phone, facts, lane, signal, onChange } = ports;
  const since = Date.now();
  try {
    for (;;) {
      // Undefined stands for "wait and try again", whether another lane holds the screen or the
      // phone says it is busy. Any other error ends the wait.
      const screen: PhoneScreen | undefined = (await isTaken(ports))
        ? undefined
        : await phone.prepare({}).catch((error) => {
            if (/screens:busy/.test(String(error))) return undefined;
            throw phoneErrorText(error, { bot: lane.options?.bot ?? false });
          });
      if (screen) {
        if (!(screen.w > 0 && screen.h > 0)) throw phoneErrorText(new Error('no screen'), {});
        facts.size = { width: screen.w, height: screen.h };
        facts.diag = screen.diag;
        facts.held.add(lane.id);
        return;
      }
      // Set in the first round only, so `onWait(true)` is announced once however often the loop
      // goes round.
      if (lane.queuedSince === undefined) {
        lane.queuedSince = since;
        lane.options?.onWait?.(true);
        onChange();
      }
      throwIfOver(ports);
      if (Date.now() - since >= PATIENCE_MS) throw screensBusy();
      await pause(RETRY_MS, signal);
      // Checked again because the pause ends silently on an abort; otherwise the loop would ask
      // for a screen nobody wants any more.
      throwIfOver(ports);
    }
  } finally {
    // Runs on success and failure alike but only after a real wait, so each `onWait(true)` gets
    // its `onWait(false)`. The time waited is added to the queue time that inTurn measured.
    if (lane.queuedSince !== undefined) {
      const { timing } = lane.running ?? {};
      if (timing) timing.queue = (timing.queue ?? 0) + Date.now() - since;
      lane.queuedSince = undefined;
      lane.options?.onWait?.(false);
      onChange();
    }
  }
}

export async function ensurePhoneReady(ports: ReadyPorts): Promise<void> {
  const { facts, lane } = ports;
  if (!facts.isOld && (lane.failure?.count ?? 0) >= 2)
    throw notReadyText(lane.failure!.reason, lane.failure!.count, lane.options?.bot ?? false);
  const answer = await waitEnsure(ports);
  const display = answer ? await ensured(ports, answer) : await startByHand(ports);
  // A display alone is not enough: it may belong to another lane, or its size may not be known
  // yet.
  if (display < 0 || !facts.size || !facts.held.has(lane.id)) await prepareScreen(ports);
}
