/*
 * Builds a chain of master effects from a few settings and swaps it for the one that an earlier
 * run left. Each insert carries the settings in its `record`, and that mark is how the next run
 * finds its own inserts among others. Removal and adding go into one transaction.
 */
import { type Command, type EffectNode, MASTER } from '@lumivane/core/music';
import Type, { type Static } from 'typebox';
import { toolOf } from '../../engine/index.ts';
import { optional, record } from '../schemas.ts';

/**
 * Both the value that callers must send as `tool` and the mark looked for in stored records.
 * Chains already in songs would no longer be found if it changed.
 */
const TOOL = 'master_chain';
const number = (minimum: number, maximum: number) => optional(Type.Number({ minimum, maximum }));

const fields = {
  tool: Type.Literal(TOOL),
  bassMonoBelowHz: Type.Number({ minimum: 0, maximum: 500 }),
  bassMonoSlopeDbPerOct: optional(Type.Union([Type.Literal(12), Type.Literal(24)])),
  glue: Type.Boolean(),
  glueThresholdDb: number(-60, 0),
  glueRatio: number(1, 20),
  glueAttackMs: number(0, 200),
  glueReleaseMs: number(5, 2000),
  ceilingDb: Type.Number({ minimum: -24, maximum: 0 }),
  inputGainDb: number(-24, 24),
};
const settings = record(fields);

/** The effects in their order; the limiter is always there, and last. */
function nodesOf(chain: Static<typeof settings>): EffectNode[] {
  // Defaults fill in only the effects. The stored record keeps the settings as they were given.
  const { inputGainDb = 0, bassMonoBelowHz: freq, bassMonoSlopeDbPerOct: slopeDbPerOct = 24, glue, ceilingDb } = chain;
  const { glueThresholdDb = -16, glueRatio = 2, glueAttackMs = 30, glueReleaseMs = 150 } = chain;
  const nodes: (EffectNode | false)[] = [
    // With a ratio of 1 it only makes louder.
    inputGainDb !== 0 && { type: 'dynamics', kind: 'compressor', thresholdDb: 0, ratio: 1, makeupDb: inputGainDb },
    freq > 0 && { type: 'bassMono', freq, slopeDbPerOct },
    glue && {
      type: 'dynamics',
      kind: 'compressor',
      thresholdDb: glueThresholdDb,
      ratio: glueRatio,
      attackMs: glueAttackMs,
      releaseMs: glueReleaseMs,
    },
    { type: 'dynamics', kind: 'limiter', thresholdDb: ceilingDb },
  ];
  // Effects that are switched off stand as `false` in the list and drop out here, without changing
  // the order of the rest.
  return nodes.filter((node) => node !== false);
}

export const mixTool = toolOf({
  name: 'tessik_mix_tool',
  category: 'edit',
  description: {
    zh: '在主输出上放一条母带链：低频单声道（bassMonoBelowHz，0 关）、黏合压缩（glue）、限制器（ceilingDb）。再次运行会换掉它自己放的，不动别的效果。',
    en: 'Puts a mastering chain on the master: mono bass (bassMonoBelowHz, 0 for off), glue compression (glue) and a limiter (ceilingDb). Run again, it replaces what it put there, and leaves other effects alone.',
  },
  fields,
  run(song, chain, { actor, label }) {
    // A function, because it is needed twice: before the transaction to find the old inserts, and
    // after it to return the new state.
    const insertsOf = () => song.tables.strips[MASTER].inserts ?? [];
    const ours = insertsOf().filter((insert) => insert.record?.tool === TOOL);
    // Old inserts go first, by id, then the new ones are added. Every new insert gets its own copy
    // of the settings, including `tool`, so the whole chain can be recognized later.
    const commands: Command[] = [
      ...ours.map(({ id }) => ({ cmd: 'removeInsert', stripId: MASTER, insertId: id }) as const),
      ...nodesOf(chain).map(
        (node) => ({ cmd: 'addInsert', stripId: MASTER, insert: { node, record: { ...chain } } }) as const,
      ),
    ];
    song.transact(commands, { actor, label });
    return { ok: true, inserts: insertsOf() };
  },
});
