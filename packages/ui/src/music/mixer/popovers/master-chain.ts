/*
 * Translates between the settings of a master chain and the record that an insert keeps of them.
 * readMasterChain builds a complete set from that record or from the standard values, and
 * masterChainArgs turns a set into arguments without the details of what is off. Both treat a
 * bassMonoBelowHz of 0 as bass mono being off.
 */
import type { Insert } from '@lumivane/core/music';

export interface MasterChain {
  bassMono: boolean;
  bassMonoBelowHz: number;
  bassMonoSlopeDbPerOct: number;
  glue: boolean;
  glueThresholdDb: number;
  glueRatio: number;
  glueAttackMs: number;
  glueReleaseMs: number;
  ceilingDb: number;
  inputGainDb: number;
}

const STANDARD: MasterChain = {
  bassMono: true,
  bassMonoBelowHz: 120,
  bassMonoSlopeDbPerOct: 24,
  glue: true,
  glueThresholdDb: -16,
  glueRatio: 2,
  glueAttackMs: 30,
  glueReleaseMs: 150,
  ceilingDb: -1,
  inputGainDb: 0,
};

/** What is sent of the settings: nothing of what is off. */
export function masterChainArgs(chain: MasterChain): Record<string, unknown> {
  const { bassMono, bassMonoBelowHz, bassMonoSlopeDbPerOct, glue, ceilingDb, inputGainDb } = chain;
  const { glueThresholdDb, glueRatio, glueAttackMs, glueReleaseMs } = chain;
  // With bassMono off and the rest standard, this gives a bassMonoBelowHz of 0 and the four glue
  // values, but no slope and no input gain.
  return {
    tool: 'master_chain',
    bassMonoBelowHz: bassMono ? bassMonoBelowHz : 0,
    glue,
    ceilingDb,
    ...(bassMono && { bassMonoSlopeDbPerOct }),
    ...(glue && { glueThresholdDb, glueRatio, glueAttackMs, glueReleaseMs }),
    ...(inputGainDb !== 0 && { inputGainDb }),
  };
}

/** The settings of the chain that is there, else those to begin with. */
export function readMasterChain(inserts: readonly Insert[]): MasterChain {
  const record = inserts.find((insert) => insert.record?.tool === 'master_chain')?.record;
  if (!record) return STANDARD;
  // Each field falls back by itself when the record lacks it or holds another type.
  const known = Object.entries(STANDARD).map(([field, standard]) => {
    const stored = record[field];
    return [field, typeof stored === typeof standard ? stored : standard];
  });
  const chain: MasterChain = Object.fromEntries(known);
  // The arguments carry no bassMono, so the frequency decides: 80 gives true and stays 80, while 0
  // gives false and 120 to start from.
  const bassMono = chain.bassMonoBelowHz > 0;
  return { ...chain, bassMono, bassMonoBelowHz: chain.bassMonoBelowHz || STANDARD.bassMonoBelowHz };
}
