import { monoOf } from '../signal/index.ts';

const WINDOW = 2048;
const HOP = WINDOW / 2;
/** How far a piece may be moved to continue the one before smoothly. */
const SEARCH = 480;
/** So little is moved what holds the beginning of a sound: nobody hears it early or late. */
const ONSET_SEARCH = 40;
/** How loud others beneath it must be, beside it, for it to be moved as far as that. */
const ONSET_TIE = 0.4;
/** The first part of a sound, which would be heard twice if a piece began within it. */
const ATTACK = 480;
const COARSE = 8;

const hann = Float32Array.from({ length: WINDOW }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / WINDOW));

type Anchors = readonly [result: number, source: number][];

/** Where in the source a frame of the result lies, or with `from` 1 the reverse. */
function along(anchors: Anchors, frame: number, from: 0 | 1 = 0): number {
  const to = from === 0 ? 1 : 0;
  let index = 0;
  while (index < anchors.length - 2 && anchors[index + 1][from] <= frame) index++;
  const start = anchors[index];
  const end = anchors[index + 1];
  return start[to] + ((frame - start[from]) * (end[to] - start[to])) / Math.max(end[from] - start[from], 1);
}

function likeness(samples: Float32Array, a: number, b: number, step: number): number {
  let product = 0;
  let power = 1e-9;
  for (let i = 0; i < HOP; i += step) {
    const x = samples[a + i] ?? 0;
    const y = samples[b + i] ?? 0;
    product += x * y;
    power += y * y;
  }
  return product / Math.sqrt(power);
}

/** A sound that begins, by its frame in the source and in the result. */
interface Onset {
  source: number;
  result: number;
}

/** What a window of the result takes from the source: about which frame on, and how far it may be moved. */
interface Piece {
  wanted: number;
  low: number;
  high: number;
  /** The beginning that it holds. */
  onset?: Onset;
}

function pieceAt(start: number, anchors: Anchors, onsets: readonly Onset[]): Piece {
  const middle = start + HOP;
  const held = onsets.filter(({ result }) => result >= start - ATTACK && result < start + WINDOW);
  if (held.length > 0) {
    const away = ({ result }: Onset) => Math.abs(result - middle);
    const onset = held.reduce((nearest, one) => (away(one) < away(nearest) ? one : nearest));
    const wanted = Math.round(onset.source + start - onset.result);
    return { wanted, low: wanted - ONSET_SEARCH, high: wanted + ONSET_SEARCH, onset };
  }
  const before = onsets.findLast(({ result }) => result < start);
  const after = onsets.find(({ result }) => result > start);
  const first = before ? Math.ceil(before.source) + ATTACK : Number.NEGATIVE_INFINITY;
  const last = Math.max(first, after ? Math.floor(after.source) - WINDOW : Number.POSITIVE_INFINITY);
  const wanted = Math.min(Math.max(Math.round(along(anchors, middle)) - HOP, first), last);
  return { wanted, low: Math.max(first, wanted - SEARCH), high: Math.min(last, wanted + SEARCH) };
}

/**
 * Where a piece continues the sound at `natural` best, and leads best to that at `next`. Of equals it is the place nearest
 * to the wanted one.
 */
function bestPlace(samples: Float32Array, natural: number, { wanted, low, high, onset }: Piece, next?: number): number {
  const search = (around: number, reach: number, step: number) => {
    const skip = step === 1 ? 2 : COARSE;
    const tie = onset ? (ONSET_TIE * likeness(samples, wanted, wanted, skip)) / ONSET_SEARCH : 0;
    const fit = (place: number) =>
      likeness(samples, natural, place, skip) -
      tie * Math.abs(place - wanted) +
      (next === undefined ? 0 : likeness(samples, next, place + HOP, skip));
    let best = around;
    let highest = fit(around);
    for (let away = step; away <= reach; away += step) {
      for (const place of [around - away, around + away]) {
        if (place < low || place > high) continue;
        const value = fit(place);
        if (value <= highest) continue;
        highest = value;
        best = place;
      }
    }
    return best;
  };
  return search(search(wanted, Math.max(wanted - low, high - wanted), COARSE), COARSE, 1);
}

/**
 * Bends sound to another speed, or several, and keeps its pitch (WSOLA). The anchors say which frames of the result
 * and of the source belong together. What begins at one of `beginnings` is heard once, and at its time.
 */
export function stretch(
  channels: Float32Array[],
  anchors: Anchors,
  beginnings: readonly { frame: number }[] = [],
): Float32Array[] {
  const length = anchors.at(-1)![0];
  const results = channels.map(() => new Float32Array(length));
  const mono = monoOf(channels);
  const onsets = beginnings.map(({ frame }) => ({ source: frame, result: along(anchors, frame, 1) }));
  let natural = Math.round(along(anchors, 0)) - HOP;
  let last: Piece | undefined;
  let piece = pieceAt(-HOP, anchors, onsets);
  for (let start = -HOP; start < length; start += HOP) {
    const next = pieceAt(start + HOP, anchors, onsets);
    // At the same speed nothing is to be cut, nor within the beginning of a sound.
    const goesOn = Math.abs(piece.wanted - natural) <= 1 || (piece.onset && piece.onset === last?.onset);
    const place = goesOn
      ? natural
      : bestPlace(mono, natural, piece, piece.onset ? undefined : next.onset && next.wanted);
    for (const [index, samples] of channels.entries()) {
      const result = results[index];
      for (let i = Math.max(0, -start); i < WINDOW && start + i < length; i++) {
        result[start + i] += (samples[place + i] ?? 0) * hann[i];
      }
    }
    natural = place + HOP;
    last = piece;
    piece = next;
  }
  return results;
}
