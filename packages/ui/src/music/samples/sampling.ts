/*
 * Keeps the sampler's parameters in the store and turns them into arguments for
 * `tessik_quick_sampler`. That tool serves twice: `detectSampler` makes a dry run and writes what
 * it heard into the parameters, and `buildSampler` sends the parameters as they then stand.
 * `setSamplerPoints` passes edits through `clampedParameters`, which keeps start, loop and end in
 * order.
 */
import type { SamplerFacts } from '@lumivane/core/music';
import { runProjectTool } from '../session/index.ts';
import { clamp, type SamplerParameters, type Sampling, useDeliverView } from '../state/index.ts';

const SHORTEST = 0.01;
const SHORTEST_LOOP = 0.005;
/**
 * Four decimals, a tenth of a millisecond: 1.23456 becomes 1.2346.
 */
const round = (value: number) => Math.round(value * 10_000) / 10_000;

/**
 * Number of the newest detection; replies to older ones are dropped.
 */
let detection = 0;

/**
 * Does nothing while there is no sampler, so a late reply cannot bring one back.
 */
export const setSampler = (change: Partial<Sampling>): void =>
  useDeliverView.setState(({ sampler }) => ({ sampler: sampler && { ...sampler, ...change } }));

/** What was heard in the stretch, as parameters. */
function detectedParameters(p: SamplerParameters, facts: SamplerFacts): SamplerParameters {
  const { rootKey, tuneCents, pitchTrack, adsr, loopPoints, cutoffHz } = facts;
  // Without loop points the loop is off and spans the whole stretch. A cutoff that was heard turns
  // the filter on; otherwise the filter stays as it was.
  return {
    ...p,
    rootKey,
    tuneCents: Math.round(tuneCents),
    pitchTrack,
    attack: Math.round(adsr.attack),
    decay: Math.round(adsr.decay),
    sustain: Math.round(adsr.sustain),
    release: Math.round(adsr.release),
    loop: loopPoints ? 'auto' : 'off',
    loopStart: loopPoints?.startSeconds ?? p.start,
    loopEnd: loopPoints?.endSeconds ?? p.end,
    ...(cutoffHz !== undefined && { filter: true, cutoffHz }),
  };
}

/** Listens for the root key, the envelope and where the sound can go round. */
export async function detectSampler(): Promise<void> {
  const { sampler } = useDeliverView.getState();
  if (!sampler) return;
  const attempt = ++detection;
  setSampler({ busy: true, error: null });
  const { clipId, p } = sampler;
  const reply = await runProjectTool(
    'tessik_quick_sampler',
    { clipId, startSeconds: p.start, endSeconds: p.end, loopMode: 'auto', dryRun: true },
    { quiet: true },
  );
  // Read again after the wait: the user may have changed the clip, or parameters that the
  // detection does not set and that must survive.
  const now = useDeliverView.getState().sampler;
  if (attempt !== detection || now?.clipId !== clipId) return;
  const facts = reply && 'adsr' in reply.sampler ? reply.sampler : undefined;
  setSampler(facts ? { busy: false, info: facts, p: detectedParameters(now.p, facts) } : { busy: false });
}

export function clampedParameters(
  { p, range }: Pick<Sampling, 'p' | 'range'>,
  change: Partial<SamplerParameters>,
): SamplerParameters {
  const next = { ...p, ...change };
  // Who moves a loop point wants that point, so "auto" gives way to "points"; a loop that is off
  // stays off.
  if ((change.loopStart !== undefined || change.loopEnd !== undefined) && next.loop === 'auto') next.loop = 'points';
  // The order counts: the start yields to the end, the end to the new start, and the loop is then
  // fitted between both. The loop start stays 0.01 before the end, which leaves room for the
  // shortest loop of 0.005.
  next.start = Math.max(range.start, Math.min(next.start, next.end - SHORTEST));
  next.end = clamp(next.end, next.start + SHORTEST, range.end);
  next.loopStart = clamp(next.loopStart, next.start, next.end - SHORTEST);
  next.loopEnd = clamp(next.loopEnd, next.loopStart + SHORTEST_LOOP, next.end);
  return next;
}

export function setSamplerPoints(change: Partial<SamplerParameters>): void {
  const { sampler } = useDeliverView.getState();
  if (sampler) setSampler({ p: clampedParameters(sampler, change) });
}

/**
 * Loop points, filter, gain, name and track are left out where they say nothing, such as a gain of
 * 0.
 */
export function quickSamplerArgs({ clipId, trackId, p }: Pick<Sampling, 'clipId' | 'trackId' | 'p'>) {
  const name = p.name.trim();
  return {
    clipId,
    startSeconds: round(p.start),
    endSeconds: round(p.end),
    rootKey: Math.round(p.rootKey),
    tuneCents: p.tuneCents,
    pitchTrack: p.pitchTrack,
    oneShot: p.oneShot,
    loopMode: p.oneShot ? 'off' : p.loop,
    attack: p.attack,
    decay: p.decay,
    sustain: p.sustain,
    release: p.release,
    ...(!p.oneShot &&
      p.loop === 'points' && { loopStartSeconds: round(p.loopStart), loopEndSeconds: round(p.loopEnd) }),
    ...(p.filter && { cutoffHz: p.cutoffHz, resonanceDb: p.resonanceDb }),
    ...(p.gainDb !== 0 && { gainDb: p.gainDb }),
    ...(name !== '' && { name }),
    ...(trackId !== undefined && { toTrack: trackId }),
  };
}

export async function buildSampler(): Promise<string | undefined> {
  const { sampler } = useDeliverView.getState();
  if (!sampler) return undefined;
  // Undefined as well when the tool gives no reply.
  return (await runProjectTool('tessik_quick_sampler', quickSamplerArgs(sampler)))?.trackId;
}
