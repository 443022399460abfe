import { join, relative, resolve, sep } from 'node:path';
import { barStartTick, MASTER, sampleOfTick } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, makeFolderFor, toolOf } from '../engine/index.ts';
import type { Loudness } from '../signal/index.ts';
import { encode } from './encoder.ts';
import { told, withRendered } from './rendering.ts';

const CLIP_SECONDS = 40;

/** How loud a part of the mix is against the whole, in LU. */
const against = (part: Loudness | undefined, mix: Loudness) => part && told(part.integrated - mix.integrated);

export const probeTool = (context: Context) =>
  toolOf({
    name: 'tessik_bounce_and_probe',
    category: 'heavy',
    description: {
      zh: '渲染混音并测量：响度、真峰值、每条轨相对整体的响度，另外剪出中间和两侧声道的试听片段。不给小节就是整首歌。',
      en: 'Renders the mix and measures it: loudness, true peak, how loud each track is against the whole; and cuts clips of its mid and side to listen to. Without bars it takes the whole song.',
    },
    pathParams: ['outDir'],
    fields: {
      startBar: Type.Optional(Type.Integer({ minimum: 1 })),
      endBar: Type.Optional(Type.Integer({ minimum: 1 })),
      outDir: Type.Optional(Type.String()),
    },
    async run(song, { startBar = 1, endBar, outDir = 'listen' }, call) {
      const { tables, bars, version } = song;
      const fullSong = startBar === 1 && (endBar ?? bars.totalBars) >= bars.totalBars;
      const tracks = tables.project._.trackOrder.filter((id) => tables.strips[id]);
      const reverbs = Object.values(tables.strips)
        .filter(({ kind, inserts = [] }) => kind === 'aux' && inserts.some(({ node }) => node.type === 'reverb'))
        .map(({ id }) => id);
      const strips = [MASTER, ...tracks, ...reverbs];
      return withRendered(
        context,
        song,
        call,
        ({ time }) => ({
          outputs: strips.map((strip) => ({ strip, tap: 'post', measure: true })),
          range: {
            from: Math.round(sampleOfTick(time, barStartTick(bars, startBar))),
            to: Math.round(sampleOfTick(time, barStartTick(bars, (endBar ?? bars.totalBars) + 1))),
            tailSeconds: fullSong ? undefined : 0,
          },
        }),
        async ({ files, frames, plan, loudness }) => {
          const mix = loudness[0]!;
          const vocal = tracks.find((id) => tables.tracks[id].kind === 'vocal' || tables.tracks[id].role === 'vocal');
          const relativeTo = (id: string) => against(loudness[strips.indexOf(id)], mix);
          const listen = [];
          const folder = resolve(song.folder, outDir);
          await makeFolderFor(song, folder);
          for (const kind of ['mid', 'side'] as const) {
            const length = Math.min(frames, CLIP_SECONDS * plan.sampleRate);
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
            const place = relative(song.folder, path).split(sep).join('/');
            listen.push({ path: place, kind, seconds: length / plan.sampleRate });
          }
          return {
            ok: true,
            version,
            fullSong,
            loudness: told(mix.integrated),
            range: told(mix.range),
            truePeak: told(mix.truePeak),
            ...(vocal && { vocalTrack: vocal, vocalRelLu: relativeTo(vocal) }),
            reverbRelLuByBus: Object.fromEntries(reverbs.map((id) => [id, relativeTo(id)])),
            trackTelemetry: Object.fromEntries(
              tracks.map((id) => [
                id,
                {
                  name: tables.tracks[id].name,
                  loudness: told(loudness[strips.indexOf(id)]?.integrated),
                  relativeToMixLu: relativeTo(id),
                  relativeToMixLuDry: relativeTo(id),
                  truePeak: told(loudness[strips.indexOf(id)]?.truePeak),
                },
              ]),
            ),
            mixQuality: { listened: { version, current: true }, clipping: { clippingSamples: mix.clipped } },
            listen,
          };
        },
      );
    },
  });
