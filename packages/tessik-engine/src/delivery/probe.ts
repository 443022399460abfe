/*
 * Renders a song or some of its bars, measures the result and compares it with an earlier
 * measurement. The bars become a range of samples, the rendered files are read into figures, and
 * judgeMix makes of these both the report and the checks for the next run. These checks are kept
 * per song object for as long as the tool lives, so each run depends on the ones before. At the
 * end, clips of mid and side are cut from the first rendered file.
 */
import { join, relative, resolve, sep } from 'node:path';
import { barStartTick, sampleOfTick } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, makeFolderFor, type Song, toolOf } from '../engine/index.ts';
import { encode } from './encoder.ts';
import { mixProbe } from './mix-figures.ts';
import { goalsIn } from './mix-goals.ts';
import { judgeMix, type MixChecks } from './mix-quality.ts';
import { told, withRendered } from './rendering.ts';

/**
 * The upper limit for a clip; a shorter render gives a clip of its whole length.
 */
const CLIP_SECONDS = 40;

export const probeTool = (context: Context) => {
  /** Of a song that is opened anew, nothing was heard yet. */
  const checksOf = new WeakMap<Song, MixChecks>();
  return toolOf({
    name: 'tessik_bounce_and_probe',
    category: 'heavy',
    description: {
      zh: '渲染混音并测量：响度、真峰值、每条轨相对整体的响度；mixQuality 说人声和混响的比例、低频能不能合成单声道、谁盖住了谁、削波，以及比上次差在哪里。另外剪出中间和两侧声道的试听片段。不给小节就是整首歌。',
      en: 'Renders the mix and measures it: loudness, true peak, how loud each track is against the whole; mixQuality tells of the balance of voice and reverb, lows in mono, tracks that cover each other, clipping, and what got worse since the last time. It also cuts clips of the mid and side to listen to. Without bars it takes the whole song.',
    },
    pathParams: ['outDir'],
    fields: {
      startBar: Type.Optional(Type.Integer({ minimum: 1 })),
      endBar: Type.Optional(Type.Integer({ minimum: 1 })),
      outDir: Type.Optional(Type.String()),
    },
    async run(song, { startBar = 1, endBar, outDir = 'listen' }, call) {
      // The version is noted before the rendering, so that comparing it with the song's version
      // afterwards shows whether the song has changed meanwhile.
      const { tables, bars, version } = song;
      // An end past the last bar still counts as the whole song: of 32 bars, 1 to 40 is full and 2
      // to 32 is not. Only full runs add to the rounds, are compared with the baseline or can
      // replace it, and only they get the tail after the last bar.
      const fullSong = startBar === 1 && (endBar ?? bars.totalBars) >= bars.totalBars;
      // The outputs and the reader belong together: `read` must be given the rendering of just
      // these outputs.
      const { outputs, read } = mixProbe(tables);
      return withRendered(
        context,
        song,
        call,
        ({ time }) => ({
          outputs,
          range: {
            from: Math.round(sampleOfTick(time, barStartTick(bars, startBar))),
            to: Math.round(sampleOfTick(time, barStartTick(bars, (endBar ?? bars.totalBars) + 1))),
            tailSeconds: fullSong ? undefined : 0,
          },
        }),
        async (rendered) => {
          const { files, frames, plan } = rendered;
          // The rendered files are gone once this callback has ended, so all that reads them, the
          // clips below included, has to be awaited inside it.
          const figures = await read(rendered);
          const { mix, vocal, tracks, reverbs } = figures;
          const goals = goalsIn(song);
          const { quality, next } = judgeMix(
            { ...figures, version, fullSong, isCurrent: song.version === version },
            { goals, checks: checksOf.get(song) ?? { rounds: 0 }, lang: context.lang() },
          );
          // Stored before the clips are made: if encoding or saving fails after this, the round
          // still counts.
          checksOf.set(song, next);
          const listen = [];
          const folder = resolve(song.folder, outDir);
          await makeFolderFor(song, folder);
          for (const kind of ['mid', 'side'] as const) {
            const length = Math.min(frames, CLIP_SECONDS * plan.sampleRate);
            // Takes the clip from the middle. With 200 seconds at 48000 Hz, frames is 9600000 and
            // length 1920000, so it starts at frame 3840000 and runs from second 80 to second 120.
            const from = Math.max(0, Math.floor((frames - length) / 2));
            const wav = await encode(
              {
                file: files[0],
                frames,
                sampleRate: plan.sampleRate,
                part: { kind, from, length },
                output: { bitDepth: 16 },
              },
              call.signal,
            );
            // Only the newest are listened to.
            const path = join(folder, `listen-${kind}.wav`);
            await context.ports.save(path, wav);
            // Replies carry the path relative to the song's folder and with forward slashes, on
            // Windows too.
            const place = relative(song.folder, path).split(sep).join('/');
            listen.push({ path: place, kind, seconds: length / plan.sampleRate });
          }
          // A mix that got worse still gives `ok: true`; the regressions stand in mixQuality and
          // don't make the call fail.
          return {
            ok: true,
            version,
            fullSong,
            loudness: told(mix.integrated),
            range: told(mix.range),
            truePeak: told(mix.truePeak),
            spectralTiltDbPerOct: told(figures.tiltDbPerOct),
            goals: { lraLu: goals.lraLu, spectralTiltDbPerOct: goals.spectralTiltDbPerOct },
            ...(vocal !== undefined && { vocalTrack: vocal, vocalRelLu: told(tracks.get(vocal)?.dryLu) }),
            reverbRelLu: told(figures.reverbRelLu),
            reverbRelLuByBus: Object.fromEntries([...reverbs].map(([id, relLu]) => [id, told(relLu)])),
            trackTelemetry: Object.fromEntries(
              [...tracks].map(([id, { loudness, relLu, dryLu }]) => [
                id,
                {
                  name: tables.tracks[id].name,
                  loudness: told(loudness.integrated),
                  relativeToMixLu: told(relLu),
                  ...(id === vocal && { relativeToMixLuDry: told(dryLu) }),
                  truePeak: told(loudness.truePeak),
                },
              ]),
            ),
            mixQuality: quality,
            listen,
          };
        },
      );
    },
  });
};
