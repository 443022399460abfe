import type { EffectNode } from '@lumivane/core/music';
import { Amp, type StoredAmp } from './amp/index.ts';
import { BassMono } from './bass-mono.ts';
import { Convolution } from './convolution.ts';
import { Delay } from './delay.ts';
import { DYNAMICS_DEFAULTS, Dynamics } from './dynamics.ts';
import type { Effect } from './effect.ts';
import { Filter } from './filter.ts';
import { Limiter, lookahead } from './limiter.ts';
import { Reverb } from './reverb.ts';

export { type StoredAmp, storedAmp, UnreadableAmp } from './amp/index.ts';
export { levelled } from './convolution.ts';
export { arrive, BLOCK, type Effect, fadeStep, glide } from './effect.ts';
export { OFFERED_EFFECTS, parametersOf } from './parameters.ts';
export { StateVariable } from './state-variable.ts';

/** A recorded response, at the song's sample rate. */
export type Response = [left: Float32Array, right: Float32Array];

/** By how many frames an effect is late. Only where all sound comes through may one be: there all is late together. */
export const latencyOf = (node: EffectNode, sampleRate: number, isMaster: boolean): number =>
  isMaster && node.type === 'dynamics' && node.kind === 'limiter' ? lookahead(sampleRate) : 0;

/** Undefined while the response of a convolution or the model of an amp is missing, and for effects of a later version. */
export function createEffect(
  node: EffectNode,
  sampleRate: number,
  { response, amp, isMaster = false }: { response?: Response; amp?: StoredAmp; isMaster?: boolean } = {},
): Effect | undefined {
  switch (node.type) {
    case 'filter':
      return new Filter(node, sampleRate);
    case 'delay':
      return new Delay(node, sampleRate);
    case 'dynamics':
      return node.kind === 'limiter'
        ? new Limiter(node, sampleRate, DYNAMICS_DEFAULTS.limiter.releaseMs, isMaster)
        : new Dynamics(node, sampleRate);
    case 'reverb':
      return new Reverb(node, sampleRate);
    case 'bassMono':
      return new BassMono(node, sampleRate);
    case 'custom':
      if (node.kind === 'tessik.nam') return amp && new Amp(amp, node, sampleRate);
      return (
        response && new Convolution(...response, node.mix ?? (node.kind === 'tessik.cabSim' ? 1 : 0.3), sampleRate)
      );
    default:
      node satisfies never;
      return undefined;
  }
}
