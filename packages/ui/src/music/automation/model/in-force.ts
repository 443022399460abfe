import { tx } from '@lumivane/core/i18n';
import { type AutomationTarget, PROJECT_ROW, valueAtTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { musicFrames } from '../../canvas/index.ts';
import { laneIndex } from './lanes.ts';
import { laneKeyOf, laneOwnerOf } from './targets.ts';

/** What a lane says at the playhead, where one is read: it goes before the value that was set by hand. */
function laneValue({ mirror, playhead }: ProjectClient, target: AutomationTarget): number | undefined {
  const owner = laneOwnerOf(target);
  if (mirror.getRow('project', PROJECT_ROW)?.mixer?.strips?.[owner]?.automation === 'off') return undefined;
  const { byOwner, pts } = laneIndex(mirror);
  const lane = byOwner.get(owner)?.get(laneKeyOf(target));
  return !lane || lane.off ? undefined : valueAtTick(pts.get(lane.id) ?? [], playhead.read().tick);
}

interface Held {
  /** The value set by hand, and while a hand is on it the one not stored yet. */
  own: number;
  stored?: number | undefined;
  /** How finely it is shown. */
  step: number;
}

/** What a control shows: the value that automation has at the playhead, and beside it the `own` one, which alone is changed. */
export function useInForce(
  project: ProjectClient,
  target: AutomationTarget,
  { own, stored = own, step }: Held,
): { value: number; own?: number } {
  const key = laneKeyOf(target);
  const owner = laneOwnerOf(target);
  const [automated, setAutomated] = useState<number>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the target is a new object each time
  useEffect(() => {
    const look = () => {
      const now = laneValue(project, target);
      setAutomated(now === undefined ? undefined : Math.round(now / step) * step);
    };
    look();
    const ends = [musicFrames.onFrame(look), project.mirror.subscribe(look)];
    return () => {
      for (const end of ends) end();
    };
  }, [project, owner, key, step]);
  return automated === undefined || own !== stored ? { value: own } : { value: automated, own };
}

/** Says a value, and where automation has another than the one set by hand, both. */
export const inForceText = (value: string, own?: string): string =>
  own === undefined ? value : tx('{value}，跟着自动化（手动设的是 {own}）', { value, own });

/** Whether a strip is muted at the playhead, and why if it isn't by hand. */
export function useMuted(project: ProjectClient, stripId: string, mute: boolean): { on: boolean; title: string } {
  const { value, own } = useInForce(project, { kind: 'strip', stripId, param: 'mute' }, { own: Number(mute), step: 1 });
  const textOf = (on: number) => (on >= 0.5 ? tx('开') : tx('关'));
  const title = own === undefined ? tx('静音') : tx('静音') + tx('：') + inForceText(textOf(value), textOf(own));
  return { on: value >= 0.5, title };
}
