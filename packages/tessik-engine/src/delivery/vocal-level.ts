/*
 * Sets a strip's fader so that the strip has a given loudness relative to the whole mix. The tool
 * renders and measures once, works out the gain from two shares of power, writes the fader, then
 * renders again to report how near it came. Between the first measurement and the write the song
 * must keep its version, because the gain is worked out for that mix only. With dryRun it stops
 * after the first measurement.
 */
import { MASTER, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, refusal, type Song, type ToolCall, toolOf } from '../engine/index.ts';
import { told, withRendered } from './rendering.ts';

const FADER = { min: -60, max: 12 };
/** Above this a strip is all that there is to hear. */
const ALONE_LU = -0.05;
/** So far off, somebody should know. */
const MISS_LU = 0.5;

/** How loud a strip is against the whole mix, in LU; undefined where one of them is silent. */
function measure(context: Context, song: Song, stripId: string, call: ToolCall): Promise<number | undefined> {
  const outputs = [
    { strip: MASTER, tap: 'input' as const, measure: true },
    { strip: stripId, tap: 'post' as const, measure: true },
  ];
  return withRendered(
    context,
    song,
    call,
    () => ({ outputs }),
    async ({ loudness: [mix, strip] }) => told(strip!.integrated - mix!.integrated),
  );
}

/** What must be added to a strip for a share of the mix's power, while all else stays as it is. */
function gainTowards(relLu: number, targetLu: number): number {
  // The cap keeps the divisor in odds above zero: at 0 LU the share would be 1 and the odds
  // infinite.
  const share = (lu: number) => Math.min(10 ** (lu / 10), 0.999);
  const odds = (lu: number) => share(lu) / (1 - share(lu));
  // The strip raises the mix along with itself, so the plain difference is not enough. From -6 to
  // -3 LU the share goes from 0.251 to 0.501 and the odds from 0.335 to 1.005, which asks for
  // about 4.8 dB and not 3.
  return 10 * Math.log10(odds(targetLu) / odds(relLu));
}

export const vocalLevelTool = (context: Context) =>
  toolOf({
    name: 'tessik_set_vocal_level',
    category: 'heavy',
    description: {
      zh: '把一条轨或总线的推子调到相对整体混音的响度（relLu，例如 -3）。dryRun：只测量，不改。',
      en: 'Moves the fader of a track or bus until it has a loudness relative to the whole mix (relLu, such as -3). dryRun only measures.',
    },
    fields: {
      stripId: Type.String(),
      relLu: Type.Number({ minimum: -40, maximum: -0.5 }),
      dryRun: Type.Optional(Type.Boolean()),
    },
    async run(song, { stripId, relLu, dryRun = false }, call) {
      const strip = song.tables.strips[stripId];
      if (!strip || stripId === MASTER)
        throw refusal(REFUSALS.notFound, `没有这个通道：${stripId}`, `There is no such strip: ${stripId}`);
      // Taken before the first await, so that an edit made during the render shows as another
      // version below.
      const { version } = song;
      const before = await measure(context, song, stripId, call);
      if (before === undefined) throw refusal(REFUSALS.badRequest, '这个通道没有声音', 'This strip makes no sound');
      if (before > ALONE_LU)
        throw refusal(
          REFUSALS.badRequest,
          '除了它没有别的声音可以比',
          'Nothing else sounds that it could be compared with',
        );
      const faderDbBefore = strip.faderDb;
      const wanted = faderDbBefore + gainTowards(before, relLu);
      const faderDb = Math.round(Math.min(FADER.max, Math.max(FADER.min, wanted)) * 10) / 10;
      const known = { stripId, targetRelLu: relLu, beforeRelLu: before, faderDbBefore };
      if (dryRun) return { ok: true, vocalLevel: { ...known, faderDbAfter: faderDbBefore, afterRelLu: before } };
      if (song.version !== version)
        throw refusal(
          REFUSALS.versionConflict,
          '测量的时候工程改过了，请再来一次',
          'The song was changed while it was measured: try again',
        );
      const { actor, label } = call;
      // Ungrouped, since gainTowards counts on all other strips staying where they are.
      song.transact([{ cmd: 'setStrip', stripId, faderDb, ungrouped: true }], { actor, label });
      const after = (await measure(context, song, stripId, call)) ?? before;
      const missLu = told(after - relLu)!;
      const warning = {
        zh: '没有完全到位：总线上的效果也在改变响度',
        en: 'It is not quite there: effects on the way change the loudness too',
      }[context.lang()];
      // Rounding moves the fader by 0.05 dB at the most, so clamped tells only of a wanted value
      // outside the fader's range.
      return {
        ok: true,
        vocalLevel: {
          ...known,
          afterRelLu: after,
          faderDbAfter: faderDb,
          deltaDb: told(faderDb - faderDbBefore),
          missLu,
          clamped: Math.abs(wanted - faderDb) > 0.1,
          ...(Math.abs(missLu) > MISS_LU && { warning }),
          refinements: 0,
        },
      };
    },
  });
