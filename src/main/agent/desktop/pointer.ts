/*
 * Carries out one action of the real mouse once all that stands before it has passed. The targets
 * are resolved first, since the programs, the wording of the cards and the judgement of risk all
 * derive from them. Then come the refusals that need no user, the cards, the lease of the mouse,
 * and a second look at the place if that took noticeable time. Each step stops the rest by
 * throwing, so their order decides what the user is asked in vain.
 */
import {
  appKey,
  type DesktopPointerOpts,
  elementLabel,
  isRiskyEl,
  type PointerAction,
  type PointerTarget,
  pointerInWords,
  STEP_LIMITS,
  terminalPointerRisky,
} from '@lumivane/ai/desktop';
import type { PermCall } from '@lumivane/ai/guard';
import { tx } from '@lumivane/core/i18n';
import type { Core } from '../../desktop/index.ts';
import type { Permits } from './permit.ts';

const PRESSES: PointerAction[] = ['click', 'double_click', 'drag'];
/** Milliseconds; a card that was answered sooner has changed nothing. */
const NOTICEABLE = 300;

const joined = (apps: readonly string[]): string => apps.join(tx('、'));

/**
 * One program may come under several spellings; those with the same `appKey` count once, under the
 * spelling met first and in the order of the targets.
 */
function distinctApps(targets: readonly PointerTarget[]): string[] {
  const byKey = new Map<string, string>();
  for (const { app } of targets) if (!byKey.has(appKey(app))) byKey.set(appKey(app), app);
  return [...byKey.values()];
}

/** What a real mouse action does, in a line. */
export function describePointer(
  { action }: Pick<DesktopPointerOpts, 'action'>,
  targets: readonly PointerTarget[],
  apps: readonly string[],
): string {
  const places = targets.map(({ ref, element, label }) =>
    ref ? elementLabel(ref, element, STEP_LIMITS.value) : label,
  );
  const place = places.join(' → ');
  // Labels come from the screen and may hold line breaks or runs of blanks, which are folded so
  // that the description stays one line.
  return `${tx('在「{app}」里', { app: joined(apps) })} ${action} ${place}`.replace(/\s+/g, ' ').trim();
}

/** Asks for the programs, for what may not be undone, and last for the mouse itself; then acts. */
export async function usePointer(
  core: Core,
  sid: string,
  options: DesktopPointerOpts,
  { denied, permits }: { denied(call: PermCall): void; permits: Permits },
  signal?: AbortSignal,
): Promise<string> {
  const tool = 'desktop_pointer';
  const { action } = options;
  const targets = await core.pointerTargets(sid, options, signal);
  const apps = distinctApps(targets);
  // Every program is put to `denied` before the first card, so a drag from an allowed program to a
  // denied one fails without a question.
  for (const app of apps) denied({ tool, input: { ...options, app } });
  core.lease.refuseBorrowing(sid);
  const exactly = describePointer(options, targets, apps);
  const text = [pointerInWords(options, targets), exactly].filter(Boolean).join('\n');
  const asked = Date.now();
  for (const app of apps) await permits.permitApp(tool, app, text, signal);

  // For a drag the second target, index 1, is where it is dropped, and the terminal check is told
  // so.
  const commanded = targets.filter(({ app, element }, index) => {
    const { bundle, platform } = core.riskCtx(sid, app);
    return terminalPointerRisky(app, bundle, action, element, action === 'drag' && index === 1, platform);
  });
  // A `ref` whose element is gone counts as risky, as nothing tells what it would press.
  const isNamed = targets.some(({ ref, element }) => ref && (!element || isRiskyEl(element)));
  // An `accessible` that is undefined still counts as blind; only an explicit `false` takes the
  // target out.
  const isBlind = PRESSES.includes(action) && targets.some(({ ref, accessible }) => !ref && accessible !== false);
  // At most one of these two cards is shown, the terminal's first. If a named and a blind target
  // come together, the reason `blind` is left out.
  if (commanded.length > 0) await permits.permitTerminal(tool, joined(distinctApps(commanded)), [], text, signal);
  else if (isNamed || isBlind)
    await permits.permitRisky(tool, joined(apps), text, isNamed ? undefined : 'blind', signal);

  await core.lease.ensureLease(sid, {
    who: 'Zarize',
    reason: text,
    ask: (seconds, what) => permits.lendMouse(tool, seconds, what, signal),
    ...(signal && { signal }),
  });
  // Time spent on all cards and on the lease counts together: after 120 ms the action goes
  // straight on, after 2000 ms the place is checked again, as the screen may have changed
  // meanwhile.
  if (Date.now() - asked > NOTICEABLE) await core.samePlace(sid, options, signal);
  return core.pointer(sid, options, signal, apps);
}
