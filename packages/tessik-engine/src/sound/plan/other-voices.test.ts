/*
 * Checks how a clip is cut into pieces and sung by another voice while only part of it is ready.
 * One plan is made with a lookup that knows a single piece, then its clips, fades and waiting
 * order are read back, the last as the playhead moves.
 */
import { expect, test } from 'vitest';
import type { Found, MadeSound, Material, Piece } from '../../material/index.ts';
import { MARGIN, type PieceUse } from '../../voices/index.ts';
import { OtherVoices } from './other-voices.ts';
import type { ClipPlan } from './types.ts';

const RATE = 1000;
const material: Material = { file: 'take', channels: 1, frames: 30 * RATE, sampleRate: RATE };
const pieces: Piece[] = [0, 7, 13, 20].map((second, index, all) => ({
  from: second * RATE,
  to: (all[index + 1] ?? 30) * RATE,
  key: `piece ${second}`,
}));
/**
 * Ends at frame 20020 of the recording, just 20 past where the last piece begins.
 */
const clip = { material, start: 100, offset: 8 * RATE, length: 12 * RATE + 20, gain: 1, fadeIn: 3, fadeOut: 3 };

/** How loud each moment of the recording is, and by what it is sung. */
function heardIn(clips: readonly ClipPlan[]) {
  const sum = new Float64Array(14 * RATE);
  // Across the 20 shared frames one ramp falls as 20/21, 19/21 while the other rises as 1/21,
  // 2/21, so each pair adds up to 1.
  for (const { start, length, fadeIn, fadeOut } of clips)
    for (let i = 0; i < length; i++)
      sum[start + i] += Math.min(1, (i + 1) / (fadeIn + 1)) * Math.min(1, (length - i) / (fadeOut + 1));
  return sum;
}

test('what is ready of a clip sounds with its new voice, at its place, and all goes over into each other', () => {
  const uses = new Map<string, PieceUse>();
  const ready = new Map<string, Found>([['piece 13', { ...material, file: 'made' }]]);
  const find = (request: object) => ready.get((request as MadeSound).key);
  let playhead = 0;
  const voices = new OtherVoices(
    find,
    () => pieces,
    () => playhead,
  );
  const { clips, singing } = voices.plan('track', [clip], (_, { key }, use) => {
    uses.set(key, use);
    return { key, place: use.place, make: async () => undefined };
  });
  // The last piece begins so near to the clip's end that the one before it goes on.
  expect([...uses.keys()]).toEqual(['piece 7', 'piece 13']);
  expect(singing).toEqual({ done: 1, total: 2 });
  expect(clips.map(({ material: { file } }) => file)).toEqual(['take', 'made']);
  const [before, made] = clips;
  expect(made.offset).toBe(MARGIN * RATE - 10);
  expect(made.start - before.start).toBe(13 * RATE - 10 - 8 * RATE);
  // Leaves out the clip's own fades of 3 frames, where the sum is below 1.
  const loudness = heardIn(clips).subarray(100 + 3, 100 + clip.length - 3);
  expect(Math.min(...loudness)).toBeCloseTo(1, 9);
  expect(Math.max(...loudness)).toBeCloseTo(1, 9);

  const first = () => [...uses].sort((a, b) => a[1].wait() - b[1].wait())[0][0];
  expect(first()).toBe('piece 7');
  playhead = 6 * RATE;
  // The first segment ends at 5110, behind 6000, so it now waits longest; the second has begun and
  // waits 0.
  expect(first()).toBe('piece 13');
  expect(uses.get('piece 7')!.isPlayed('piece 7')).toBe(true);
  // Planning the track anew replaces its set of keys, which the earlier callbacks still look up.
  voices.plan('track', [], () => undefined);
  expect(uses.get('piece 7')!.isPlayed('piece 7')).toBe(false);
});
