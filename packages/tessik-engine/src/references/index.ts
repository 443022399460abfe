/*
 * Switches what is heard between a song's mix and one of its reference recordings, and finds the
 * gain that brings the recording to the loudness of the mix. A request that names a target takes a
 * number first, then measures the mix through a render and the recording from its material. Its
 * result counts only if no later request has taken a number meanwhile. What is heard, the latest
 * number and the last mix loudness are kept by song in weak maps, so they go when the song does.
 */
import {
  barStartTick,
  MASTER,
  PROJECT_ROW,
  REFUSALS,
  type ReferenceListening,
  sampleOfTick,
} from '@lumivane/core/music';
import { withRendered } from '../delivery/index.ts';
import { type Call, type MakePart, refusal, type Song } from '../engine/index.ts';
import { type Material, MaterialReader, materialsOf } from '../material/index.ts';
import { gainOf, LoudnessMeter } from '../signal/index.ts';
import { playbackOf } from '../sound/index.ts';

/** More than this would only make noise louder. */
const MOST_DB = 18;
/**
 * In frames: the length of both buffers and the longest step of a measurement.
 */
const AT_ONCE = 48_000;

/** In steps, so that others are answered meanwhile. */
async function loudnessOf(material: Material, from: number, to: number, signal: AbortSignal): Promise<number> {
  const reader = new MaterialReader(material, AT_ONCE);
  const meter = new LoudnessMeter(material.sampleRate, { truePeak: false });
  const left = new Float32Array(AT_ONCE);
  const right = new Float32Array(AT_ONCE);
  try {
    for (let frame = from; frame < to; frame += AT_ONCE) {
      // A request given up ends between two steps; the `finally` below still closes the reader.
      signal.throwIfAborted();
      // The last step is shorter: 100,000 frames are read as 48,000, 48,000 and 4,000.
      const count = Math.min(AT_ONCE, to - frame);
      reader.read(frame, left, right, 0, count);
      meter.add(left, right, count);
      // An awaited promise that is already settled would not let waiting input and output run;
      // `setImmediate` does.
      await new Promise((done) => setImmediate(done));
    }
  } finally {
    reader.close();
  }
  return meter.result.integrated;
}

/** Lets a finished recording be heard in the place of the mix, as loud as that. */
export const makeReferences: MakePart = (context) => {
  /** By song: how loud the mix is, at a version and within a range. */
  const mixes = new WeakMap<Song, { key: string; loudness: number }>();

  // A song without an entry hears its mix, at a gain of 0 dB.
  const heard = new WeakMap<Song, ReferenceListening>();
  /** Counts what was asked for: an answer that comes late changes nothing any more. */
  const asked = new WeakMap<Song, number>();

  async function mixLoudness(song: Song, bars: [number, number], tap: 'pre' | 'post', call: Call): Promise<number> {
    // Each song keeps one measurement, so other bars or another tap replace it, and a new version
    // makes it useless.
    const key = JSON.stringify([song.version, bars, tap]);
    const known = mixes.get(song);
    if (known?.key === key) return known.loudness;
    // Both bars are included: `[1, 4]` renders from the start of bar 1 to the start of bar 5, with
    // no tail. Without a measurement the result is minus infinity, which the caller answers with
    // no change of gain.
    const loudness = await withRendered(
      context,
      song,
      call,
      ({ time }) => ({
        outputs: [{ strip: MASTER, tap, measure: true }],
        range: {
          from: Math.round(sampleOfTick(time, barStartTick(song.bars, bars[0]))),
          to: Math.round(sampleOfTick(time, barStartTick(song.bars, bars[1] + 1))),
          tailSeconds: 0,
        },
      }),
      async (rendered) => rendered.loudness[0]?.integrated ?? Number.NEGATIVE_INFINITY,
    );
    mixes.set(song, { key, loudness });
    return loudness;
  }

  return {
    methods: {
      'transport.referenceAb': async ({ project, listen, matchBy = 'integrated', tap, regionId }, call) => {
        const song = context.songs.get(project);
        const playback = playbackOf(context, song);
        const now = () => heard.get(song) ?? { listening: 'mix', gainDb: 0 };
        // Only a question: it takes no number, so a request still being measured stays valid.
        if (listen === undefined) return now();
        // Taken before anything is awaited, and for the mix as well, so that going back to the mix
        // also overrules a reference still being measured.
        const attempt = (asked.get(song) ?? 0) + 1;
        asked.set(song, attempt);
        if (listen === 'mix') {
          heard.delete(song);
          playback.hearReference(null);
          return now();
        }
        const { references = [] } = song.tables.project[PROJECT_ROW].metadata;
        const reference = references.find(({ id }) => id === listen);
        if (!reference) throw refusal(REFUSALS.notFound, '这首参考曲已经不在了', 'This reference no longer exists');
        const { path } = reference;
        const material = await materialsOf(context).complete(song, call.signal, (find) => find({ path }));
        if (material === 'missing')
          throw refusal(
            REFUSALS.fileMissing,
            `找不到参考曲的文件：${path}`,
            `The reference's file is not there: ${path}`,
          );
        const region = reference.regions?.find(({ id }) => id === regionId);
        const { sampleRate, frames } = material;
        const start = region ? Math.round(region.startSec * sampleRate) : 0;
        // A region that reaches beyond the recording ends with it.
        const end = region ? Math.min(frames, Math.round(region.endSec * sampleRate)) : frames;
        const { startBar = 1, endBar = song.bars.totalBars } = region?.mixBars ?? {};
        let gainDb = 0;
        if (matchBy !== 'off') {
          // Matching by region needs a region that was found; otherwise the whole mix is compared
          // with the whole recording.
          const part = matchBy === 'region' && region !== undefined;
          const bars: [number, number] = part ? [startBar, endBar] : [1, song.bars.totalBars];
          const mix = await mixLoudness(song, bars, tap === 'pre_master' ? 'pre' : 'post', call);
          const own = await loudnessOf(material, part ? start : 0, part ? end : frames, call.signal);
          // Silence on either side gives an infinite difference or NaN, and the gain stays 0.
          // Otherwise it is rounded to tenths and limited upwards only: a mix at -14 against a
          // recording at -9.26 gives -4.7 dB, while -10 against -35 would give 25 and becomes 18.
          if (Number.isFinite(mix - own)) gainDb = Math.min(MOST_DB, Math.round((mix - own) * 10) / 10);
        }
        // An overtaken request reports what the later one has set so far, not its own target.
        if (asked.get(song) !== attempt) return now();
        heard.set(song, { listening: listen, gainDb });
        // The region's start is heard at the bar that it belongs to.
        const tick = barStartTick(song.bars, startBar);
        playback.hearReference({ material, frame: start, tick, gain: gainOf(gainDb) });
        return now();
      },
    },
  };
};
