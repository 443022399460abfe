import { createHash } from 'node:crypto';
import { REFUSALS } from '@lumivane/core/music';
import { type Call, type Context, refusal, type Song } from '../engine/index.ts';
import { expressionPoints, PitchLane, type ScoreNote, vocalScore } from '../singer/index.ts';
import { sungClips } from '../sound/index.ts';
import type { Blob, VoiceFacts } from './jobs/index.ts';
import { work } from './work.ts';

export interface BlobEdit {
  id: string;
  centerCents?: number;
  shiftCents?: number;
  steady?: number;
  reset?: boolean;
}

/** The vibrato that a voice has by itself, which steadying makes weaker. */
const VIBRATO = { op: 'vibrato', depthCents: 35, rateHz: 5.5, delayRatio: 0.3, fadeInRatio: 0.3 } as const;
/** A voice without any would take up its own again. */
const LEAST_DEPTH = 2;

/** Voices that the engine sings are heard like recordings, with times from the song's start. */
export class SungVoices {
  private readonly context: Context;
  private last: { key: string; facts: Promise<VoiceFacts> } | undefined;

  constructor(context: Context) {
    this.context = context;
  }

  /** Undefined for a track that sings nothing. */
  async hear(song: Song, trackId: string, call: Call): Promise<VoiceFacts | undefined> {
    const clips = await sungClips(this.context, song, trackId, call.signal);
    if (clips.length === 0) return undefined;
    const { sampleRate } = clips[0].material;
    const pieces = clips.map(({ material, start, offset }) => ({ material, start, offset }));
    const key = createHash('sha256').update(JSON.stringify(pieces)).digest('hex');
    if (this.last?.key !== key) this.last = { key, facts: work('voice', { pieces, sampleRate }, call) };
    const { last } = this;
    return last.facts.catch((error) => {
      if (this.last === last) this.last = undefined;
      throw error;
    });
  }

  /** Bends the notes below the blobs. Gives how many there still were. */
  async edit(song: Song, trackId: string, edits: readonly BlobEdit[], call: Call & { actor: string; label: string }) {
    const facts = await this.hear(song, trackId, call);
    if (!facts) throw refusal(REFUSALS.notFound, '这条轨还没有唱出声音', 'This track sings nothing yet');
    const score = vocalScore(song, trackId);
    const lane = new PitchLane(trackId, expressionPoints(song, trackId, 'pitch'), score);
    let changed = 0;
    for (const { id, centerCents, shiftCents = 0, steady, reset } of edits) {
      const blob = facts.blobs.find((one) => one.id === id);
      const note = blob && noteUnder(score.notes, blob);
      if (!note) continue;
      changed++;
      if (reset) lane.clear(note);
      else if (steady !== undefined)
        lane.draw(note, {
          ...VIBRATO,
          depthCents: Math.max(LEAST_DEPTH, VIBRATO.depthCents * (1 - steady)),
          layered: false,
        });
      else lane.shift(note, centerCents === undefined ? shiftCents : centerCents - (blob.centerCents ?? centerCents));
    }
    if (lane.commands.length > 0) song.transact(lane.commands, call);
    return changed;
  }
}

/** The note that sounds longest in a blob. */
function noteUnder(notes: readonly ScoreNote[], { startSeconds, endSeconds }: Blob): ScoreNote | undefined {
  const shared = ({ from, to }: ScoreNote) => Math.min(to, endSeconds) - Math.max(from, startSeconds);
  const found = notes.reduce<ScoreNote | undefined>(
    (best, note) => (shared(note) > (best ? shared(best) : 0) ? note : best),
    undefined,
  );
  return found;
}
