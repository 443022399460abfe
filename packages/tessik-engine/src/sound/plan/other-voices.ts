import type { TrackRow } from '@lumivane/core/music';
import type { Found, Material, Piece } from '../../material/index.ts';
import { MARGIN, type OtherVoice } from '../../voices/index.ts';
import type { FindSound } from './planner.ts';
import type { ClipPlan, TrackPlan } from './types.ts';

/** What a planner has to know of the voices that tracks are given. */
export interface Conversions {
  voiceOf(track: TrackRow): OtherVoice | undefined;
  /** Undefined while they are being looked for. */
  piecesOf(material: Material): Piece[] | undefined;
}

/** Seconds before and after a cut in which one piece goes over into the next. */
const OVERLAP = 0.01;

interface Segment {
  piece: Piece;
  clip: ClipPlan;
}

/** A clip cut where its pieces meet. Played one after the other, these sound like the clip. */
function segmentsOf(clip: ClipPlan, pieces: readonly Piece[]): Segment[] {
  const { sampleRate } = clip.material;
  const overlap = Math.round(OVERLAP * sampleRate);
  const end = clip.offset + clip.length;
  // Right beside the clip's own ends nothing is cut: pieces reach a little further.
  const near = Math.round(MARGIN * sampleRate) - overlap;
  const cuts = pieces.map(({ from }) => from).filter((from) => from > clip.offset + near && from < end - near);
  return [clip.offset, ...cuts].map((begin, index) => {
    const next = cuts[index];
    const from = index === 0 ? begin : begin - overlap;
    const to = next === undefined ? end : next + overlap;
    const middle = (begin + (next ?? end)) / 2;
    return {
      piece: pieces.findLast((piece) => piece.from <= middle) ?? pieces[0],
      clip: {
        ...clip,
        start: clip.start + from - clip.offset,
        offset: from,
        length: to - from,
        fadeIn: index === 0 ? clip.fadeIn : 2 * overlap,
        fadeOut: next === undefined ? clip.fadeOut : 2 * overlap,
      },
    };
  });
}

/** Clips in the voices of models. What isn't ready yet, or can't be had, sounds as it was. */
export class OtherVoices {
  private readonly find: FindSound;
  private readonly piecesOf: Conversions['piecesOf'];
  private readonly playhead: () => number;
  /** The pieces that each track plays. */
  private readonly played = new Map<string, Set<string>>();

  /** `playhead` tells the sample at which it is. */
  constructor(find: FindSound, piecesOf: Conversions['piecesOf'], playhead: () => number) {
    this.find = find;
    this.piecesOf = piecesOf;
    this.playhead = playhead;
  }

  plan(
    trackId: string,
    clips: readonly ClipPlan[],
    convert: NonNullable<OtherVoice['convert']>,
  ): Required<Pick<TrackPlan, 'clips' | 'singing'>> {
    const played = new Map<string, Found>();
    this.played.set(trackId, new Set());
    let uncut = 0;
    const inVoice = ({ piece, clip }: Segment): ClipPlan => {
      const sound = convert(clip.material, piece, {
        place: `${trackId}/voice/${played.size}`,
        isPlayed: (key) => this.played.get(trackId)?.has(key) === true,
        wait: () => this.waitFor(clip),
      });
      if (!sound) return clip;
      this.played.get(trackId)!.add(sound.key);
      if (!played.has(sound.key)) played.set(sound.key, this.find(sound));
      const found = played.get(sound.key);
      if (typeof found !== 'object') return clip;
      const offset = clip.offset - piece.from + Math.round(MARGIN * found.sampleRate);
      return { ...clip, material: found, offset };
    };
    const sounding = clips.flatMap((clip) => {
      const pieces = this.piecesOf(clip.material);
      if (pieces) return segmentsOf(clip, pieces).map(inVoice);
      uncut++;
      return clip;
    });
    const done = played.values().filter((found) => found !== undefined);
    return {
      clips: sounding.sort((a, b) => a.start - b.start),
      singing: { done: [...done].length, total: played.size + uncut },
    };
  }

  /** What lies behind the playhead comes last. */
  private waitFor({ start, length }: ClipPlan): number {
    const at = this.playhead();
    return start + length > at ? Math.max(0, start - at) : Number.MAX_SAFE_INTEGER / 2 + start;
  }

  /** Nobody waits any more for what is still to be sung. */
  end(): void {
    this.played.clear();
  }
}
