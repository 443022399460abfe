import { mkdir } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { fileNameOf, inFolder } from '../delivery/index.ts';
import { type Context, refusal, toolOf } from '../engine/index.ts';
import { soundAt } from './places.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;

export const fileTool = (context: Context) =>
  toolOf({
    name: 'tessik_audio_tool',
    category: 'heavy',
    description: {
      zh: 'time_stretch：改速度不改音高，rate 2 是快一倍；change_pitch：移 semitones 个半音，timeCorrection 为 false 时长度跟着变。写出新的 WAV，原文件不动。',
      en: 'time_stretch: another speed at the same pitch (rate 2 is twice as fast); change_pitch: moves it by semitones, and with timeCorrection false its length changes too. Writes a new WAV file and leaves the old one alone.',
    },
    pathParams: ['inputs', 'out'],
    fields: {
      tool: Type.Enum(['time_stretch', 'change_pitch']),
      inputs: Type.Array(Type.String(), { minItems: 1, maxItems: 1 }),
      out: optional(Type.String()),
      outputFormat: optional(Type.String()),
      rate: optional(Type.Number({ minimum: 0.25, maximum: 4 })),
      semitones: optional(Type.Number({ minimum: -24, maximum: 24 })),
      timeCorrection: optional(Type.Boolean()),
    },
    async run(
      song,
      { tool, inputs: [input], out, outputFormat = 'wav', rate = 1, semitones = 0, timeCorrection },
      call,
    ) {
      if (outputFormat.toLowerCase() !== 'wav')
        throw refusal(REFUSALS.notAvailable, '音频工具只写 WAV', 'The audio tools write WAV files only');
      const path = soundAt(context, song, input);
      const job =
        tool === 'time_stretch' ? { rate } : { semitones, rate: timeCorrection === false ? 2 ** (semitones / 12) : 1 };
      const wav = await work('bend', { path, ...job, bitDepth: 24 }, call);
      const change = tool === 'time_stretch' ? `x${rate}` : `${semitones > 0 ? '+' : ''}${semitones}`;
      const wanted = out
        ? resolve(song.folder, out)
        : join(song.folder, 'exports', `${fileNameOf(`${basename(path, extname(path))} ${change}`, 'Sound')}.wav`);
      await mkdir(dirname(wanted), { recursive: true });
      const ending = extname(wanted).toLowerCase() === '.wav' ? extname(wanted) : '';
      const file = await inFolder(dirname(wanted), basename(wanted, ending), '.wav');
      await context.ports.save(file, wav);
      return { path: file };
    },
  });
