/*
 * Renders the song's master strip, measures it, and writes it out in the formats a delivery preset
 * lists. A run settles the preset, its outputs and the cover first, then renders, and derives one
 * gain from the measured loudness and the preset's limits. With that gain a WAV is encoded for an
 * output, and FLAC and Opus are converted from that WAV by ffmpeg. Outputs are made one after
 * another because they share the names of their intermediate files. A dry run still renders and
 * measures, but makes no file.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import {
  DELIVERY_PRESETS,
  type DeliveryOutput,
  type DeliveryPreset,
  fileNameOf,
  MASTER,
  REFUSALS,
  type ReleaseMetadata,
} from '@lumivane/core/music';
import Type from 'typebox';
import { type Call, type Context, inFolder, makeFolderFor, oneOf, refusal, toolOf } from '../engine/index.ts';
import type { Loudness } from '../signal/index.ts';
import { coverAt } from './cover.ts';
import { creditsOf } from './credits.ts';
import { encode } from './encoder.ts';
import { convert, findFfmpeg, truePeakOf } from './ffmpeg.ts';
import { type Rendered, tellMissingSounds, told, withRendered } from './rendering.ts';

/**
 * The keys are also what presetOf checks formats against, so a format added to the presets needs
 * an entry here too.
 */
const ENDINGS = { wav: '.wav', flac: '.flac', opus: '.opus' } as const;

/** So little above its target, a song counts as being there. */
const LOUDER_LU = 0.1;

/** How high the peaks of a song of this loudness may be, in dBTP; undefined where the preset doesn't say. */
function ceilingFor({ loudness }: DeliveryPreset, integrated: number): number | undefined {
  const { targetLufs, maxTruePeakDbtp, maxTruePeakIfLouderDbtp } = loudness;
  // With a target of -14, a song at -13.95 still counts as being there, while one at -13.8 is
  // louder and gets the other limit.
  const isLouder = targetLufs !== undefined && integrated > targetLufs + LOUDER_LU;
  // The limit for louder songs falls back to the general one where the preset leaves it out.
  return (isLouder ? maxTruePeakIfLouderDbtp : undefined) ?? maxTruePeakDbtp;
}

/** How much louder it becomes: as asked for, but never so much that its peaks pass the ceiling. */
function gainFor(preset: DeliveryPreset, { integrated, truePeak }: Loudness): { gainDb: number; held: boolean } {
  const { targetLufs } = preset.loudness;
  // Silence measures as minus infinity, which would ask for an endless gain, so it stays as it is.
  if (!Number.isFinite(integrated)) return { gainDb: 0, held: false };
  // The ceiling is looked up for the loudness the song is about to have, not the one it has now.
  // Where the preset names none, -1 dBTP holds.
  const most = (ceilingFor(preset, targetLufs ?? integrated) ?? -1) - truePeak;
  // Without a target only what is too loud changes.
  if (targetLufs === undefined) return { gainDb: Math.min(0, most), held: false };
  // Target -14, song at -20 with peaks at -3 and a ceiling of -1: 6 dB are wanted, only 2 fit, so
  // the gain is 2 and held is true. A song at -8 wants -6, which is below what its peaks allow,
  // and gets it in full.
  const wanted = targetLufs - integrated;
  return { gainDb: Math.min(wanted, most), held: most < wanted };
}

/**
 * Finds a preset by its id, or takes the caller's own for custom. The tool's schema lets any
 * object through as custom, so its outputs are checked here before anything is rendered.
 */
function presetOf(id: string, custom: unknown): DeliveryPreset {
  const preset = id === 'custom' ? (custom as DeliveryPreset) : DELIVERY_PRESETS.find((one) => one.id === id);
  // The length is checked as well, since every() is true of an empty list.
  const usable = preset?.outputs?.every(({ format }) => format in ENDINGS) && preset.outputs.length > 0;
  // A custom preset may come without loudness; ceilingFor and gainFor destructure it and would
  // throw on undefined.
  if (preset && usable) return { ...preset, loudness: preset.loudness ?? {} };
  throw refusal(REFUSALS.badRequest, `没有这个交付预设：${id}`, `There is no such delivery preset: ${id}`);
}

/**
 * What the files of one delivery have in common; the output and its gain are passed to make
 * separately, as they differ from file to file.
 */
interface Making {
  context: Context;
  rendered: Rendered;
  trim: { headMs: number; tailMs: number } | undefined;
  info: ReleaseMetadata;
  cover: string | undefined;
  call: Call;
}

/**
 * The finished bytes and their peak in dBTP: calculated for WAV and FLAC, measured on the encoded
 * file for Opus.
 */
interface Made {
  content: Uint8Array;
  truePeak: number | undefined;
}

/** One file of the delivery. */
async function make(
  { context, rendered, trim, info, cover, call }: Making,
  output: DeliveryOutput,
  gainDb: number,
): Promise<Made> {
  const { files, frames, plan, folder } = rendered;
  // For Opus the preset's bit depth and dither are overridden below, since they would only shape
  // the WAV in between.
  const lossy = output.format === 'opus';
  // A lossy format decides for itself what it leaves out, and wants all that there is.
  const wav = await encode(
    {
      file: files[0],
      frames,
      sampleRate: plan.sampleRate,
      gainDb,
      info,
      output: { ...output, ...(lossy && { bitDepth: '32f', dither: 'none' }) },
      ...(trim && { trim }),
    },
    call.signal,
  );
  // A gain in decibels moves the peak by just as much: -3 dBTP with 2 dB more is -1. The first
  // loudness is the master's, the one output the tool asks for.
  const truePeak = rendered.loudness[0]!.truePeak + gainDb;
  if (output.format === 'wav') return { content: wav, truePeak };
  // Both names are the same for the next output of this format, so the result is read into memory
  // before make returns.
  const file = join(folder, `master${ENDINGS[output.format]}`);
  const source = join(folder, 'source.wav');
  await writeFile(source, wav);
  const ffmpeg = findFfmpeg(context);
  await convert(ffmpeg, { from: source, to: file, output, info, cover }, call.signal);
  // FLAC is lossless and keeps the calculated peak. Opus changes the waveform, so its peak has to
  // be measured again.
  return { content: await readFile(file), truePeak: lossy ? await truePeakOf(ffmpeg, file, call.signal) : truePeak };
}

export const masterTool = (context: Context) =>
  toolOf({
    name: 'tessik_export_master',
    category: 'heavy',
    description: {
      zh: `按交付预设导出整首歌，并量响度（LUFS）和真峰值。preset：${DELIVERY_PRESETS.map(({ id, name }) => `${id}（${name.zh}）`).join('、')}；或者 custom，自己给 outputs 和 loudness。metadata.cover 是封面图片的路径，只有 FLAC 和 Opus 放得下。normalize 为 gain 时只整体调音量到目标响度，真峰值不超上限；没有目标时只把太响的调低。`,
      en: `Writes the whole song as a delivery preset says, and measures its loudness (LUFS) and true peak. preset: ${DELIVERY_PRESETS.map(({ id, name }) => `${id} (${name.en})`).join(', ')}; or custom, with outputs and loudness of your own. metadata.cover is the path of a picture, which only FLAC and Opus can hold. normalize gain changes the volume as a whole to reach the target, without peaks above the ceiling; where there is no target it only lowers what is too loud.`,
    },
    pathParams: ['outDir', 'metadata.cover'],
    fields: {
      preset: Type.String(),
      custom: Type.Optional(Type.Object({}, { additionalProperties: true })),
      formats: Type.Optional(Type.Array(Type.String())),
      outDir: Type.Optional(Type.String()),
      metadata: Type.Optional(Type.Record(Type.String(), Type.String())),
      dither: Type.Optional(oneOf('preset', 'none', 'tpdf', 'shaped')),
      normalize: Type.Optional(oneOf('off', 'gain')),
      lossyPeak: Type.Optional(oneOf('report', 'reencode')),
      tailSeconds: Type.Optional(Type.Number({ minimum: 0, maximum: 120 })),
      trim: Type.Optional(
        Type.Object({
          enabled: Type.Boolean(),
          headMs: Type.Number({ minimum: 0, maximum: 10_000 }),
          tailMs: Type.Number({ minimum: 0, maximum: 60_000 }),
        }),
      ),
      naming: Type.Optional(Type.String()),
      dryRun: Type.Optional(Type.Boolean()),
    },
    async run(song, args, call) {
      const preset = presetOf(args.preset, args.custom);
      // An empty list of formats counts as none given. A format the preset doesn't have matches
      // nothing, and may leave no outputs at all.
      const outputs = preset.outputs
        .filter(({ format }) => !args.formats?.length || args.formats.includes(format))
        .map((output): DeliveryOutput => {
          // Anything but 'preset' replaces the dither of the chosen outputs; make still turns it
          // off for Opus.
          const { dither = 'preset' } = args;
          return dither === 'preset' ? output : { ...output, dither };
        });
      // Better to hear it now than after the song was rendered.
      if (!args.dryRun && outputs.some(({ format }) => format !== 'wav')) findFfmpeg(context);
      const { title } = song.tables.project._.metadata;
      // A title in the arguments replaces the project's in the tags, but the file name below keeps
      // using the project's.
      const info = { title, ...args.metadata };
      const cover = args.metadata?.cover ? await coverAt(song, args.metadata.cover) : undefined;
      // A relative outDir lies within the song's folder; an absolute one is taken as it stands.
      const folder = resolve(song.folder, args.outDir ?? 'exports');
      const choose = () => ({
        outputs: [{ strip: MASTER, tap: 'post' as const, measure: true }],
        range: { tailSeconds: args.tailSeconds },
      });
      return withRendered(context, song, call, choose, async (rendered) => {
        const [measured] = rendered.loudness as [Loudness];
        const { gainDb, held } = args.normalize === 'gain' ? gainFor(preset, measured) : { gainDb: 0, held: false };
        const making = { context, rendered, trim: args.trim?.enabled ? args.trim : undefined, info, cover, call };
        // Judged by the loudness after the gain: a song brought down to its target falls under the
        // general limit again.
        const ceiling = ceilingFor(preset, measured.integrated + gainDb);
        const name = fileNameOf((args.naming ?? '{title}').replace('{title}', title), 'Song');
        const files = [];
        for (const output of args.dryRun ? [] : outputs) {
          let made = await make(making, output, gainDb);
          let louder = gainDb;
          // A peak that is not known never counts as over, and without a ceiling the limit is 0
          // dBTP.
          const over = (made.truePeak ?? Number.NEGATIVE_INFINITY) - (ceiling ?? 0);
          if (output.format === 'opus' && args.lossyPeak === 'reencode' && over > 0) {
            // With a ceiling of -1 and a measured peak of -0.4, this file becomes 0.7 dB quieter.
            // It is encoded anew from the render, once, and the other outputs keep the common
            // gain.
            louder -= over + 0.1;
            made = await make(making, output, louder);
          }
          await makeFolderFor(song, folder);
          const path = await inFolder(folder, name, ENDINGS[output.format]);
          await context.ports.save(path, made.content);
          files.push({
            path,
            format: output.format,
            loudness: told(measured.integrated + louder),
            truePeak: told(made.truePeak),
          });
        }
        // gainDb and clips describe the common gain before any lossy encoding; what was lowered
        // for a single file shows only in that file's own loudness and peak.
        return {
          outDir: folder,
          files,
          ...(files.length > 0 && tellMissingSounds(context, song, rendered.plan)),
          loudness: told(measured.integrated),
          truePeak: told(measured.truePeak),
          range: told(measured.range),
          gainDb: told(gainDb),
          ...(held && { heldBy: 'truePeak' }),
          ...(ceiling !== undefined && { maxTruePeak: ceiling }),
          clips: measured.truePeak + gainDb > 0,
          credits: await creditsOf(context, song),
        };
      });
    },
  });
