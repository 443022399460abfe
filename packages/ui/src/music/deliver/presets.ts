/*
 * Supplies the delivery presets as a table and puts their contents into short display texts.
 * presetSpecs joins loudness, peak and outputs into one line, with outputText describing each
 * output. Values that are not set drop out of the line, except the loudness target, whose absence
 * is spelled out.
 */
import { decimalText, translated, tx } from '@lumivane/core/i18n';
import { DELIVERY_PRESETS, type DeliveryOutput, type DeliveryPreset } from '@lumivane/core/music';

export interface PresetTable {
  presets: readonly DeliveryPreset[];
  platforms: { id: string; name: string; verified: boolean; note: string }[];
  sources: Record<string, { title: string; url: string; checkedAt: string }>;
}

/** Neutral presets only: the figures of platforms change, and none has a checked source. */
export function presetTable(): PresetTable {
  // The text is translated on each call, so a new table follows the current language.
  const note = tx('它们的响度要求会变，这里没有核对过。请查平台自己的说明，把数字填进“响度目标”。');
  const platforms = [
    { id: 'streaming', name: tx('音乐流媒体'), verified: false, note },
    { id: 'video', name: tx('视频网站'), verified: false, note },
    { id: 'broadcast', name: tx('广播电视'), verified: false, note },
  ];
  return { presets: DELIVERY_PRESETS, platforms, sources: {} };
}

export const presetName = ({ name }: DeliveryPreset): string => translated(name);

/**
 * The set removes repeated formats and keeps the order of first appearance; without a preset the
 * list is empty.
 */
export const presetFormats = (preset: DeliveryPreset | undefined): string[] => [
  ...new Set(preset?.outputs.map(({ format }) => format)),
];

const depthText = (depth: NonNullable<DeliveryOutput['bitDepth']>) => (depth === '32f' ? '32' : String(depth));

function outputText({ format, bitDepth, bitRateKbps, sampleRate }: DeliveryOutput): string {
  // Missing, null or zero values are filtered out: a 16 bit wav without a rate reads "WAV 16 bit".
  return [
    format.toUpperCase(),
    bitDepth && `${depthText(bitDepth)} bit`,
    bitRateKbps && `${bitRateKbps} kbps`,
    sampleRate && `${decimalText(sampleRate / 1000, 1)} kHz`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** What a preset makes, in a line. */
export function presetSpecs({ loudness, outputs }: DeliveryPreset): string {
  const { targetLufs, maxTruePeakDbtp } = loudness;
  // Both figures are compared with undefined, so a loudness or peak of 0 is still shown.
  return [
    targetLufs === undefined ? tx('不设响度目标') : `${decimalText(targetLufs, 1)} LUFS`,
    maxTruePeakDbtp !== undefined && tx('真峰值 ≤ {v}', { v: `${decimalText(maxTruePeakDbtp, 1)} dBTP` }),
    outputs.map(outputText).join(' + '),
  ]
    .filter(Boolean)
    .join(' · ');
}
