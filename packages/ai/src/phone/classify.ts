import { mt, tx } from '@lumivane/core/i18n';
import { appBlocked, appKey, onOneLine } from '../desktop/index.ts';
import {
  actionOf,
  asText,
  type Classification,
  fingerprint,
  IRREVERSIBLE_SENDING,
  impossible,
  meaningOf,
  onFloor,
  type PermAction,
  reasonOfSteps,
  reasonText,
} from '../guard/index.ts';
import { describePhoneStep } from './screen/index.ts';
import { aboutScreen, type JudgedStep, judge, standingTexts, stepsOf } from './tools/index.ts';
import type { KnownScreen } from './types.ts';

type Input = Record<string, unknown>;

/** The phone, as a call there is judged by it. */
export interface PhoneFacts {
  name: string;
  /** The paired device. What is allowed on one holds for no other. */
  device?: string;
  /** The reading of this number, if it is still the current one. */
  snap(gen: number): KnownScreen | null;
  appName(pkg: string): string | undefined;
}

const LONGEST_LINE = 60;
const LONGEST_TEXT = 40;
const clipped = (text: string, longest: number) => {
  const line = onOneLine(text);
  return line.length > longest ? `${line.slice(0, longest)}…` : line;
};

const invalid = () =>
  impossible('desktop_interact', 'invalid', mt('参数不对，没有执行', 'Not executed: the arguments are not valid'));

const familyOf = (app: string) => `phone:${appKey(app)}`;

const blocked = (app: string, reason: string): Classification => ({
  ...impossible('desktop_interact', familyOf(app), reason),
  target: { app },
});

/** 4 for a secret, 3 for money, 2 for access, 1 for what may not be undone. */
function levelOf({ risk, unknown, secret }: JudgedStep): number {
  if (secret) return 4;
  const meaning = risk.risk === 'risky' ? meaningOf([risk.words]) : undefined;
  if (risk.pay || meaning === 'payment') return 3;
  if (risk.security || meaning === 'security_setting') return 2;
  return risk.risk === 'risky' || unknown ? 1 : 0;
}

const FLOORS = { 4: 'secret', 3: 'payment', 2: 'security_setting' } as const;

function classifySteps(input: Input, phone: PhoneFacts): { classification: Classification; seen: string } {
  const gen = Number(input.snapshot_id);
  const seen = '';
  if (!Number.isFinite(gen) || !Array.isArray(input.steps) || input.steps.length === 0)
    return { classification: invalid(), seen };
  const snap = phone.snap(gen);
  if (!snap?.app) {
    const unknown = { effect: 'desktop_commit', risk: 'high', family: 'phone', target: { app: 'phone' } } as const;
    return { classification: { ...unknown, ...IRREVERSIBLE_SENDING }, seen };
  }
  const app = snap.appName ?? phone.appName(snap.app) ?? snap.app;
  const reason = appBlocked(app, snap.app);
  if (reason) return { classification: blocked(app, reason), seen };

  let judged: JudgedStep[];
  try {
    judged = judge(stepsOf(input.steps), snap, app, snap.screen);
  } catch (error) {
    return { classification: impossible('desktop_interact', 'invalid', (error as Error).message), seen };
  }
  const levels = judged.map(levelOf);
  const level = Math.max(...levels);
  const lines = judged.map(({ step, element }) => clipped(describePhoneStep(step, element), LONGEST_LINE));
  const target = {
    app,
    appId: snap.app,
    element: `${app} · ${lines[levels.indexOf(level)]}`,
    steps: lines,
  };
  const facts = judged.map(({ element }) =>
    fingerprint([element?.i, element?.cls, element?.text, element?.desc, element?.label, element?.id, element?.f]),
  );
  const screen = { snap, size: snap.screen, shared: snap.shared };
  const why = reasonOfSteps(judged.map(({ risk }) => ({ ...risk, words: risk.words ?? '' })));
  const about =
    level > 0 &&
    [why && reasonText(why), aboutScreen(screen, judged), standingTexts(screen, judged)].filter(Boolean).join('\n');
  const common = { family: familyOf(app), target, ...(about && { about }) };
  return { classification: { ...common, ...meaningOfLevel(level, judged, app) }, seen: [...facts, levels].join('\n') };
}

function meaningOfLevel(level: number, judged: JudgedStep[], app: string): Omit<Classification, 'family' | 'target'> {
  if (level === 4 || level === 3 || level === 2) return onFloor(FLOORS[level]);
  if (level === 1) return { effect: 'desktop_commit', risk: 'high', ...IRREVERSIBLE_SENDING };
  const types = judged.some(({ step }) => step.action === 'type');
  return {
    effect: 'desktop_interact',
    risk: 'medium',
    grantKey: familyOf(app),
    leavesComputer: types,
    taintSensitive: types,
  };
}

function classifyApp(tool: string, input: Input): Classification {
  const app = asText(input.app).trim();
  const text = asText(input.text);
  if (!app || (tool === 'phone_share' && !text.trim())) return invalid();
  const reason = appBlocked(app);
  if (reason) return blocked(app, reason);
  const common = {
    effect: 'desktop_interact',
    risk: 'medium',
    family: familyOf(app),
    grantKey: familyOf(app),
  } as const;
  if (tool === 'phone_launch') return { ...common, target: { app } };
  const element = `${app} · ${tx('分享⟨手机⟩')}「${clipped(text, LONGEST_TEXT)}」`;
  return { ...common, target: { app, element }, leavesComputer: true, taintSensitive: true };
}

function classifyClock({ kind, title, start, time, seconds }: Input): Classification {
  const isEvent = kind === 'event';
  if (!isEvent && kind !== 'alarm' && kind !== 'timer') return invalid();
  const app = isEvent ? mt('日历', 'Calendar') : mt('时钟', 'Clock');
  const what = {
    event: `${tx('日程')}「${clipped(asText(title), LONGEST_TEXT)}」 ${clipped(asText(start), LONGEST_TEXT)}`,
    alarm: `${tx('闹钟')} ${clipped(asText(time), LONGEST_TEXT)}`,
    timer: `${tx('计时器')} ${typeof seconds === 'number' ? seconds : 0}s`,
  }[kind];
  const family = isEvent ? 'phone:calendar' : 'phone:clock';
  const target = { app, element: `${isEvent ? tx('日历') : tx('时钟')} · ${what}` };
  return { effect: 'desktop_interact', risk: 'medium', family, grantKey: family, target };
}

/** What a bot's call would do on a phone. The key changes with what stands on the screen. */
export function classifyPhoneAction(tool: string, input: Input, phone: PhoneFacts): PermAction {
  const action = classify(tool, input, phone);
  const { grantKey } = action;
  return grantKey && phone.device ? { ...action, grantKey: `${grantKey}@${phone.device}` } : action;
}

function classify(tool: string, input: Input, phone: PhoneFacts): PermAction {
  if (tool === 'phone_act') {
    const { classification, seen } = classifySteps(input, phone);
    return actionOf(tool, { ...input, '#el': seen }, classification);
  }
  if (tool === 'phone_launch' || tool === 'phone_share') return actionOf(tool, input, classifyApp(tool, input));
  if (tool === 'phone_clock') return actionOf(tool, input, classifyClock(input));
  const element = phone.name;
  // Which apps there are tells nothing of what is in them.
  const risk = tool === 'phone_apps' ? 'low' : 'medium';
  return actionOf(tool, input, {
    effect: 'desktop_view',
    risk,
    family: 'phone',
    target: { element },
    ...(risk === 'medium' && { grantKey: 'phone-view' }),
  });
}
