/*
 * Judges calls that look at, start or control other programs, from what a snapshot of their window
 * shows. `classifyDesktopAction` first refuses blocked programs, then hands steps to
 * `classifySteps` and the rest to smaller judges. Steps are each given a level, and the highest
 * level decides the outcome, except that secrets come first and typing into a terminal is judged
 * as a shell command. What the elements looked like goes into the key of a step call, so an answer
 * does not carry over to a changed window.
 */
import { mt } from '@lumivane/core/i18n';
import {
  appBlocked,
  appKey,
  checkSteps,
  type DesktopElement,
  type DesktopPointAt,
  type DesktopStep,
  elementLabel,
  isTerminalApp,
  parseRef,
  type RiskCtx,
  type StepCheck,
  sameApp,
  secretStepText,
  stepLine,
  stepsInWords,
  termCommand,
  validateSteps,
} from '../../desktop/index.ts';
import { hashText } from '../../messages/index.ts';
import { isPrivateHost } from '../addresses.ts';
import { asText } from '../levels.ts';
import { parseShellForGuard } from '../shell/facts.ts';
import { hostsInCommand } from '../shell/hosts.ts';
import {
  actionOf,
  type Classification,
  hostFields,
  type Input,
  IRREVERSIBLE_SENDING,
  type PermAction,
} from './action.ts';
import { floorOfCommand } from './classify.ts';
import { linesAround, type ShownWindow } from './program-around.ts';
import { checksOfButtons, reasonOfSteps } from './program-buttons.ts';
import { fingerprint, impossible, meaningOf, onFloor, reasonText } from './surface.ts';

/** Other programs, as a call there is judged by them. */
export interface DesktopPort {
  /**
   * Null and an empty list are treated alike: the element is then unknown.
   */
  describe(snapshot: string, refs: string[]): DesktopElement[] | null;
  /** The program that was read. */
  snapshotApp(snapshot: string): string | null;
  /**
   * Without a snapshot it is used here only to learn the `bundle` for the check on blocked
   * programs.
   */
  riskCtx(app: string, snapshot?: string): RiskCtx;
  /** All that the snapshot shows. */
  shown(snapshot: string): ShownWindow | null;
  /**
   * Null when no program is known at that point, which then adds no name to the card.
   */
  pointerApp(at: DesktopPointAt): string | null;
}

export type DesktopAct = 'look' | 'launch' | 'act' | 'screenshot' | 'screen' | 'pointer';

const LONGEST_ELEMENT = 80;
const LONGEST_POINT = 160;
/**
 * The ellipsis comes on top, so a clipped text has one character more than `longest`.
 */
const clipped = (text: string, longest: number) => (text.length > longest ? `${text.slice(0, longest)}…` : text);

const invalid = () =>
  impossible('desktop_interact', 'invalid', mt('参数不对，没有执行', 'Not executed: the arguments are not valid'));

const blocked = (reason: string) => impossible('desktop_interact', 'blocked', reason);

const viewOf = (app: string): Classification => ({
  effect: 'desktop_view',
  risk: 'medium',
  family: appKey(app),
  // Who lets it look has not let it click.
  grantKey: `desktop-view:${appKey(app)}`,
  target: { app },
});

function classifyShot({ app, screen, window_id: window }: Input): Classification {
  const view = { effect: 'desktop_view' as const, risk: 'low' as const };
  // The work screen is low and needs no grant key. It is tested before everything else, so an
  // `app` or window given with it changes nothing.
  if (screen === 'work') return { ...view, family: 'screen', target: { element: 'screen work' } };
  const hasScreen = screen != null && screen !== '';
  // A named screen outranks the program, and the program outranks the window. With none of them
  // the main screen is meant.
  if (!hasScreen && app) return viewOf(asText(app));
  if (!hasScreen && window)
    return { ...view, family: 'window', target: { element: `window ${clipped(asText(window), 40)}` } };
  const element = `screen ${hasScreen ? screen : 'main'}`;
  return { effect: 'desktop_view', risk: 'medium', family: 'screen', grantKey: 'desktop:screen', target: { element } };
}

/** 4 for a secret, 3 for money, 2 for access, 1 for what may not be undone. */
function levelOf({ risk, pay, words }: StepCheck): number {
  // Secrets are tested first, so a field that is secret and also concerns payment still gets 4.
  if (risk === 'secret') return 4;
  // Words are interpreted only for risky steps, whereas `pay` raises the level to 3 by itself.
  const meaning = risk === 'risky' ? meaningOf([words]) : undefined;
  if (pay || meaning === 'payment') return 3;
  if (meaning === 'security_setting') return 2;
  return risk === 'risky' ? 1 : 0;
}

const TERMINAL_SAFE = ['type', 'press', 'click', 'focus', 'wait', 'scroll'];

/** Steps that type into a command line run what stands there. */
function classifyTyped(
  steps: readonly DesktopStep[],
  level: number,
  app: string,
  { bundle, platform }: RiskCtx,
  target: NonNullable<Classification['target']>,
): Classification {
  const typed = termCommand(steps);
  const command = typed.command.trim();
  const windows = platform === 'win32';
  const facts = parseShellForGuard(command, windows);
  const hosts = hostsInCommand(command, windows);
  // Opaque means that the command shown may not be all that happens. Besides unreadable text, this
  // covers a program not known as a terminal, steps beyond plain typing and clicking, private
  // hosts and relative writes: `make > out` is opaque, while `make > ~/out` is not on that
  // account.
  const opaque =
    typed.opaque ||
    !command ||
    facts.opaque ||
    !isTerminalApp(app, bundle) ||
    steps.some(({ action }) => !TERMINAL_SAFE.includes(action)) ||
    // Nobody knows in which folder that terminal is.
    facts.writes.some((path) => !/^([/~]|[a-z]:)/i.test(path)) ||
    hosts.some(isPrivateHost);
  // A payment or security level found in the window outranks whatever the command says. Level 4
  // does not reach this point, and level 1 leaves the decision to the command.
  const byLevel = ({ 3: 'payment', 2: 'security_setting' } as const)[level];
  const floor = byLevel ?? floorOfCommand(command, facts.writes, windows);
  return {
    effect: floor ?? 'exec_unsandboxed',
    risk: floor ? 'floor' : 'high',
    family: [...new Set(facts.words)].sort().join('+') || appKey(app),
    target: { ...target, command, segments: facts.segments, ...hostFields(hosts), ...(opaque && { opaque }) },
    ...IRREVERSIBLE_SENDING,
  };
}

function classifySteps(input: Input, desktop: DesktopPort): { classification: Classification; seen: string } {
  const seen = '';
  const snapshot = asText(input.snapshot_id).trim().replace(/^@/, '').split(':')[0]!;
  const checked = validateSteps(input.steps, snapshot);
  const claimed = asText(input.app);
  const owner = desktop.snapshotApp(snapshot);
  // The call must name a program, and it has to agree with the owner of the snapshot where that is
  // known. Otherwise the card could name one program while the steps act in another.
  if (!checked.ok || !claimed || !snapshot || (owner && !sameApp(owner, claimed)))
    return { classification: invalid(), seen };
  const app = owner ?? claimed;
  const { steps } = checked;
  const ctx = desktop.riskCtx(app, snapshot);
  const reason = appBlocked(app, ctx.bundle);
  if (reason) return { classification: blocked(reason), seen };

  const elementOf = (ref: string) => desktop.describe(snapshot, [ref])?.[0];
  const window = desktop.shown(snapshot);
  // The window and the other steps are considered along with each element, so a button is not
  // judged by its name alone.
  const checks = checksOfButtons(window, steps, checkSteps(steps, elementOf, app, ctx), elementOf, ctx);
  const levels = checks.map(levelOf);
  const highest = Math.max(...levels);
  // Text pressed at level 4 is masked, since these lines end up on the card. From level 1 on, the
  // texts are written out in full, so that the owner sees all that is entered.
  const lines = steps.map((step, index) =>
    step.action === 'press' && levels[index] === 4
      ? 'press ***'
      : stepLine(step, step.ref ? elementOf(step.ref) : undefined, { full: highest > 0 }),
  );
  // Left out at level 4, where retelling the steps could reveal the secret.
  const words = highest < 4 && stepsInWords(steps, elementOf, window?.title);
  // The short line shows the first step with the highest level: for levels 0, 3, 1 that is the
  // second step.
  const target = {
    app,
    element: clipped(`${app} · ${lines[levels.indexOf(highest)]}`, LONGEST_ELEMENT),
    steps: lines,
    ...(words && { words }),
  };
  // One print per step, taken from the name, value and states of its element. A step without a ref
  // contributes its empty place, so the order of steps counts as well.
  const facts = steps.map(({ ref }) => {
    const element = ref ? elementOf(ref) : undefined;
    const { role, name, value, states, secure } = element ?? {};
    return fingerprint([ref, role, name, value, states?.join(), secure]);
  });
  const about = linesAround(window, steps, checks, elementOf).flat().join('\n');
  const why = reasonOfSteps(checks);
  // The hash covers only the lines around, not the reason, and ties the answer to what stood
  // there.
  const told = about && {
    about: [...(why ? [reasonText(why)] : []), about].join('\n'),
    around: hashText(about),
  };
  const found = { seen: [...facts, levels.join()].join('\n') };
  const family = appKey(app);
  if (highest === 4) {
    // The owner's consent would change nothing: only people fill in such fields.
    const refusal = secretStepText(levels.indexOf(4));
    return { ...found, classification: { family, target, refusal, ...onFloor('secret') } };
  }
  // Must come after the secrets and before the other levels: a payment in a terminal keeps its
  // effect but also shows the command.
  if (checks.some(({ terminal }) => terminal))
    return { ...found, classification: classifyTyped(steps, highest, app, ctx, target) };
  if (highest === 3) return { ...found, classification: { family, target, ...told, ...onFloor('payment') } };
  if (highest === 2) return { ...found, classification: { family, target, ...told, ...onFloor('security_setting') } };
  if (highest === 1)
    return {
      ...found,
      classification: { effect: 'desktop_commit', risk: 'high', family, target, ...told, ...IRREVERSIBLE_SENDING },
    };
  // Typed text may be sent on by the program, so it counts as leaving the computer; clicks and
  // scrolling at this level do not.
  const types = steps.some(({ action }) => action === 'type' || action === 'set_value');
  // A grant key is given only if the snapshot names its owner. The program that the call merely
  // claims is not enough for a lasting permission.
  return {
    ...found,
    classification: {
      effect: 'desktop_interact',
      risk: 'medium',
      family,
      target,
      leavesComputer: types,
      taintSensitive: types,
      ...(owner && { grantKey: `desktop:${family}` }),
    },
  };
}

function classifyPointer(input: Input, desktop: DesktopPort): Classification {
  const { action = 'click', window_id: window } = input;
  const snapshot = asText(input.snapshot_id).replace(/^@/, '').split(':')[0]!;
  const isDrag = action === 'drag';
  const ends = [
    { ref: input.ref, x: input.x, y: input.y },
    ...(isDrag ? [{ ref: input.to_ref, x: input.to_x, y: input.to_y }] : []),
  ];
  // Each end becomes a program, a label and, where a ref is given, an element. Undefined marks an
  // end that cannot be located.
  const points = ends.map(({ ref: given, x, y }) => {
    if (given == null || given === '') {
      // Both coordinates must be numbers, so `x: 5` alone is invalid.
      if (typeof x !== 'number' || typeof y !== 'number') return undefined;
      const at = { x, y, ...(window ? { window_id: asText(window) } : {}) };
      const place = `${window ? `${window} ` : ''}(${Math.round(x)}, ${Math.round(y)})`;
      return { app: desktop.pointerApp(at), label: place, element: undefined };
    }
    const ref = parseRef(given);
    const own = ref?.snapshot ?? snapshot;
    if (!ref || !own || (snapshot && own !== snapshot)) return undefined;
    const element = desktop.describe(own, [ref.ref])?.[0];
    return { app: desktop.snapshotApp(own), label: elementLabel(ref.ref, element), element };
  });
  // One bad end spoils the whole action, so a drag without a usable destination is refused.
  if (points.some((point) => !point)) return invalid();
  const known = points as NonNullable<(typeof points)[number]>[];
  const apps = [...new Set(known.flatMap(({ app }) => app ?? []))];
  // Both ends of a drag are checked, because dropping something into a blocked program reaches it
  // too.
  const reason = apps.map((app) => appBlocked(app, desktop.riskCtx(app).bundle)).find(Boolean);
  if (reason) return blocked(reason);
  const element = `${apps.join('、')} · ${action} ${known.map(({ label }) => label).join(' → ')}`;
  // Coordinates bring no element and hence no words, so such a click stays `desktop_pointer`.
  const meaning = meaningOf(known.flatMap(({ element: one }) => [one?.name, one?.value]));
  const target = { ...(apps[0] && { app: apps[0], apps }), element: clipped(element, LONGEST_POINT) };
  // The mouse is on the floor whatever it hits, and no grant key is offered. A button that commits
  // to something is counted as a payment.
  return {
    effect: meaning === 'commit' ? 'payment' : (meaning ?? 'desktop_pointer'),
    risk: 'floor',
    family: 'pointer',
    target,
    reversible: false,
  };
}

/** What a call would do in another program, by what its window shows now. */
export function classifyDesktopAction(tool: string, input: Input, act: DesktopAct, desktop: DesktopPort): PermAction {
  const app = asText(input.app).trim();
  const reason = app && appBlocked(app, desktop.riskCtx(app).bundle);
  // This first check goes by the program that the call names. Steps and the mouse are checked
  // again by the program that the snapshot or the point reveals.
  if (reason) return actionOf(tool, input, blocked(reason));
  if (act === 'act') {
    const { classification, seen } = classifySteps(input, desktop);
    // `#el` enters only the input from which the key is made. If a button is renamed, the same
    // steps get a new key and an earlier approval no longer fits.
    return actionOf(tool, { ...input, '#el': seen }, classification);
  }
  // Functions rather than values, so that only the chosen judge runs and asks the port.
  const judged: Record<Exclude<DesktopAct, 'act'>, () => Classification> = {
    look: () => (app ? viewOf(app) : { effect: 'desktop_view', risk: 'low', family: 'apps' }),
    // Uses the same grant key as ordinary steps, for example `desktop:demo`, so a grant for
    // starting a program also covers medium steps in it.
    launch: () => ({ ...viewOf(app), effect: 'desktop_interact', grantKey: `desktop:${appKey(app)}` }),
    screenshot: () => classifyShot(input),
    screen: () => ({
      effect: 'desktop_screen',
      risk: input.action === 'status' ? 'low' : 'medium',
      family: 'screen',
      grantKey: 'desktop:work-screen',
      target: { ...(app && { app }), element: asText(input.action) },
    }),
    pointer: () => classifyPointer(input, desktop),
  };
  return actionOf(tool, input, judged[act]());
}
