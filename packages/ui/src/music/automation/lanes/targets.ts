/*
 * Answers what a lane can move, which row and points it has, and how its name, resting value and
 * current value read. Lanes are found by owner and key through laneIndex; laneInfo turns such a
 * key into a target and a spec, which restingValue and valueText then work from. What is known of
 * insert parameters comes from the cached list in automatable.ts, so results can grow richer once
 * that list has arrived. Nothing here changes the project.
 */
import { tx } from '@lumivane/core/i18n';
import type { AutomationTarget, ControlPointRow, LaneRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { isRapTrack, knownCapabilities } from '../../singers/index.ts';
import {
  automationTargets,
  groupLabel,
  groupOf,
  type LaneSpec,
  laneIndex,
  laneKeyOf,
  laneOwnerOf,
  laneSpecOf,
  parseLaneKey,
  type TargetEntry,
  targetLabel,
} from '../model/index.ts';
import { cachedAutomatableParams } from './automatable.ts';

/**
 * One shared array, so a lane without points gives the same object on each call and caches keyed
 * by the array, as in placesOf, can find it again.
 */
const NO_POINTS: readonly ControlPointRow[] = [];

export const laneRowOf = ({ mirror }: ProjectClient, owner: string, key: string): LaneRow | undefined =>
  laneIndex(mirror).byOwner.get(owner)?.get(key);

export function pointsOf(project: ProjectClient, owner: string, key: string): readonly ControlPointRow[] {
  const lane = laneRowOf(project, owner, key);
  return (lane && laneIndex(project.mirror).pts.get(lane.id)) ?? NO_POINTS;
}

/**
 * A bus is named by its strip, else by the track of that id, else by the bare id.
 */
const busNameIn =
  ({ mirror }: ProjectClient) =>
  (id: string): string =>
    mirror.getRow('strips', id)?.name ?? mirror.getRow('tracks', id)?.name ?? id;

/** Everything that lanes of a track can move. */
export function targetsOf(project: ProjectClient, owner: string): TargetEntry[] {
  const { mirror } = project;
  const strip = mirror.getRow('strips', owner);
  const caps = knownCapabilities(project, owner);
  return automationTargets({
    kind: mirror.getRow('tracks', owner)?.kind ?? 'audio',
    sends: strip?.sends?.map(({ bus }) => bus) ?? [],
    busName: busNameIn(project),
    auto: cachedAutomatableParams(project, owner),
    inserts: strip?.inserts ?? [],
    caps,
    capsNote: caps?.note,
    rap: isRapTrack(project, owner),
    has: new Set(laneIndex(mirror).byOwner.get(owner)?.keys()),
  });
}

/** Which lane opens when one is added: first what is automated already. */
export function nextLaneKey(project: ProjectClient, owner: string, open: readonly string[]): string {
  // Disabled targets and open lanes are out. Of the rest, the first that has a lane row wins, then
  // simply the first; with nothing left the answer is 'strip.pan', open or not, so the caller must
  // check.
  const rest = targetsOf(project, owner).filter(({ key, disabled }) => !disabled && !open.includes(key));
  const used = laneIndex(project.mirror).byOwner.get(owner);
  return (rest.find(({ key }) => used?.has(key)) ?? rest[0])?.key ?? 'strip.pan';
}

/**
 * Compares keys because targets are objects, and equal ones need not be the same object. Undefined
 * until the list has been heard.
 */
const paramOf = (project: ProjectClient, target: AutomationTarget) =>
  cachedAutomatableParams(project, laneOwnerOf(target))?.find((each) => laneKeyOf(each.target) === laneKeyOf(target));

/** What a lane moves, as people call it in this song. */
export function targetLabelIn(project: ProjectClient, target: AutomationTarget): { group: string; label: string } {
  const inserts = project.mirror.getRow('strips', laneOwnerOf(target))?.inserts ?? [];
  const names = { busName: busNameIn(project), inserts, param: paramOf(project, target) };
  return { group: groupLabel(groupOf(target)), label: targetLabel(target, names) };
}

export interface LaneInfo {
  target: AutomationTarget | undefined;
  spec: LaneSpec;
  name: string;
}

export function laneInfo(project: ProjectClient, owner: string, key: string): LaneInfo {
  const target = parseLaneKey(owner, key);
  // A key that can't be parsed still gets a usable spec, that of pan, and shows the key as its
  // name. The undefined target tells callers that there is nothing to edit.
  if (!target) return { target, spec: laneSpecOf({ kind: 'strip', stripId: owner, param: 'pan' }), name: key };
  const param = target.kind === 'insert' ? paramOf(project, target) : undefined;
  return {
    target,
    spec: laneSpecOf(target, param),
    // The value beside the lane follows the playhead, and has no use for this.
    get name() {
      return targetLabelIn(project, target).label;
    },
  };
}

/** What holds where a lane says nothing. */
export function restingValue({ mirror }: ProjectClient, target: AutomationTarget | undefined, spec: LaneSpec): number {
  // Targets without a strip have no row to look in, so the spec's default stands.
  if (!target || !('stripId' in target)) return spec.default;
  const strip = mirror.getRow('strips', target.stripId);
  if (target.kind === 'strip') {
    // These defaults also serve when the strip has no row at all, which gives 0 for each of the
    // three.
    const { faderDb = 0, pan = 0, mute = false } = strip ?? {};
    return { fader_db: faderDb, pan, mute: Number(mute) }[target.param];
  }
  const send = 'bus' in target ? strip?.sends?.find(({ bus }) => bus === target.bus) : undefined;
  if (target.kind === 'send') return send?.levelDb ?? spec.default;
  if (target.kind === 'sendMute') return Number(send?.mute ?? false);
  if (target.kind !== 'insert') return spec.default;
  // The parameter's name is known only at run time, so the node is read as a plain record, and a
  // value that isn't a number gives way to the default.
  const node = strip?.inserts?.find(({ id }) => id === target.insertId)?.node as Record<string, unknown> | undefined;
  const value = node?.[target.param];
  return typeof value === 'number' ? value : spec.default;
}

export function valueText({ toggle, unit, max }: LaneSpec, value: number): string {
  if (toggle) return value >= 0.5 ? tx('开') : tx('关');
  // With a maximum of 100 or more, 63.7 reads 64; in dB, -3.14 reads -3.1; others get two digits.
  const digits = max >= 100 ? 0 : unit === 'dB' ? 1 : 2;
  // Going back through Number drops trailing zeros, so 0.50 reads 0.5, and the sign of a rounded
  // zero: -0.04 dB reads 0 dB.
  return `${Number(value.toFixed(digits))}${unit && ` ${unit}`}`;
}
