/*
 * Carries out batches of desktop steps against a snapshot the caller has already read, and checks
 * that what they would press is still the same. An action is validated and judged for risk as a
 * whole, then sent run by run; between runs the window is read again, and the rest is dropped if a
 * target has moved or the risk has grown. The answers are joined into one, the snapshot takes in
 * what was filled, and a new reading is added unless declined or no longer possible. A separate
 * check, for the time around a confirmation card, compares in the same way but presses nothing.
 */
import {
  type AdBatchData,
  type AdEnvelope,
  appKey,
  changesText,
  checkSteps,
  type DesktopActOpts,
  type DesktopElement,
  type DesktopStep,
  formatActResult,
  maxRisk,
  quoted,
  STEP_LIMITS,
  type StepCheck,
  secretStepText,
  toBatchEntries,
  validateSteps,
} from '@lumivane/ai/desktop';
import { aroundStep, changeAround } from '@lumivane/ai/guard';
import { isSameText } from '@lumivane/ai/ui-labels';
import { mt } from '@lumivane/core/i18n';
import type { Context } from './context.ts';
import { type KeyState, type Snap, sigOf } from './keys.ts';
import { snapIdOf } from './lookups.ts';
import { failedReading, type Observe } from './observe.ts';
import { isWhole, joinAnswers, runsOf } from './runs.ts';
import { allowed, ownedSnap } from './snapshots.ts';
import { batchDialog, UNKNOWN, type Views } from './views.ts';

/** A command line on Windows ends soon after. */
const LONGEST_BATCH = 24_000;

/**
 * Where an element is now, if it is still there under its name and in its place. Of several "Delete" only what stands
 * beside them tells which one it is, and one neighbour may have changed by itself.
 */
function placeNow(asked: DesktopElement, { shown: before, at: since }: Snap, { shown: now, at: until }: Snap) {
  // Two missing elements count as alike. That lets the first or last element of a window match on
  // its outer side, where neither reading has a neighbour.
  const isLike = (one?: DesktopElement, other?: DesktopElement) =>
    one && other
      ? one.role === other.role && isSameText(one.name ?? '', other.name ?? '', (until - since) / 1000, true)
      : one === other;
  const like = (all: DesktopElement[]) => [...all.keys()].filter((index) => isLike(asked, all[index]));
  // The element keeps its rank among its lookalikes. With "Delete" at 2 and 5 before and at 2 and
  // 6 now, the one asked for at 5 has rank 1 and is found at 6.
  const [old, found] = [like(before), like(now)];
  // Compares by identity, so the element must be the very object held in the snapshot's shown
  // list. If it is not there, the rank is -1 and the result is undefined.
  const at = before.indexOf(asked);
  const index = found[old.indexOf(at)];
  // With fewer lookalikes than before, ranks no longer line up: the one that went may have stood
  // ahead of this one. More of them are accepted, and the neighbours decide.
  if (index === undefined || found.length < old.length) return undefined;
  return [-1, 1].some((side) => isLike(before[at + side], now[index + side])) ? index : undefined;
}

/** A snapshot may be used on, and a card made from it shows what the steps have filled in. */
function noteFilled(snap: Snap, steps: readonly DesktopStep[], { data }: AdEnvelope<AdBatchData>): void {
  // Keyed by the original element, so that several steps on one field build on each other: "ab",
  // then typing "cd" and a line break, gives "abcd", and a clear after that gives an empty value.
  const filled = new Map<DesktopElement, DesktopElement>();
  for (const { ok, index } of data?.results ?? []) {
    const { action, ref = '', value, text = '' } = steps[index] ?? {};
    const element = snap.elements.get(ref);
    if (!ok || !element || !action || !['type', 'set_value', 'clear'].includes(action)) continue;
    const old = filled.get(element) ?? element;
    // Line breaks at the end are left out of the noted value; those inside the text stay.
    const typed = `${old.value ?? ''}${text.replace(/[\r\n]+$/, '')}`;
    filled.set(element, { ...old, value: action === 'type' ? typed : (value ?? '') });
  }
  const now = (element: DesktopElement) => filled.get(element) ?? element;
  // Both collections get the same replacement objects. placeNow looks an element from one up in
  // the other by identity, so replacing them in just one would make each filled field seem gone.
  snap.elements = new Map([...snap.elements].map(([ref, element]) => [ref, now(element)]));
  snap.shown = snap.shown.map(now);
}

/**
 * Compares one step's new check with its earlier one. A higher risk is graver, and so is a
 * terminal where there was none, even at equal risk; a risk that has dropped is not.
 */
const isGraver = ({ risk, terminal }: StepCheck, { risk: old, terminal: typed }: StepCheck) =>
  maxRisk([old, risk]) !== old || Boolean(terminal && !typed);

export function createAct({ keys, health, lookups, sessions }: Context, views: Views, { observeIn }: Observe) {
  // Gives the text about the UI after the steps: what changed, a warning if another window of the
  // app took the front, and the new reading. A failure becomes text as well, because the steps are
  // done by then and their result must still reach the caller.
  async function readAfter(state: KeyState, before: Snap, hasDialog: boolean, signal?: AbortSignal): Promise<string> {
    const { app, window } = before;
    const read = (window_id?: string) => observeIn(state, { app, ...(window_id && { window_id }) }, signal);
    try {
      // The window may have closed by what was done in it.
      const { text, snapshotId } = await read(window).catch((error) => {
        // A second try without the window makes sense if one was asked for and the conversation
        // still lives. Otherwise the first error stands.
        if (!window || state.dead) throw error;
        return read();
      });
      const after = state.snaps.get(snapshotId);
      // Another window shows nothing of what has changed in this one.
      const isSame = after && after.window === window;
      const front = isSame && lookups.frontOf(app);
      // A front window that belongs to the application's own processes is not reported, since the
      // advice to read it by window_id is meant for windows of the target app.
      const other = front && front.id !== window && !(await lookups.isOwn(front.pid)) ? front : undefined;
      const shown = other && `${other.id} ${quoted(other.title ?? '')}`;
      return [
        isSame && changesText(before.shown, after.shown, hasDialog || other !== undefined),
        other &&
          mt(
            `现在最前面的是它的另一个窗口 ${shown}，按键会到那里：用 window_id 读它`,
            `Another window of it is in front now, ${shown}, and keys go there: read it with window_id`,
          ),
        `${mt('做完以后的界面：', 'The UI afterwards:')}\n${text}`,
      ]
        .filter(Boolean)
        .join('\n\n');
    } catch (error) {
      return failedReading(error);
    }
  }

  /** The window as it is now, under the snapshot's own terms. */
  async function readAgain(state: KeyState, snap: Snap, signal?: AbortSignal): Promise<{ id: string; now: Snap }> {
    const { app, window, surface } = snap;
    const options = { app, ...(window && { window_id: window }), ...(surface && { surface }) };
    const { snapshotId } = await observeIn(state, options, signal);
    // If the new snapshot can't be found, an empty list stands in for it. placeNow then finds no
    // element in it, so steps with a ref count as changed and don't go on.
    return { id: snapshotId, now: state.snaps.get(snapshotId) ?? { ...snap, shown: [] } };
  }

  /** Why the steps must not go on: those before them have made another thing of what they would press. */
  async function changeBefore(
    state: KeyState,
    snap: Snap,
    run: DesktopStep[],
    asked: StepCheck[],
    hasDialog: boolean,
    signal?: AbortSignal,
  ): Promise<string | undefined> {
    // Taken before the reading, to tell a snapshot that it adds from one that the conversation
    // already holds. The latter must stay, as later calls may name it.
    const known = new Set(state.snaps.keys());
    const latest = state.latest.get(appKey(snap.app));
    let now: Snap;
    try {
      const read = await readAgain(state, snap, signal);
      now = read.now;
      // The model has not seen this reading, and its own must not make room for many such.
      if (!known.has(read.id)) state.snaps.delete(read.id);
      if (latest) state.latest.set(appKey(snap.app), latest);
    } catch (error) {
      // A window that can't be read stops the steps like a changed one: the reason is returned,
      // not thrown, so that the results of the runs already done are kept.
      const reason = (error as Error).message;
      return mt(`读不到前面的步骤之后的界面：${reason}`, `the UI after the steps before can't be read: ${reason}`);
    }
    if (hasDialog) views.markDialog(state, snap.app, snap.window ?? UNKNOWN);
    // Looks at the first step of the run alone; a run whose first step has no ref goes straight to
    // the risk check below.
    const element = snap.elements.get(run[0]!.ref ?? '');
    if (element && placeNow(element, snap, now) === undefined) {
      const name = quoted(element.name ?? element.ref);
      return mt(
        `前面的步骤之后，${name} 不在了、换了位置或改了名字`,
        `after the steps before, ${name} is gone, has moved or has another name`,
      );
    }
    // The elements come from the old snapshot, but the context is worked out anew from the state,
    // so a difference in risk here stems from what the reading or the dialog mark has changed
    // there.
    const checks = checkSteps(run, (ref) => snap.elements.get(ref), snap.app, views.ctxOf(state, snap.app, snap));
    return checks.some((check, index) => isGraver(check, asked[index]!))
      ? mt('前面的步骤之后，这里会按到别的东西', 'after the steps before, this would press something else')
      : undefined;
  }

  async function act(
    key: string,
    { app, snapshot_id, steps: given, observe_after }: DesktopActOpts,
    caller?: AbortSignal,
  ): Promise<{ text: string; ok: boolean }> {
    // The checks from here to the length limit all come before the first batch is sent, so a call
    // refused by one of them has pressed and typed nothing.
    const state = keys.state(key);
    await health.gate();
    const id = snapIdOf(snapshot_id);
    if (!id || !app)
      throw new Error(
        mt(
          '要给 app 和 snapshot_id（desktop_observe 给的快照编号）',
          'app and snapshot_id (from desktop_observe) are required',
        ),
      );
    const checked = validateSteps(given, id);
    if (!checked.ok) throw new Error(checked.error);
    const { steps } = checked;
    const snap = ownedSnap(state, id, app);
    await allowed(lookups, snap.app);
    const elementOf = (ref: string) => snap.elements.get(ref);
    const presses = steps.some(({ action }) => action === 'press');
    // Since the window was read, its user may have gone into the password field.
    if (presses && views.ctxOf(state, snap.app, snap).secureInView)
      await observeIn(state, { app: snap.app }, caller).catch(() => {});
    const checks = checkSteps(steps, elementOf, snap.app, views.ctxOf(state, snap.app, snap));
    // A single secret step refuses the whole call, also when harmless steps stand before it.
    const secret = checks.findIndex(({ risk }) => risk === 'secret');
    if (secret >= 0) throw new Error(secretStepText(secret));
    // The window goes into the batch just for key presses in an app that shares its name with
    // another, where the name alone would not tell which one gets the keys.
    const isShared = presses && (await lookups.sharesName(snap.app));
    const batchOf = (some: DesktopStep[]) =>
      JSON.stringify(toBatchEntries(some, id, snap.app, isShared ? snap.window : undefined));
    // Measured over all steps together, although they are sent in runs, so that a call which is
    // too long is refused before any part of it has run.
    if (batchOf(steps).length > LONGEST_BATCH)
      throw new Error(
        mt(
          `一次最多 ${STEP_LIMITS.steps} 步，合起来也太长了：拆成几次发`,
          `At most ${STEP_LIMITS.steps} steps per call, and these are too long together: split them into several calls`,
        ),
      );

    const signal = sigOf(state, caller);
    const window = snap.window ?? UNKNOWN;
    let answer: AdEnvelope<AdBatchData> | undefined;
    let done = 0;
    for (const run of runsOf(steps, elementOf)) {
      // The first run has no answer before it and needs no new reading. After a run of two steps,
      // done is 2, and checks.slice(2) lines up the earlier checks with the next run.
      const changed = answer && (await changeBefore(state, snap, run, checks.slice(done), batchDialog(answer), caller));
      if (answer && changed) {
        // The steps left are not sent; the reason is put into the joined answer, so the result can
        // tell why it ends early.
        answer = { ...answer, data: { ...answer.data, stopped: { reason: changed } } };
        break;
      }
      const part = (await sessions.runIn(state, ['batch', batchOf(run), '--stop-on-error'], {
        signal,
        timeoutMs: 100_000,
      })) as AdEnvelope<AdBatchData>;
      const actions = run.map(({ action }) => action);
      views.afterBatch(state, snap.app, window, actions, part);
      answer = joinAnswers(answer, part, done, run);
      done += run.length;
      // A run that was not carried out whole ends the loop, because later steps were planned on
      // its outcome.
      if (!isWhole(part, run)) break;
    }
    // Has to come before noteFilled: elementOf looks into the snapshot at the time of the call and
    // would otherwise give elements with the new values.
    const result = formatActResult(steps, answer!, elementOf);
    // A shallow copy is enough to keep the old state, since noteFilled assigns a new map and a new
    // list and leaves the old ones as they were. The comparison in readAfter needs the old list.
    const before = { ...snap };
    noteFilled(snap, steps, answer!);
    if (observe_after === false || signal.aborted || state.dead || health.isStale()) return result;
    const hasDialog = batchDialog(answer!);
    const fresh = await readAfter(state, before, hasDialog, caller);
    // A menu needs not be in the window's tree.
    if (hasDialog) views.markDialog(state, snap.app, window);
    return { ...result, text: `${result.text}\n\n${fresh}` };
  }

  return {
    act,

    /**
     * Reads the window again before a card is made, and after it has waited: a ref follows its element, whatever that is called by now, and keys
     * go wherever the focus is. Throws when the steps would do something else than the user was asked about.
     */
    async sameStill(key: string, snapshot: string, steps: readonly DesktopStep[], signal?: AbortSignal): Promise<void> {
      // Waiting presses nothing, so such steps pass without a reading, even if the snapshot is no
      // longer held.
      if (steps.every(({ action }) => action === 'wait')) return;
      const state = keys.state(key);
      // Its user may have switched it off meanwhile.
      await health.gate();
      const snap = ownedSnap(state, snapIdOf(snapshot));
      const { app } = snap;
      const judge = () => checkSteps(steps, (ref) => snap.elements.get(ref), app, views.ctxOf(state, app, snap));
      // Judged before the new reading, because the context comes from shared state that the
      // reading may alter. Calling judge again afterwards shows the difference.
      const asked = judge();
      const { now } = await readAgain(state, snap, signal);
      // Each step that has a ref is checked here, not just the first. Refs that the snapshot
      // doesn't know are skipped.
      const changed = steps
        .flatMap(({ ref }) => snap.elements.get(ref ?? '') ?? [])
        .find((element) => placeNow(element, snap, now) === undefined);
      if (changed) {
        const name = changed.name ?? changed.ref;
        throw new Error(
          mt(
            `读过以后界面变了（「${name}」不在了、换了位置或改了名字）：什么也没按。重新 desktop_observe 再决定`,
            `The UI has changed since it was read ("${name}" is gone, has moved or has another name): nothing was pressed. Run desktop_observe again and decide anew`,
          ),
        );
      }
      const change = steps
        .map(({ ref }, index) => {
          const element = snap.elements.get(ref ?? '');
          const before = aroundStep(snap, asked[index]!, element);
          // The place can't be undefined here: an element without one has already led to the error
          // above. Steps without an element pass undefined for it.
          const after = aroundStep(now, asked[index]!, element && now.shown[placeNow(element, snap, now)!]);
          return before && after && changeAround(before, after);
        })
        .find(Boolean);
      if (change)
        throw new Error(
          mt(
            `读过以后，窗口里写的（对象、金额、填的内容这类）变了：什么也没按。${change}。重新 desktop_observe 再决定`,
            `What the window says (such as a name, an amount or what is filled in) has changed since it was read: nothing was pressed. ${change}. Run desktop_observe again and decide anew`,
          ),
        );
      // What has become a secret is refused with words of its own.
      const isWorse = judge().some((check, index) => check.risk !== 'secret' && isGraver(check, asked[index]!));
      if (isWorse)
        throw new Error(
          mt(
            '读过以后界面变了，这些按键现在会按到别的东西：什么也没按。重新 desktop_observe 再决定',
            'The UI has changed since it was read, and these keys would now press something else: nothing was pressed. Run desktop_observe again and decide anew',
          ),
        );
    },
  };
}
