/*
 * Works out which notes a clip sees in a recording and edits them: pitch, loudness, cuts, joins
 * and which are built anew. `tellApart` makes `blobs` from the analysed facts and the clip's cuts
 * and joins, so it has to run again after either list changes, as `cut` and `join` see to. Changes
 * and marks belong to a note by its starting second, so they outlast the blobs themselves. Callers
 * edit through the methods, then read `changes` for what the clip should hold.
 */
import {
  type AudioClipRow,
  cutTuning,
  isSamePlace,
  type NoteChanges,
  type NoteMarks,
  noteChanges,
  type Retuning,
} from '@lumivane/core/music';
import { type Blob, noteOf, type VoiceFacts } from './jobs/index.ts';

/** Shorter notes can't be told from the change between two. */
const SHORTEST_SECONDS = 0.05;
/** A consonant may lie between the parts of one note, no more. */
const MOST_GAP_SECONDS = 0.2;
/** So near to where it was put together a note is taken apart there again. */
const NEAR_SEAM_SECONDS = 0.03;

export type NoteChange = Partial<Pick<Retuning, 'cents' | 'steady' | 'gainDb' | 'glideMs'>>;
type Refused = 'too_short' | 'too_far';

const isAt = (second: number) => (other: number) => isSamePlace(second, other);
const isOf = (blob: Blob) => (one: Retuning) => isSamePlace(one.startSeconds, blob.startSeconds);

/** The notes of a recording as a clip tells them apart, and what it changes of them. */
export class RecordedNotes {
  private readonly facts: VoiceFacts;
  private tuning: Retuning[];
  /**
   * Marks this class has no use for, handed back in `changes` so that an edit doesn't lose them.
   */
  private readonly others: Omit<NoteMarks, 'cuts' | 'joins' | 'resynth'>;
  private cuts: number[];
  private joins: number[];
  private resynth: number[];
  blobs: Blob[] = [];

  constructor(facts: VoiceFacts, { tuning = [], noteMarks = {} }: Pick<AudioClipRow, 'tuning' | 'noteMarks'>) {
    const { cuts = [], joins = [], resynth = [], ...others } = noteMarks;
    this.facts = facts;
    this.tuning = tuning;
    // Copied, as `cut` and `join` push into these lists, which belong to the clip.
    this.cuts = [...cuts];
    this.joins = [...joins];
    this.resynth = [...resynth];
    this.others = others;
    this.tellApart();
  }

  private tellApart(): void {
    const { facts, cuts, joins } = this;
    const { stepSeconds } = facts;
    const joined: Blob[] = [];
    // The last note, not the last blob, so that a join reaches across a consonant. At -1 there is
    // none, and a join at the first note does nothing.
    let last = -1;
    for (const blob of facts.blobs) {
      const before = joined[last];
      if (blob.kind === 'note' && before && joins.some(isAt(blob.startSeconds)))
        joined[last] = this.note(before.startSeconds, blob.endSeconds);
      else {
        joined.push(blob);
        if (blob.kind === 'note') last = joined.length - 1;
      }
    }
    this.blobs = joined.flatMap((blob) => {
      const { kind, startSeconds, endSeconds } = blob;
      // A cut within half a step of an edge would leave a part that rounds to no length.
      const inside = cuts.filter((cut) => cut > startSeconds + stepSeconds / 2 && cut < endSeconds - stepSeconds / 2);
      if (kind !== 'note' || inside.length === 0) return blob;
      // A note from 0 to 2 with cuts at 1.5 and 1 gives the edges 0, 1, 1.5, 2 and so three notes.
      const edges = [startSeconds, ...inside.sort((a, b) => a - b), endSeconds];
      return edges.slice(1).map((end, index) => this.note(edges[index], end));
    });
  }

  private note(startSeconds: number, endSeconds: number): Blob {
    const { stepSeconds } = this.facts;
    return noteOf(this.facts, Math.round(startSeconds / stepSeconds), Math.round(endSeconds / stepSeconds));
  }

  find = (id: string): Blob | undefined => this.blobs.find((blob) => blob.id === id);

  changeOf = (blob: Blob): Retuning | undefined => this.tuning.find(isOf(blob));

  isAnew = ({ startSeconds }: Blob): boolean => this.resynth.some(isAt(startSeconds));

  /** By how much the pitch at a second is moved, with its drift and vibrato evened out. */
  shiftAt(second: number, cents: number): number {
    // The end is left out, so a second where two notes meet belongs to the later one.
    const one = this.tuning.find(({ startSeconds, endSeconds }) => startSeconds <= second && second < endSeconds);
    if (!one) return 0;
    const center = one.steady ? this.blobs.find((blob) => isOf(blob)(one))?.centerCents : undefined;
    // With `cents` 300, `steady` 0.5 and a centre of 5700, a pitch of 5720 is moved by 300 - 0.5 *
    // 20 = 290. Without a centre only `cents` counts.
    return (one.cents ?? 0) - (center === undefined ? 0 : (one.steady ?? 0) * (cents - center));
  }

  change(blob: Blob, change: NoteChange): void {
    const { startSeconds, endSeconds } = blob;
    const known = this.changeOf(blob);
    // What the caller gives wins over what was there, and the rest is kept. `legato` is dropped,
    // as it follows from the blob's kind below.
    const { cents = 0, steady = 0, gainDb = 0, glideMs, legato: _, ...others } = { ...known, ...change };
    const rest = this.tuning.filter((one) => one !== known);
    // A change that does nothing is removed, not stored: 0.4 cents round to none. A glide alone is
    // enough to keep it, even one of 0.
    const isPlain = Math.round(cents) === 0 && steady === 0 && gainDb === 0 && glideMs === undefined;
    const next = {
      ...others,
      startSeconds,
      endSeconds,
      ...(Math.round(cents) !== 0 && { cents: Math.round(cents) }),
      ...(steady > 0 && { steady }),
      ...(gainDb !== 0 && { gainDb }),
      ...(glideMs !== undefined && { glideMs }),
      ...(blob.kind === 'note' && { legato: true }),
    };
    this.tuning = (isPlain ? rest : [...rest, next]).sort((a, b) => a.startSeconds - b.startSeconds);
  }

  buildAnew(blob: Blob, isAnew: boolean): void {
    // Taken out first, so that marking a note twice leaves one mark.
    this.resynth = this.resynth.filter((second) => !isSamePlace(second, blob.startSeconds));
    if (isAnew) this.resynth.push(blob.startSeconds);
  }

  /**
   * Clears what was changed of the note, but leaves the cuts and joins that shape it.
   */
  reset(blob: Blob): void {
    this.tuning = this.tuning.filter((one) => !isOf(blob)(one));
    this.buildAnew(blob, false);
  }

  /** Makes two notes of one; each keeps what was changed of the whole. */
  cut(blob: Blob, second: number): Refused | undefined {
    const { stepSeconds } = this.facts;
    const { startSeconds, endSeconds } = blob;
    // On the grid of the analysis, then in whole milliseconds: with steps of 0.01, 1.234 becomes
    // 1.23.
    const at = Math.round(Math.round(second / stepSeconds) * stepSeconds * 1000) / 1000;
    // A place outside the note gives a negative length, so it is refused here too.
    if (at - startSeconds < SHORTEST_SECONDS || endSeconds - at < SHORTEST_SECONDS) return 'too_short';
    // With a join at 2.1, a cut at 2.12 takes the join away, so the note parts where it did in the
    // recording.
    const seam = this.joins.find(
      (join) => join > startSeconds && join < endSeconds && Math.abs(join - at) < NEAR_SEAM_SECONDS,
    );
    if (seam === undefined) this.cuts.push(at);
    else this.joins = this.joins.filter((join) => join !== seam);
    // The first part keeps the mark by its start; the second has a new start and needs its own.
    if (this.isAnew(blob)) this.resynth.push(seam ?? at);
    this.tuning = cutTuning(this.tuning, [seam ?? at]);
    this.tellApart();
    return undefined;
  }

  /** Makes one note of this and the one before, changed as the longer of them was. */
  join(blob: Blob): Refused | undefined {
    const notes = this.blobs.filter(({ kind }) => kind === 'note');
    // `indexOf` compares by identity, so the blob must come from the present `blobs`. The first
    // note has none before it, and it is refused just like a blob from before an edit.
    const before = notes[notes.indexOf(blob) - 1];
    if (!before || blob.startSeconds - before.endSeconds > MOST_GAP_SECONDS) return 'too_far';
    const lengthOf = ({ startSeconds, endSeconds }: Blob) => endSeconds - startSeconds;
    // Of two equally long notes the earlier one counts.
    const longer = lengthOf(blob) > lengthOf(before) ? blob : before;
    // Read before the resets below, which would wipe it.
    const { cents, steady, gainDb, glideMs } = this.changeOf(longer) ?? {};
    const isAnew = this.isAnew(longer);
    for (const part of [before, blob]) this.reset(part);
    // Where a cut made the border, removing it is enough; a border from the recording itself needs
    // a join.
    const cut = this.cuts.find(isAt(blob.startSeconds));
    if (cut === undefined) this.joins.push(blob.startSeconds);
    else this.cuts = this.cuts.filter((one) => one !== cut);
    this.tellApart();
    // The whole starts where the earlier note did and is looked up by that note's id.
    const whole = this.find(before.id);
    if (!whole) return undefined;
    this.change(whole, {
      ...(cents !== undefined && { cents }),
      ...(steady !== undefined && { steady }),
      ...(gainDb !== undefined && { gainDb }),
      ...(glideMs !== undefined && { glideMs }),
    });
    this.buildAnew(whole, isAnew);
    return undefined;
  }

  /** As the clip holds them. */
  get changes(): NoteChanges {
    // `toSorted` makes a copy, so reading the changes doesn't reorder the lists.
    const sorted = (seconds: number[]) => seconds.toSorted((a, b) => a - b);
    return noteChanges(this.tuning, {
      ...this.others,
      cuts: sorted(this.cuts),
      joins: sorted(this.joins),
      resynth: sorted(this.resynth),
    });
  }
}
