/*
 * Translates between the effects directly in front of a strip's first reverb and three plain
 * settings. Reading and writing both start from the same block, which reaches back from the reverb
 * as far as effects fit one of its three places. Reading turns nodes into numbers, with the tool's
 * own record going first. Writing compares the wanted nodes with the present ones and returns
 * commands; the inserts themselves stay untouched.
 */
import type { Command, EffectNode, Insert } from '@lumivane/core/music';

/** Zero is off. */
export interface ReverbParams {
  preDelayMs: number;
  lowCutHz: number;
  highCutHz: number;
}

export const REVERB_RANGES = {
  preDelayMs: { min: 0, max: 500 },
  lowCutHz: { min: 20, max: 2000 },
  highCutHz: { min: 500, max: 20_000 },
};

interface Block {
  /** The first insert of the pre-chain, and the reverb itself. */
  from: number;
  /**
   * Equals `from` when nothing in front of the reverb belongs to it.
   */
  conv: number;
}

const isReverb = ({ node }: Insert) =>
  node.type === 'reverb' || (node.type === 'custom' && node.kind === 'hal.convolutionReverb');

/** Which of the three places in front of a reverb an effect can have. An echo is none of them. */
function slotOf({ node }: Insert): number {
  // A missing mix counts as 1, fully wet.
  if (node.type === 'delay') return !node.feedback && (node.mix ?? 1) === 1 ? 0 : -1;
  // The filler takes index 0, the delay's place, so a high-pass gives 1, a low-pass 2 and other
  // kinds -1.
  return node.type === 'filter' ? ['', 'highPass', 'lowPass'].indexOf(node.kind) : -1;
}

export function findReverbBlock(inserts: readonly Insert[]): Block | undefined {
  const conv = inserts.findIndex(isReverb);
  if (conv < 0) return undefined;
  let from = conv;
  while (from > 0 && slotOf(inserts[from - 1]) >= 0) from--;
  return { from, conv };
}

const tenths = (value: number) => Math.round(value * 10) / 10;

export function readReverbParams(inserts: readonly Insert[], sampleRate = 48_000): ReverbParams {
  const params = { preDelayMs: 0, lowCutHz: 0, highCutHz: 0 };
  const block = findReverbBlock(inserts);
  if (!block) return params;
  for (const { node } of inserts.slice(block.from, block.conv)) {
    if (node.type === 'delay') params.preDelayMs = tenths(((node.samples ?? 0) / sampleRate) * 1000);
    if (node.type === 'filter') params[node.kind === 'highPass' ? 'lowCutHz' : 'highCutHz'] = node.freq ?? 0;
  }
  const record = inserts.slice(block.from, block.conv + 1).find((insert) => insert.record?.tool === 'reverb')?.record;
  if (!record) return params;
  const told = (field: string, otherwise: number) =>
    typeof record[field] === 'number' ? (record[field] as number) : otherwise;
  // A record that lacks a cut means 0 even with such a filter in the chain; only the pre-delay
  // falls back to the node.
  return {
    preDelayMs: told('preDelayMs', params.preDelayMs),
    lowCutHz: told('lowCutHz', 0),
    highCutHz: told('highCutHz', 0),
  };
}

/**
 * The position in this array is the slot number of `slotOf`, so both must keep the same order.
 */
const wantedNodes = ({ preDelayMs, lowCutHz, highCutHz }: ReverbParams, sampleRate: number): (EffectNode | null)[] => [
  preDelayMs > 0 ? { type: 'delay', samples: Math.round((preDelayMs * sampleRate) / 1000) } : null,
  lowCutHz > 0 ? { type: 'filter', kind: 'highPass', freq: lowCutHz } : null,
  highCutHz > 0 ? { type: 'filter', kind: 'lowPass', freq: highCutHz } : null,
];

/** What makes the effects in front of a reverb those that are wanted; nothing when they are. */
export function reverbSlotCommands(
  stripId: string,
  inserts: readonly Insert[],
  wanted: ReverbParams,
  sampleRate = 48_000,
): Command[] {
  const block = findReverbBlock(inserts);
  if (!block) return [];
  const nodes = wantedNodes(wanted, sampleRate);
  const chain = inserts.slice(block.from, block.conv);
  const remove = ({ id }: Insert): Command => ({ cmd: 'removeInsert', stripId, insertId: id });
  const add = (node: EffectNode, index: number): Command => ({ cmd: 'addInsert', stripId, index, insert: { node } });
  const slots = chain.map(slotOf);
  // Slots must rise strictly. `[1, 0]` or `[0, 0]` cannot be mended in place, so the whole block
  // is built anew.
  if (slots.some((slot, index) => index > 0 && slot <= slots[index - 1])) {
    const wantedOnes = nodes.flatMap((node) => node ?? []);
    return [...chain.toReversed().map(remove), ...wantedOnes.map((node, index) => add(node, block.from + index))];
  }
  // Where the next node belongs once the earlier commands have run: kept and added nodes move it
  // on, removed ones do not.
  let index = block.from;
  return nodes.flatMap((node, slot): Command[] => {
    // A slot that is not there gives index -1, and so undefined.
    const present = chain[slots.indexOf(slot)];
    if (present && !node) return [remove(present)];
    if (!node) return [];
    if (!present) return [add(node, index++)];
    index++;
    // Compares the text, so key order and extra fields count as a difference too.
    if (JSON.stringify(present.node) === JSON.stringify(node)) return [];
    return [{ cmd: 'updateInsert', stripId, insertId: present.id, node }];
  });
}

export const reverbFits = (params: ReverbParams): boolean =>
  Object.entries(REVERB_RANGES).every(([field, { min, max }]) => {
    const value = params[field as keyof ReverbParams];
    // Zero passes though it lies below each minimum, because it means off.
    return value === 0 || (value >= min && value <= max);
  });
