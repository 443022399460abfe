/*
 * Bends the timing of one recorded clip so that its syllables begin and end with those of a voice
 * on another track. Both voices are heard as beginnings in seconds of the song, `alignedMoments`
 * pairs them, and the pairs go back into the clip's own seconds to be stored as its `timing`.
 * Distances are thus judged in song time, while what is written is clip time. A reset leaves
 * before any voice is heard, and a dry run does all but the write.
 */
import { PROJECT_ROW, REFUSALS, secondsAt, tempoSegments, tickAtSeconds } from '@lumivane/core/music';
import Type from 'typebox';
import { type Call, type Context, issueOf, refusal, type Song, type Tool, toolOf } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { planAudioClip, plannerOf } from '../sound/index.ts';
import { alignedMoments, beginningsOf } from './alignment.ts';
import type { VoiceFacts } from './jobs/index.ts';
import { clipFor, type RecordedVoices } from './recorded-voices.ts';
import { clipAt, clipTime } from './sampler-tools.ts';
import type { SungVoices } from './sung-voice.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;
/** Before the first syllable and after the last, the recording comes back to its own time within so long at least. */
const EASE_SECONDS = 0.15;
const UNMATCHED = {
  code: 'align.nothing_alike',
  severity: 'warn',
  message: {
    zh: '两边没有对得上的音，没有改',
    en: 'Nothing in the two voices belongs together, so nothing was changed',
  },
} as const;

/**
 * Once in clip seconds, `source` is the place in the recording and `heard` is where that place
 * shall sound.
 */
type Moment = [source: number, heard: number];

/** What is heard of a track's recordings, from the song's start. */
async function hearTrack(context: Context, song: Song, trackId: string, call: Call): Promise<VoiceFacts | undefined> {
  const { ppq, sampleRate } = song.tables.project[PROJECT_ROW].metadata;
  const time = plannerOf(context, song).timeOf(song.tables);
  const plans = await materialsOf(context).complete(song, call.signal, (find) => {
    // One clip whose plan is undefined makes the whole answer undefined, so that a track is never
    // planned with a clip left out.
    const found = song.rowsOf('audioClips', trackId).map((clip) => planAudioClip(clip, time, ppq, find));
    return found.includes(undefined) ? undefined : found.flatMap((plan) => plan ?? []);
  });
  // `run` turns this into the refusal that the track has no voice.
  if (plans.length === 0) return undefined;
  const pieces = plans.map(({ material, start, offset, length }) => ({ material, start, offset, length }));
  return work('voice', { pieces, sampleRate }, call);
}

/** Moments in order, with the recording in its own time outside of them. */
function eased(moments: readonly Moment[]): Moment[] {
  // `moments` must not be empty; `run` calls this only when at least one is left.
  const first = moments[0];
  const last = moments.at(-1)!;
  // Twice the shift as room keeps the bend mild: a first moment of [1.0, 1.2] gets 0.4 s, so 0.6
  // to 1.0 of the recording is heard from 0.6 to 1.2, at two thirds of its speed.
  const room = ([source, heard]: Moment) => Math.max(EASE_SECONDS, 2 * Math.abs(heard - source));
  // Measured from the earlier of the two times, so that the anchor lies before both, and the order
  // holds whichever way the moment moves.
  const before = Math.max(0, Math.min(...first) - room(first));
  const after = Math.max(...last) + room(last);
  // A first moment that touches 0 has no room before it, and a second anchor there would only
  // double it.
  const opening: Moment[] = before < Math.min(...first) ? [[before, before]] : [];
  return [...opening, ...moments, [after, after]];
}

/** Has a harmony sing its words when the leading voice does. */
export const alignTool = (context: Context, voices: RecordedVoices, sung: SungVoices): Tool =>
  toolOf({
    name: 'tessik_align_harmony',
    category: 'heavy',
    description: {
      zh: '和声对齐：让一段录下来的和声和另一条轨（toTrackId，录音或引擎唱的）同时起音、同时收音，音高不变，源文件不动。strength 是百分比；相差超过 mostMs（默认 250）的音不动。reset 恢复原来的时间，dryRun 只说会改什么。',
      en: 'Aligns a recorded harmony with another track (toTrackId, recorded or sung by the engine): its notes begin and end together with those, at their own pitch, and its file stays as it is. strength is a percentage; notes further apart than mostMs (250) stay. reset gives the recording its own timing back, dryRun only tells what would change.',
    },
    fields: {
      trackId: Type.String(),
      audioClipId: optional(Type.String()),
      toTrackId: optional(Type.String()),
      strength: optional(Type.Number({ minimum: 0, maximum: 100 })),
      mostMs: optional(Type.Number({ minimum: 20, maximum: 1000 })),
      reset: optional(Type.Boolean()),
      dryRun: optional(Type.Boolean()),
    },
    async run(song, { trackId, audioClipId, toTrackId, strength = 100, mostMs = 250, reset, dryRun }, call) {
      const first = clipFor(song, trackId, audioClipId);
      if (!first) throw refusal(REFUSALS.notFound, '这条轨没有录音', 'This track holds no recording');
      const lay = (timing: Moment[] | null) =>
        song.transact([{ cmd: 'updateAudioClip', audioClipId: first.clip.id, timing }], {
          actor: call.actor,
          label: call.label,
        });
      // Handled before the other track is looked up, so a reset needs no `toTrackId`. Without a
      // timing to remove nothing is written.
      if (reset) {
        if (first.clip.timing && !dryRun) lay(null);
        return { ok: true, aligned: 0, version: song.version, issues: [] };
      }
      const lead = toTrackId === undefined ? undefined : song.tables.tracks[toTrackId];
      if (!lead || lead.id === trackId || lead.kind === 'instrument')
        throw refusal(
          REFUSALS.badRequest,
          '选另一条有人声的轨来对齐',
          'Choose another track with a voice to align with',
        );
      const facts = await voices.hear(song, first.clip, call);
      // A `vocal` track is heard as the engine sings it, other kinds by their recordings.
      const leading =
        lead.kind === 'vocal' ? await sung.hear(song, lead.id, call) : await hearTrack(context, song, lead.id, call);
      if (!leading) throw refusal(REFUSALS.notFound, '那条轨上没有人声', 'There is no voice on that track');

      const place = clipAt(song, first.clip.id);
      const { start, end } = place;
      const { timelineMap, metadata } = song.tables.project[PROJECT_ROW];
      const segments = tempoSegments(timelineMap, song.bars);
      const time = clipTime(song, place);
      // Clip seconds become ticks and then song seconds; `inClip` goes the same way back. Both
      // must use the same segments and `time`, or a moment wouldn't return to its place.
      const inSong = (second: number) => secondsAt(segments, time.tickOf(second), metadata.ppq);
      const inClip = (second: number) => time.secondOf(tickAtSeconds(segments, second, metadata.ppq));
      // Syllables that reach only partly into the clip's stretch stay in. Only the three times are
      // converted; clarity and shape don't depend on them.
      const own = beginningsOf(facts)
        .filter((one) => one.end > start && one.start < end)
        .map((one) => ({ ...one, onset: inSong(one.onset), start: inSong(one.start), end: inSong(one.end) }));
      const { moments, syllables } = alignedMoments(own, beginningsOf(leading), mostMs / 1000);
      const round = (second: number) => Math.round(second * 10_000) / 10_000;
      // Strength is applied in song seconds, before the way back: from 2.0 to 2.1 at 50 percent
      // gives 2.05.
      const timing = moments
        .map(([from, to]): Moment => [round(inClip(from)), round(inClip(from + ((to - from) * strength) / 100))])
        // Nothing is heard before the clip begins.
        .filter(([source, heard]) => source >= start && heard >= start);
      // Without syllables this is 0 / 0, not a number; `isAlike` then keeps `movedMs` out of the
      // result.
      const away = syllables.reduce((sum, [from, to]) => sum + Math.abs(to - from), 0) / syllables.length;
      // Seconds times 1000, times strength over 100: 0.04 s at 50 percent are 20 ms.
      const movedMs = Math.round(10 * away * strength);
      // Both are asked for, since a consonant's moment can be left without its syllable, and the
      // filter above can drop the moments of syllables that were paired.
      const isAlike = timing.length > 0 && syllables.length > 0;
      if (isAlike && !dryRun) lay(eased(timing));
      return {
        ok: true,
        aligned: isAlike ? syllables.length : 0,
        ...(isAlike && { movedMs }),
        version: song.version,
        issues: isAlike ? [] : [issueOf(UNMATCHED, context.lang())],
      };
    },
  });
