/*
 * Builds the argument object for a master export from the delivery settings and the release
 * metadata, leaving out settings that only repeat a default. masterExportArgs finds the chosen
 * preset and hands it to customPreset, which passes each output through customOutput. If that
 * gives null, the preset goes by its id; otherwise the whole changed preset is sent. Blank tags
 * and invalid recording codes are dropped by cleanMetadata on the way. The inputs are copied and
 * never changed, so the same settings can be turned into arguments repeatedly.
 */
import type { DeliveryOutput, DeliveryPreset, ReleaseMetadata } from '@lumivane/core/music';
import type { DeliverySettings, PresetOverrides } from '../state/index.ts';
import { checkIsrc } from './isrc.ts';

const isLossless = ({ format }: DeliveryOutput) => format === 'wav' || format === 'flac';
const finite = (value: number | null | undefined): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

function customOutput(output: DeliveryOutput, { sampleRate, bitDepth: wanted }: PresetOverrides): DeliveryOutput {
  const lossless = isLossless(output);
  const { bitDepth: own, dither: ownDither, ...others } = output;
  // A wanted depth reaches lossless outputs only: with 24 wanted, a 16 bit wav becomes 24, while
  // opus keeps what it had.
  const bitDepth = wanted && lossless ? wanted : own;
  const dither = ownDither ?? (lossless && bitDepth === 16 ? 'tpdf' : undefined);
  // Opus keeps its own sample rate whatever the user chose, and a rate that is missing becomes
  // null.
  return {
    ...others,
    sampleRate: sampleRate && output.format !== 'opus' ? sampleRate : (output.sampleRate ?? null),
    ...(bitDepth !== undefined && { bitDepth }),
    ...(dither !== undefined && { dither }),
  };
}

/** The preset with the user's own values; null where there are none. */
export function customPreset(base: DeliveryPreset, overrides: PresetOverrides): DeliveryPreset | null {
  const targetLufs = finite(overrides.targetLufs);
  const truePeak = finite(overrides.truePeak);
  // Zero means "not set" for sample rate and bit depth, but is a real value for loudness and peak,
  // so those two are compared with undefined.
  if (!overrides.sampleRate && !overrides.bitDepth && targetLufs === undefined && truePeak === undefined) return null;
  // The copy keeps the assignments and the delete below from reaching the shared preset.
  const loudness = { ...base.loudness };
  if (targetLufs !== undefined) loudness.targetLufs = targetLufs;
  if (truePeak !== undefined) {
    loudness.maxTruePeakDbtp = truePeak;
    // The user's peak is to hold in every case, so the conditional limit must not stay beside it.
    delete loudness.maxTruePeakIfLouderDbtp;
  }
  const outputs = base.outputs.map((output) => customOutput(output, overrides));
  return { ...base, id: `${base.id}-custom`, loudness, outputs };
}

/** The tags that have something in them; a valid code in its short form. */
function cleanMetadata(metadata: ReleaseMetadata): ReleaseMetadata {
  const filled = Object.entries(metadata).flatMap(([key, value]) => {
    const text = String(value ?? '').trim();
    if (!text) return [];
    const code = key === 'isrc' ? checkIsrc(text) : null;
    if (code && !code.ok) return [];
    return [[key, code?.ok ? code.compact : text]];
  });
  return Object.fromEntries(filled);
}

/** What the engine is asked for a master. */
export function masterExportArgs(
  presets: readonly DeliveryPreset[],
  settings: DeliverySettings,
  metadata: ReleaseMetadata,
  dryRun = false,
): Record<string, unknown> {
  const { preset: id, formats, dither, normalize, lossyPeak, tailSeconds, trim } = settings;
  const preset = presets.find((one) => one.id === id);
  const custom = preset && customPreset(preset, settings);
  // The set counts distinct formats. Choosing none or all of them sends no list; a part of them
  // does.
  const all = new Set(preset?.outputs.map(({ format }) => format));
  const tags = cleanMetadata(metadata);
  const naming = settings.naming.trim();
  return {
    ...(custom ? { preset: 'custom', custom } : { preset: id }),
    ...(formats.length > 0 && formats.length < all.size && { formats }),
    ...(Object.keys(tags).length > 0 && { metadata: tags }),
    ...(dither !== 'preset' && { dither }),
    ...(normalize !== 'off' && { normalize }),
    ...(lossyPeak !== 'report' && { lossyPeak }),
    ...(tailSeconds !== null && { tailSeconds }),
    ...(trim.enabled && { trim: { enabled: true, headMs: trim.headMs, tailMs: trim.tailMs } }),
    ...(naming && { naming }),
    ...(dryRun && { dryRun: true }),
  };
}
