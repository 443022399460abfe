/*
 * Pins how the effects in front of a reverb read as three numbers, and which commands turn a chain
 * into the wanted one. Each table builds chains from a few shared nodes and passes them through
 * one of the two functions. Commands are shortened to strings first, so one comparison covers
 * kind, place and order.
 */
import type { EffectNode, Insert } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { readReverbParams, reverbSlotCommands } from './reverb-block.ts';

/**
 * At the default rate of 48 000 this is 2400 / 48 000 * 1000 = 50 ms.
 */
const delay: EffectNode = { type: 'delay', samples: 2400 };
const highPass: EffectNode = { type: 'filter', kind: 'highPass', freq: 200 };
const lowPass: EffectNode = { type: 'filter', kind: 'lowPass', freq: 8000 };
const reverb: EffectNode = { type: 'reverb', seconds: 2 };
/**
 * Its feedback and its mix each rule it out as a pre-delay, so the block begins behind it.
 */
const echo: EffectNode = { type: 'delay', samples: 9000, feedback: 0.4, mix: 0.3 };

const chain = (...nodes: EffectNode[]): Insert[] => nodes.map((node, at) => ({ id: `i${at}`, node }));
/**
 * `with` copies the array, and the record lands on the last insert, here the reverb.
 */
const noted = (inserts: Insert[], record: Record<string, unknown>) =>
  inserts.with(-1, { ...inserts.at(-1)!, record: { tool: 'reverb', ...record } });
const params = (preDelayMs: number, lowCutHz: number, highCutHz: number) => ({ preDelayMs, lowCutHz, highCutHz });

test.each([
  ['no reverb', chain(delay, highPass), params(0, 0, 0)],
  ['the nodes before it', chain(delay, highPass, lowPass, reverb), params(50, 200, 8000)],
  ['no echo', chain(echo, highPass, reverb), params(0, 200, 0)],
  ['what the tool noted', noted(chain(delay, highPass, reverb), { highCutHz: 9000 }), params(50, 0, 9000)],
])('reads %s', (_, inserts, expected) => expect(readReverbParams(inserts)).toEqual(expected));

/**
 * `+1 delay` adds at index 1, `-i0` removes and `=i1` updates.
 */
const did = (inserts: Insert[], wanted: ReturnType<typeof params>) =>
  reverbSlotCommands('s', inserts, wanted).map((command) => {
    if (command.cmd === 'addInsert') return `+${command.index} ${command.insert.node.type}`;
    return 'insertId' in command ? `${command.cmd === 'removeInsert' ? '-' : '='}${command.insertId}` : '';
  });

test.each([
  ['the same', chain(delay, highPass, reverb), params(50, 200, 0), []],
  ['no pre-delay', chain(delay, highPass, reverb), params(0, 200, 0), ['-i0']],
  ['all of it behind an echo', chain(echo, reverb), params(50, 200, 8000), ['+1 delay', '+2 filter', '+3 filter']],
  ['another cut', chain(delay, highPass, reverb), params(50, 300, 8000), ['=i1', '+2 filter']],
  ['a sound order', chain(highPass, delay, reverb), params(50, 200, 0), ['-i1', '-i0', '+0 delay', '+1 filter']],
  ['nothing without a reverb', chain(highPass), params(50, 0, 0), []],
])('makes %s', (_, inserts, wanted, expected) => expect(did(inserts, wanted)).toEqual(expected));
