import type { EffectNode } from '@lumivane/core/music';
import { BassMono } from './bass-mono.ts';
import { Convolution } from './convolution.ts';
import { Delay } from './delay.ts';
import { Dynamics } from './dynamics.ts';
import type { Effect } from './effect.ts';
import { Filter } from './filter.ts';
import { Reverb } from './reverb.ts';

export { levelled } from './convolution.ts';
export { BLOCK, type Effect, glide } from './effect.ts';
export { OFFERED_EFFECTS, parametersOf } from './parameters.ts';

/** A recorded response, at the song's sample rate. */
export type Response = [left: Float32Array, right: Float32Array];

/** Undefined while the response of a convolution is missing. */
export function createEffect(node: EffectNode, sampleRate: number, response?: Response): Effect | undefined {
  switch (node.type) {
    case 'filter':
      return new Filter(node, sampleRate);
    case 'delay':
      return new Delay(node, sampleRate);
    case 'dynamics':
      return new Dynamics(node, sampleRate);
    case 'reverb':
      return new Reverb(node, sampleRate);
    case 'bassMono':
      return new BassMono(node, sampleRate);
    case 'custom':
      return (
        response && new Convolution(...response, node.mix ?? (node.kind === 'tessik.cabSim' ? 1 : 0.3), sampleRate)
      );
  }
}
