/*
 * Checks which command stripDelayCommand gives for a list of effects and a wanted number of
 * samples. The inserts get their ids from their places, i0, i1 and so on, so an expected insertId
 * tells which delay was picked.
 */
import type { EffectNode } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { stripDelayCommand } from './strip-delay.ts';

const whole: EffectNode = { type: 'delay', samples: 480 };
const echo: EffectNode = { type: 'delay', samples: 9000, feedback: 0.4, mix: 0.3 };
const reverb: EffectNode = { type: 'reverb', seconds: 2 };
const gate: EffectNode = { type: 'dynamics', kind: 'gate', thresholdDb: -40 };

// In the third row the echo at i0 and the delay before the reverb at i3 must both be passed over
// in favour of i1.
test.each<[string, EffectNode[], number, object | undefined]>([
  ['a new one', [echo], 96, { cmd: 'addInsert', insert: { node: { type: 'delay', samples: 96 } } }],
  ['none', [echo], 0, undefined],
  ['its own', [echo, whole, gate, whole, reverb], 96, { cmd: 'updateInsert', insertId: 'i1' }],
  ['not what a reverb waits for', [whole, reverb], 96, { cmd: 'addInsert' }],
  ['no delay any more', [gate, whole], 0, { cmd: 'removeInsert', insertId: 'i1' }],
])('a strip that comes later changes %s', (_, nodes, samples, expected) => {
  const inserts = nodes.map((node, at) => ({ id: `i${at}`, node }));
  const command = stripDelayCommand({ id: 's', kind: 'track', faderDb: 0, inserts }, samples);
  if (expected) expect(command).toMatchObject(expected);
  else expect(command).toBeUndefined();
});
