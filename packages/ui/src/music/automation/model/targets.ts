/*
 * Translates between lane keys, such as `strip.pan`, and the targets they name, and derives from a
 * target its label, group and value range. automationTargets builds candidate keys, parses each
 * one back and labels it, so a key that parseLaneKey refuses is never offered. laneSpecOf gives
 * the range, along with the function that brings a value into it. The tables of names serve as
 * lists too: their keys decide what is valid or offered, and in which order. Nothing here keeps
 * state between calls.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type {
  AutomatableParam,
  AutomationTarget,
  EffectNode,
  Insert,
  StripParam,
  TrackKind,
} from '@lumivane/core/music';
import { ampInsertLabel } from '../../singers/index.ts';

/**
 * Labels are functions, so tx runs when a label is needed and not once at import. The order of the
 * keys is the order in which an instrument is offered them.
 */
const CONTROLLERS: Record<string, () => string> = {
  sustain: () => tx('延音踏板'),
  pitch_bend: () => tx('弯音'),
  mod_wheel: () => tx('调制轮'),
  cc11: () => tx('表情'),
  aftertouch: () => tx('触后'),
};
/**
 * One to three digits after a small `cc`: cc7 and cc127 match, cc1234 and CC7 don't.
 */
const FURTHER_CONTROLLER = /^cc\d{1,3}$/;
const isController = (key: string) => key in CONTROLLERS || FURTHER_CONTROLLER.test(key);

/**
 * A new strip parameter needs only an entry here to be parsed, labelled and offered; its range
 * comes from rangeOf.
 */
const STRIP_PARAMS: Record<StripParam, () => string> = {
  fader_db: () => tx('音量'),
  pan: () => tx('声像'),
  mute: () => tx('静音'),
};

const SENDS: Record<'send' | 'sendPan' | 'sendMute', () => string> = {
  send: () => tx('发送电平'),
  sendPan: () => tx('发送声像'),
  sendMute: () => tx('发送静音'),
};

/**
 * A parameter without an entry can still have a lane; targetLabel then shows its bare name.
 */
const EXPRESSIONS: Record<string, () => string> = {
  pitch: () => tx('音高'),
  pitch_abs: () => tx('绝对音高'),
  loudness: () => tx('响度'),
  tension: () => tx('张力'),
  breathiness: () => tx('气声'),
  voicing: () => tx('发声'),
  gender: () => tx('性别'),
  intonation: () => tx('语调'),
};
const ALWAYS_OFFERED = ['pitch', 'loudness', 'tension', 'breathiness', 'voicing', 'gender'];
/**
 * Left out of the list until the track has such a lane, so that an existing one stays reachable.
 */
const OFFERED_WITH_LANE = ['pitch_abs'];

/**
 * Splits at the first dot and wants text on both sides: `bus.2` gives bus and 2, while `.gain` and
 * `send.` give null.
 */
function splitOnce(text: string): [string, string] | null {
  const dot = text.indexOf('.');
  return dot > 0 && dot < text.length - 1 ? [text.slice(0, dot), text.slice(dot + 1)] : null;
}

/** The target that a lane key names, relative to its owner: a strip or a track. */
export function parseLaneKey(owner: string, key: string): AutomationTarget | undefined {
  // Controller keys have no prefix, so they must be taken before the split, which would refuse
  // them.
  if (isController(key)) return { kind: 'controller', trackId: owner, controller: key };
  // A key that can't be split becomes two empty strings, which match no kind and end in undefined.
  const [kind, rest] = splitOnce(key) ?? ['', ''];
  if (kind === 'strip') return rest in STRIP_PARAMS ? { kind, stripId: owner, param: rest as StripParam } : undefined;
  // The rest is taken whole, so `send.bus.2` names the bus `bus.2`.
  if (kind === 'send' || kind === 'sendPan' || kind === 'sendMute') return { kind, stripId: owner, bus: rest };
  if (kind === 'expr') return { kind: 'expression', trackId: owner, param: rest };
  // Splits a second time, into insert id and parameter. An insert id must therefore have no dot,
  // or its key would be read back with the wrong id.
  const insert = kind === 'insert' && splitOnce(rest);
  return insert ? { kind: 'insert', stripId: owner, insertId: insert[0], param: insert[1] } : undefined;
}

/**
 * The inverse of parseLaneKey without the owner; the two must change together, or existing keys no
 * longer find their lanes.
 */
export function laneKeyOf(target: AutomationTarget): string {
  switch (target.kind) {
    case 'controller':
      return target.controller;
    case 'strip':
      return `strip.${target.param}`;
    case 'expression':
      return `expr.${target.param}`;
    case 'insert':
      return `insert.${target.insertId}.${target.param}`;
    default:
      return `${target.kind}.${target.bus}`;
  }
}

export const laneOwnerOf = (target: AutomationTarget): string =>
  'stripId' in target ? target.stripId : target.trackId;

/** How a lane maps its height to values. */
export interface LaneSpec {
  min: number;
  max: number;
  /** Only 0 and 1. */
  toggle: boolean;
  /** What new points get. */
  interp: 'step' | 'linear' | 'smooth';
  unit: string;
  default: number;
  /** Kept inside the range, and to whole steps where the values have them. */
  normalize(value: number): number;
}

export interface TargetEntry {
  key: string;
  group: TargetGroup;
  label: string;
  disabled?: true;
  /** Why it is disabled. */
  why?: string;
  param?: AutomatableParam;
}

/**
 * The order here is the order of the groups in the list that automationTargets returns.
 */
const GROUPS = ['strip', 'expression', 'controller', 'send', 'insert'] as const;
export type TargetGroup = (typeof GROUPS)[number];

export const groupLabel = (group: TargetGroup): string =>
  ({ strip: tx('混音'), expression: tx('演唱'), controller: tx('控制器'), send: tx('发送⟨混音⟩'), insert: tx('效果') })[
    group
  ];

/**
 * A send's level, pan and mute are three kinds of target but are shown in one group.
 */
export const groupOf = (target: AutomationTarget): TargetGroup =>
  target.kind === 'sendPan' || target.kind === 'sendMute' ? 'send' : target.kind;

export interface TargetNames {
  busName(id: string): string;
  inserts: readonly Insert[];
  /** The insert's or controller's entry in the engine's list. */
  param?: AutomatableParam;
}

const EFFECT_NAMES: Record<EffectNode['type'], () => string> = {
  filter: () => tx('滤波'),
  delay: () => tx('延迟'),
  dynamics: () => tx('动态'),
  reverb: () => tx('混响'),
  bassMono: () => tx('低频单声道'),
  custom: () => tx('脉冲响应'),
};

export function targetLabel(target: AutomationTarget, { busName, inserts, param }: TargetNames): string {
  const name = param && translated(param.name);
  switch (target.kind) {
    case 'strip':
      return STRIP_PARAMS[target.param]();
    case 'controller':
      // The fixed name comes before the engine's; without either, cc74 is shown as CC74.
      return CONTROLLERS[target.controller]?.() ?? name ?? target.controller.toUpperCase();
    case 'expression':
      return EXPRESSIONS[target.param]?.() ?? target.param;
    case 'insert': {
      const insert = inserts.find(({ id }) => id === target.insertId);
      // An insert that isn't in the list has no known name, and its id stands in for it.
      const known = insert && (ampInsertLabel(insert.node, insert.record) ?? EFFECT_NAMES[insert.node.type]());
      const effect = known ?? target.insertId;
      return `${effect} · ${name ?? target.param}`;
    }
    default:
      return `${SENDS[target.kind]()} · ${busName(target.bus)}`;
  }
}

/** The parameters of an effect that a lane can move, for engines that don't list them. */
const movable = (node: EffectNode): string[] =>
  Object.entries(node).flatMap(([field, value]) => (typeof value === 'number' ? field : []));

export interface TargetsInput {
  kind: TrackKind;
  /** Bus ids. */
  sends: readonly string[];
  busName(id: string): string;
  /** What the engine lists for the strip; none while it has not answered. */
  auto: readonly AutomatableParam[] | null;
  inserts: readonly Insert[];
  /** What the voice can do, by expression parameter. */
  caps?: { params?: Record<string, boolean> } | null;
  capsNote?: string;
  /** Keys that already have a lane. */
  has: ReadonlySet<string>;
  /** Some notes of the vocal track are rapped. */
  rap?: boolean;
}

/** Everything of a track or strip that a lane can move, in groups. */
export function automationTargets(input: TargetsInput): TargetEntry[] {
  const { kind, sends, busName, auto, inserts, caps, capsNote, has, rap = false } = input;
  // A map keeps the order of insertion, and add leaves a key alone once it is there, so the first
  // source to name a target wins.
  const entries = new Map<string, TargetEntry>();
  const add = (key: string, more: Pick<TargetEntry, 'disabled' | 'why' | 'param'> = {}) => {
    // The owner is a placeholder: neither the key, the group nor the label depends on it.
    const target = parseLaneKey('_', key);
    if (!target || entries.has(key)) return;
    const label = targetLabel(target, { busName, inserts, param: more.param });
    entries.set(key, { key, group: groupOf(target), label, ...more });
  };
  for (const param of Object.keys(STRIP_PARAMS)) add(`strip.${param}`);
  for (const bus of sends) for (const send of Object.keys(SENDS)) add(`${send}.${bus}`);
  // The engine's strip and send entries are passed over, as the loops above have already added
  // those targets.
  for (const param of auto ?? [])
    if (param.target.kind === 'insert' || param.target.kind === 'controller') add(laneKeyOf(param.target), { param });
  // Null means no answer yet, so the numeric fields of the effects stand in. An empty list is an
  // answer and adds nothing.
  if (!auto) for (const { id, node } of inserts) for (const param of movable(node)) add(`insert.${id}.${param}`);
  // One controller from the engine is enough to keep out the whole default set. This has to be
  // asked after the engine's list was added.
  const listed = [...entries.values()].some(({ group }) => group === 'controller');
  if (kind === 'instrument' && !listed) for (const controller of Object.keys(CONTROLLERS)) add(controller);
  if (kind === 'vocal') {
    // Only an explicit false disables an entry. While the capabilities are unknown, everything
    // here can be chosen.
    for (const param of ALWAYS_OFFERED)
      add(`expr.${param}`, caps?.params?.[param] === false ? { disabled: true, why: capsNote } : {});
    if (rap || has.has('expr.intonation')) add('expr.intonation');
    for (const param of OFFERED_WITH_LANE) if (has.has(`expr.${param}`)) add(`expr.${param}`);
  }
  // The sort is stable, so inside a group the order of adding remains; sends were added before
  // controllers but end up after them.
  return [...entries.values()].sort((a, b) => GROUPS.indexOf(a.group) - GROUPS.indexOf(b.group));
}

/**
 * A step of 0 means that values are continuous.
 */
const range = (
  min: number,
  max: number,
  unit: string,
  start: number,
  step = 0,
): Omit<LaneSpec, 'normalize'> & { step: number } => ({
  min,
  max,
  unit,
  default: start,
  step,
  toggle: false,
  interp: 'linear',
});

const TOGGLE = { ...range(0, 1, '', 0, 1), toggle: true, interp: 'step' as const };

function rangeOf(target: AutomationTarget, param?: AutomatableParam) {
  // The engine's range goes before all built-in ones. It has no step, so its values are clamped
  // but not rounded.
  if (param) return range(param.min, param.max, param.unit, param.default);
  if (target.kind === 'sendMute' || (target.kind === 'strip' && target.param === 'mute')) return TOGGLE;
  if (target.kind === 'sendPan' || (target.kind === 'strip' && target.param === 'pan')) return range(-1, 1, '', 0);
  if (target.kind === 'strip') return range(-72, 12, 'dB', 0);
  if (target.kind === 'send') return range(-72, 12, 'dB', -12);
  if (target.kind === 'controller') {
    // A step as wide as the range leaves two values: 63 becomes 0 and 64 becomes 127.
    if (target.controller === 'sustain') return { ...range(0, 127, '', 0, 127), interp: 'step' as const };
    if (target.controller === 'pitch_bend') return range(-8192, 8191, '', 0, 1);
    return range(0, 127, '', 0, 1);
  }
  if (target.kind === 'expression' && target.param === 'pitch') return range(-2400, 2400, '¢', 0);
  if (target.kind === 'expression' && target.param === 'pitch_abs') return range(0, 12_700, '¢', 6000);
  return range(-1, 1, '', 0);
}

export function laneSpecOf(target: AutomationTarget, param?: AutomatableParam): LaneSpec {
  // The step stays behind in the closure of normalize and is not part of the returned spec.
  const { step, ...spec } = rangeOf(target, param);
  const { min, max, toggle } = spec;
  return {
    ...spec,
    normalize(value) {
      // Clamping comes first, so rounding starts from a value inside the range: 200 on cc11
      // becomes 127.
      const inside = Math.min(Math.max(value, min), max);
      if (toggle) return inside >= 0.5 ? 1 : 0;
      // Steps are counted from min, not from 0, so min itself can always be reached.
      return step > 0 ? min + Math.round((inside - min) / step) * step : inside;
    },
  };
}
