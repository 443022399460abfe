import {
  type AdBatchData,
  type AdEnvelope,
  changesText,
  type DesktopActOpts,
  type DesktopElement,
  formatActResult,
  STEP_LIMITS,
  stepsRisk,
  toBatchEntries,
  validateSteps,
} from '@lumivane/ai/desktop';
import { mt } from '@lumivane/core/i18n';
import { secretStepText } from '../texts.ts';
import type { Context } from './context.ts';
import { type KeyState, type Snap, sigOf } from './keys.ts';
import { snapIdOf } from './lookups.ts';
import { failedReading, type Observe } from './observe.ts';
import { allowed, ownedSnap } from './snapshots.ts';
import { batchDialog, UNKNOWN, type Views } from './views.ts';

/** A command line on Windows ends soon after. */
const LONGEST_BATCH = 24_000;

const countLike = (elements: Iterable<DesktopElement>, { role, name }: DesktopElement) =>
  [...elements].filter((other) => other.role === role && other.name === name).length;

export function createAct({ keys, health, lookups, sessions }: Context, views: Views, { observeIn }: Observe) {
  async function readAfter(state: KeyState, before: Snap, signal?: AbortSignal): Promise<string> {
    const { app, window } = before;
    const read = (window_id?: string) => observeIn(state, { app, ...(window_id && { window_id }) }, signal);
    try {
      // The window may have closed by what was done in it.
      const { text, snapshotId } = await read(window).catch((error) => {
        if (!window || state.dead) throw error;
        return read();
      });
      const after = state.snaps.get(snapshotId);
      // Another window shows nothing of what has changed in this one.
      const isSame = after && after.window === window;
      const changes = isSame ? `${changesText(before.elements.values(), after.elements.values())}\n\n` : '';
      return `${changes}${mt('做完以后的界面：', 'The UI afterwards:')}\n${text}`;
    } catch (error) {
      return failedReading(error);
    }
  }

  async function act(
    key: string,
    { app, snapshot_id, steps: given, observe_after }: DesktopActOpts,
    caller?: AbortSignal,
  ): Promise<{ text: string; ok: boolean }> {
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
    const secret = stepsRisk(steps, elementOf, snap.app, views.ctxOf(state, snap.app, snap)).indexOf('secret');
    if (secret >= 0) throw new Error(secretStepText(secret));
    const isShared = steps.some(({ action }) => action === 'press') && (await lookups.sharesName(snap.app));
    const batch = JSON.stringify(toBatchEntries(steps, id, snap.app, isShared ? snap.window : undefined));
    if (batch.length > LONGEST_BATCH)
      throw new Error(
        mt(
          `一次最多 ${STEP_LIMITS.steps} 步，合起来也太长了：拆成几次发`,
          `At most ${STEP_LIMITS.steps} steps per call, and these are too long together: split them into several calls`,
        ),
      );

    const signal = sigOf(state, caller);
    const answer = (await sessions.runIn(state, ['batch', batch, '--stop-on-error'], {
      signal,
      timeoutMs: 100_000,
    })) as AdEnvelope<AdBatchData>;
    const result = formatActResult(steps, answer, elementOf);
    const window = snap.window ?? UNKNOWN;
    const actions = steps.map(({ action }) => action);
    views.afterBatch(state, snap.app, window, actions, answer);
    if (observe_after === false || signal.aborted || state.dead || health.isStale()) return result;
    const fresh = await readAfter(state, snap, caller);
    // A menu needs not be in the window's tree.
    if (batchDialog(answer)) views.markDialog(state, snap.app, window);
    return { ...result, text: `${result.text}\n\n${fresh}` };
  }

  return {
    act,

    /**
     * Reads the window again after a card has waited: a ref follows its element, whatever that is called by now. Throws
     * when one of them is not what the user was asked about.
     */
    async sameStill(key: string, snapshot: string, refs: string[], signal?: AbortSignal): Promise<void> {
      const state = keys.state(key);
      const snap = ownedSnap(state, snapIdOf(snapshot));
      const asked = refs.flatMap((ref) => snap.elements.get(ref) ?? []);
      if (asked.length === 0) return;
      const { snapshotId } = await observeIn(
        state,
        { app: snap.app, ...(snap.window && { window_id: snap.window }) },
        signal,
      );
      const now = state.snaps.get(snapshotId)?.elements.values().toArray() ?? [];
      const changed = asked.find((element) => countLike(now, element) < countLike(snap.elements.values(), element));
      if (changed)
        throw new Error(
          mt(
            `等用户同意的时候界面变了（「${changed.name ?? changed.ref}」不在了或改了名字）：什么也没按。重新 desktop_observe 再决定`,
            `The UI changed while the user was asked ("${changed.name ?? changed.ref}" is gone or has another name): nothing was pressed. Run desktop_observe again and decide anew`,
          ),
        );
    },
  };
}
