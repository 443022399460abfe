/*
 * Describes what can be set on each kind of effect node, with range, usual value, unit and curve,
 * and lists the nodes that a new insert can start from. `parametersOf` picks by the node's type
 * and, for filters, dynamics and custom effects, by its kind too. The insert slot uses the result
 * twice: the usual values fill in what a node leaves out, and min and max bound what automation
 * asks for. A name that isn't in the list is ignored there, so leaving a parameter out also shuts
 * out its lane.
 */
import type { AutomatableParam, EffectNode } from '@lumivane/core/music';
import { DYNAMICS_DEFAULTS } from './dynamics.ts';

export type Parameter = Omit<AutomatableParam, 'target'> & { param: string };

/**
 * The three numbers are min, max and usual value, in that order: [20, 20_000, 1000] starts at
 * 1000. A 'log' curve is given only to ranges that begin above 0, since zero has no logarithm.
 */
const param = (
  name: string,
  [zh, en]: [string, string],
  [min, max, standard]: [number, number, number],
  unit: string,
  curve: 'linear' | 'log' = 'linear',
): Parameter => ({ param: name, name: { zh, en }, min, max, default: standard, unit, curve });

const MIX = (standard: number) => param('mix', ['干湿比', 'Mix'], [0, 1, standard], '');

function filterParameters(node: Extract<EffectNode, { type: 'filter' }>): Parameter[] {
  // Only these three kinds use a gain; other kinds get just frequency and Q.
  const shapes = node.kind === 'peak' || node.kind === 'lowShelf' || node.kind === 'highShelf';
  return [
    param('freq', ['频率', 'Frequency'], [20, 20_000, 1000], 'Hz', 'log'),
    param('q', ['Q 值', 'Q'], [0.1, 18, Math.SQRT1_2], '', 'log'),
    ...(shapes ? [param('gainDb', ['增益', 'Gain'], [-24, 24, 0], 'dB')] : []),
  ];
}

function dynamicsParameters({ kind }: Extract<EffectNode, { type: 'dynamics' }>): Parameter[] {
  const { ratio, attackMs, releaseMs } = DYNAMICS_DEFAULTS[kind];
  // A limiter gets three entries, without ratio and attack; the other kinds get five.
  return [
    param('thresholdDb', ['阈值', 'Threshold'], [-60, 0, -18], 'dB'),
    ...(kind === 'limiter' ? [] : [param('ratio', ['压缩比', 'Ratio'], [1, 20, ratio], ':1', 'log')]),
    ...(kind === 'limiter' ? [] : [param('attackMs', ['起音', 'Attack'], [0.1, 200, attackMs], 'ms', 'log')]),
    param('releaseMs', ['释放', 'Release'], [5, 2000, releaseMs], 'ms', 'log'),
    param('makeupDb', ['补偿增益', 'Make-up gain'], [-12, 24, 0], 'dB'),
  ];
}

/** What can be set on an effect, and moved by automation. */
export function parametersOf(node: EffectNode, sampleRate = 48_000): Parameter[] {
  switch (node.type) {
    case 'filter':
      return filterParameters(node);
    case 'dynamics':
      return dynamicsParameters(node);
    case 'delay':
      // The time is counted in samples, so its range depends on the rate: at 48 kHz it ends at
      // 192,000, four seconds, and usually stands at 12,000, a quarter of a second. Feedback ends
      // at 0.95, so that each repeat is quieter than the one before.
      return [
        param('samples', ['延迟时间', 'Time'], [0, 4 * sampleRate, sampleRate / 4], 'samples'),
        param('feedback', ['反馈', 'Feedback'], [0, 0.95, 0], ''),
        MIX(1),
      ];
    case 'reverb':
      return [
        param('seconds', ['混响时间', 'Decay'], [0.1, 20, 2], 's', 'log'),
        param('damping', ['阻尼', 'Damping'], [0, 0.95, 0.4], ''),
        MIX(0.3),
      ];
    case 'bassMono':
      return [param('freq', ['频率', 'Frequency'], [40, 500, 120], 'Hz', 'log')];
    case 'custom':
      if (node.kind === 'tessik.nam')
        return [
          param('inputDb', ['输入', 'Input'], [-24, 24, 0], 'dB'),
          param('outputDb', ['输出', 'Output'], [-24, 24, 0], 'dB'),
        ];
      // A cabinet replaces the dry sound wholly, while other custom kinds are blended in at 0.3.
      return [MIX(node.kind === 'tessik.cabSim' ? 1 : 0.3)];
    // A file may hold effects of a later version.
    default:
      // Type checking fails here when `EffectNode` gains a type without a case above. At run time
      // an unknown type gets an empty list.
      node satisfies never;
      return [];
  }
}

/**
 * Peaks and shelves begin at 0 dB, where they change nothing until their gain is moved.
 */
const filter = (kind: 'highPass' | 'lowPass' | 'peak' | 'lowShelf' | 'highShelf', freq: number): EffectNode => ({
  type: 'filter',
  kind,
  freq,
  ...(kind === 'highPass' || kind === 'lowPass' ? {} : { gainDb: 0 }),
});

/** What a new insert can be. */
export const OFFERED_EFFECTS: { node: EffectNode; name: { zh: string; en: string } }[] = [
  { node: filter('highPass', 80), name: { zh: '高通滤波', en: 'High-pass filter' } },
  { node: filter('lowPass', 12_000), name: { zh: '低通滤波', en: 'Low-pass filter' } },
  { node: filter('peak', 1000), name: { zh: '峰值均衡', en: 'Peak equaliser' } },
  { node: filter('lowShelf', 120), name: { zh: '低频搁架', en: 'Low shelf' } },
  { node: filter('highShelf', 8000), name: { zh: '高频搁架', en: 'High shelf' } },
  { node: { type: 'dynamics', kind: 'compressor', thresholdDb: -18 }, name: { zh: '压缩器', en: 'Compressor' } },
  { node: { type: 'dynamics', kind: 'limiter', thresholdDb: -1 }, name: { zh: '限制器', en: 'Limiter' } },
  { node: { type: 'dynamics', kind: 'gate', thresholdDb: -48 }, name: { zh: '噪声门', en: 'Gate' } },
  { node: { type: 'delay', samples: 18_000, feedback: 0.35, mix: 0.3 }, name: { zh: '延迟', en: 'Delay' } },
  { node: { type: 'bassMono', freq: 120 }, name: { zh: '低频单声道', en: 'Mono bass' } },
  { node: { type: 'reverb', seconds: 2, damping: 0.4, mix: 0.3 }, name: { zh: '混响', en: 'Reverb' } },
  // Their recorded response or trained model is chosen with them.
  {
    node: { type: 'custom', kind: 'hal.convolutionReverb', irPath: '' },
    name: { zh: '卷积混响', en: 'Convolution reverb' },
  },
  { node: { type: 'custom', kind: 'tessik.nam', assetPath: '' }, name: { zh: '吉他箱头', en: 'Guitar amp' } },
  { node: { type: 'custom', kind: 'tessik.cabSim', irPath: '' }, name: { zh: '箱体模拟', en: 'Cabinet' } },
];
