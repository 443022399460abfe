/*
 * Makes new WAV files out of one to five given sounds by stretching, shifting, merging or
 * subtracting them. `run` checks the format and the number of inputs, finds their paths, and lets
 * the case for the chosen tool start a job through `work`. The bytes that come back go through
 * `save`, which picks the file's name and returns its path for the result.
 */
import { basename, dirname, extname, join, resolve } from 'node:path';
import { AUDIO_TOOLS, type AudioTool, ENSEMBLES, fileNameOf, PHASES, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { inFolder } from '../delivery/index.ts';
import { type Context, makeFolderFor, oneOf, refusal, toolOf } from '../engine/index.ts';
import { soundAt } from './places.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;

export const fileTool = (context: Context) =>
  toolOf({
    name: 'tessik_audio_tool',
    category: 'heavy',
    description: {
      zh: 'time_stretch：改速度不改音高，rate 2 是快一倍；change_pitch：移 semitones 个半音，timeCorrection 为 false 时长度跟着变；manual_ensemble：把同一段录音的几个版本合成一个（algorithm；wav 按波形而不是按频谱）；align：从第一个文件里减去第二个，先自动对齐（specMatch 逐频段匹配，saveAligned 另存对齐后的第二个）。写出新的 WAV，原文件不动。',
      en: 'time_stretch: another speed at the same pitch (rate 2 is twice as fast); change_pitch: moves it by semitones, and with timeCorrection false its length changes too; manual_ensemble: several versions of one recording as one (algorithm; wav chooses by wave instead of by pitch); align: the first file without the second, which is fitted to it first (specMatch at each pitch, saveAligned keeps it too). Writes a new WAV file and leaves the old one alone.',
    },
    pathParams: ['inputs', 'out'],
    fields: {
      tool: oneOf(...(Object.keys(AUDIO_TOOLS) as AudioTool[])),
      inputs: Type.Array(Type.String(), { minItems: 1, maxItems: 5 }),
      out: optional(Type.String()),
      outputFormat: optional(Type.String()),
      rate: optional(Type.Number({ minimum: 0.25, maximum: 4 })),
      semitones: optional(Type.Number({ minimum: -24, maximum: 24 })),
      timeCorrection: optional(Type.Boolean()),
      algorithm: optional(oneOf(...ENSEMBLES)),
      wav: optional(Type.Boolean()),
      phaseOption: optional(oneOf(...PHASES)),
      matchSilence: optional(Type.Boolean()),
      specMatch: optional(Type.Boolean()),
      saveAligned: optional(Type.Boolean()),
    },
    async run(song, { tool, inputs, out, outputFormat = 'wav', ...how }, call) {
      // The field takes any text, so that another format gets this refusal with its reason; `WAV`
      // in capitals passes.
      if (outputFormat.toLowerCase() !== 'wav')
        throw refusal(REFUSALS.notAvailable, '音频工具只写 WAV', 'The audio tools write WAV files only');
      // The schema allows one to five inputs for every tool, and the narrower limits of each are
      // enforced here. The `align` case reads `paths[1]` and counts on that.
      const { least, most } = AUDIO_TOOLS[tool];
      if (inputs.length < least || inputs.length > most)
        throw refusal(
          REFUSALS.badRequest,
          least === most ? `${tool} 要 ${least} 个文件` : `${tool} 要 ${least} 到 ${most} 个文件`,
          least === most ? `${tool} takes ${least} files` : `${tool} takes ${least} to ${most} files`,
        );
      const paths = inputs.map((input) => soundAt(context, song, input));
      // The first input is what the tools for a single file work on, and names the result unless
      // `save` is given another source.
      const [path] = paths;
      const save = async (change: string, content: Uint8Array, source = path): Promise<string> => {
        // A relative `out` starts from the song's folder, an absolute one stays as it is.
        // Otherwise the name is made of source and change, `voice x2` for voice.mp3 at double
        // speed, and goes to `exports`.
        const wanted = out
          ? resolve(song.folder, out)
          : join(
              song.folder,
              'exports',
              `${fileNameOf(`${basename(source, extname(source))} ${change}`, 'Sound')}.wav`,
            );
        await makeFolderFor(song, dirname(wanted));
        // Kept in the case it was written in, because `basename` strips only an exact match.
        // Another ending stays part of the name: take.mp3 becomes take.mp3 with .wav behind it.
        const ending = extname(wanted).toLowerCase() === '.wav' ? extname(wanted) : '';
        // The path that `inFolder` returns is the one written and reported, not `wanted`.
        const file = await inFolder(dirname(wanted), basename(wanted, ending), '.wav');
        await context.ports.save(file, content);
        return file;
      };
      switch (tool) {
        case 'manual_ensemble': {
          const { algorithm = 'average', wav = false } = how;
          return { path: await save(algorithm, await work('ensemble', { paths, algorithm, wav }, call)) };
        }
        case 'align': {
          const { phaseOption: phase = 'auto', matchSilence = false, specMatch = false, saveAligned = false } = how;
          const task = { paths, phase, matchSilence, specMatch, saveAligned };
          const { wav, fitted, delaySeconds } = await work('align', task, call);
          const rest = await save(`- ${basename(paths[1], extname(paths[1]))}`, wav);
          // The fitted file is named after the second input, and `alignedPath` is there only when
          // the job returned one.
          return { path: rest, delaySeconds, ...(fitted && { alignedPath: await save('aligned', fitted, paths[1]) }) };
        }
        case 'change_pitch': {
          const { semitones = 0, timeCorrection } = how;
          // Only an explicit false ties speed to pitch: 12 semitones up give rate 2, 12 down give
          // 0.5.
          const rate = timeCorrection === false ? 2 ** (semitones / 12) : 1;
          const wav = await work('bend', { path, semitones, rate, bitDepth: 24 }, call);
          // A plus is added for shifts upwards, as negative numbers bring their own sign.
          return { path: await save(`${semitones > 0 ? '+' : ''}${semitones}`, wav) };
        }
        // `time_stretch` ends up here; without a rate it keeps its speed.
        default: {
          const { rate = 1 } = how;
          return { path: await save(`x${rate}`, await work('bend', { path, rate, bitDepth: 24 }, call)) };
        }
      }
    },
  });
