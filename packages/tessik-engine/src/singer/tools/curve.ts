/*
 * Works out the pitch of a vocal track as numbers over time, for display and for baking. The
 * semitone for spoken notes and any pitch found by networks go into the phrase's curves, which are
 * then read at even steps in seconds and paired with ticks. The tool does this for the phrases of
 * the first voice that touch the asked range, and a phrase whose networks fail still gets a curve,
 * with a warning beside it.
 */
import { type Issue, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, errorRecord, refusal, type Song, toolOf } from '../../engine/index.ts';
import { bankOf } from '../built-in.ts';
import { pitchOf } from '../curves.ts';
import { measureRange } from '../measure.ts';
import { OWN_VOICE } from '../own/index.ts';
import { HOP, LEAD } from '../phrase.ts';
import type { PlacedPhrase } from '../phrases.ts';
import { type FoundPitch, pitchFinder } from './found-pitch.ts';
import { type VocalScore, vocalScore } from './score.ts';

/** Finer steps over more of a song than this would be more than anybody can see. */
const MOST_SAMPLES = 20_000;
/**
 * Both the default step and the limit of the size check: steps this coarse or coarser are let
 * through however long the range.
 */
const COARSEST_MS = 50;

/** The semitone around which a track's singer speaks. A recorded voice is only measured where somebody speaks. */
export async function centreOf(context: Pick<Context, 'options'>, song: Song, trackId: string): Promise<number> {
  const speaks = song
    .rowsOf('clips', trackId)
    .some(({ id }) => song.rowsOf('notes', id).some(({ vocalMode }) => vocalMode === 'rap'));
  const bank = speaks ? bankOf(context, song, trackId) : undefined;
  // A failed measurement isn't reported; the centre of the built-in voice stands in for it.
  const range = bank && (await measureRange(bank).catch(() => undefined));
  return range ? range.middle : OWN_VOICE.centre;
}

/** The pitch of a phrase at even steps from its first note to its last, in semitones. */
export function sampledPitch(
  { secondsOf, tickAt }: VocalScore,
  placed: PlacedPhrase,
  { stepMs, centre, found }: { stepMs: number; centre: number; found: Pick<FoundPitch, 'model'> },
) {
  const { model, sung } = pitchOf(placed.phrase, centre, found.model);
  const start = secondsOf(placed.startTick);
  const length = secondsOf(placed.endTick) - start;
  // Rounded up, so the real step is no longer than asked: 1.23 s at 50 ms gives 25 steps of 49.2
  // ms and 26 places, both ends included. At least one step keeps the division below from dividing
  // by zero.
  const count = Math.max(1, Math.ceil((length * 1000) / stepMs));
  const places = Array.from({ length: count + 1 }, (_, index) => (length * index) / count);
  const valuesOf = (curve: Float32Array) =>
    places.map((seconds) => Math.round(curve[Math.round((placed.ahead + seconds + LEAD) / HOP)] * 1000) / 1000);
  // The three lists run in parallel: the same index means the same moment. Baking looks values up
  // by that.
  return { ticks: places.map((seconds) => tickAt(start + seconds)), model: valuesOf(model), sung: valuesOf(sung) };
}

export const pitchCurveTool = (context: Pick<Context, 'options' | 'ports' | 'songs' | 'lang'>) =>
  toolOf({
    name: 'tessik_pitch_curve',
    category: 'read',
    description: {
      zh: '人声轨上会唱出的音高，按乐句给出，单位是半音：model 是歌手照谱面会唱的，sung 是加上画的音高以后的。',
      en: 'The pitch that a vocal track will be sung at, phrase by phrase, in semitones: model is what the singer makes of the notes, sung has the drawn pitch in it.',
    },
    fields: {
      trackId: Type.String(),
      startTick: Type.Number(),
      endTick: Type.Number(),
      stepMs: Type.Optional(Type.Number({ minimum: 5, maximum: 1000 })),
      cachedOnly: Type.Optional(Type.Boolean()),
    },
    async run(song, { trackId, startTick, endTick, stepMs = COARSEST_MS, cachedOnly }) {
      const centre = await centreOf(context, song, trackId);
      const score = vocalScore(song, trackId);
      // Where several sing at once, only one can be drawn.
      const heard = score.phrases.filter(
        (one) => one.voice === 0 && one.startTick < endTick && one.endTick > startTick,
      );
      // Phrases count in full even if the range only touches them, because they are sampled in
      // full.
      const seconds = heard.reduce(
        (sum, one) => sum + score.secondsOf(one.endTick) - score.secondsOf(one.startTick),
        0,
      );
      // At 10 ms, 200 s of singing just passes and 250 s, with 25,000 samples, is refused.
      if (stepMs < COARSEST_MS && (seconds * 1000) / stepMs > MOST_SAMPLES)
        throw refusal(REFUSALS.outOfRange, '范围太长，请用更大的 stepMs', 'Too much at once: use a larger stepMs');
      const find = pitchFinder(context, song, trackId);
      // Keyed by message, so one failure shared by many phrases is reported once.
      const issues = new Map<string, Issue>();
      let pending = 0;
      const segments = await Promise.all(
        heard.map(async (placed) => {
          const found = await find(placed, cachedOnly).catch((error): FoundPitch => {
            const { code, message } = errorRecord(error, context.lang());
            issues.set(message, { code, severity: 'warn', message });
            return { isPending: false };
          });
          if (found.isPending) pending++;
          const { ticks, model, sung } = sampledPitch(score, placed, { stepMs, centre, found });
          return { startTick: ticks[0], ticks, model, sung };
        }),
      );
      return {
        ok: true,
        source: 'predicted',
        segments,
        override: [],
        cache: { pending },
        issues: [...issues.values()],
      };
    },
  });
