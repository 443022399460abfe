/*
 * Checks which texts count as one lyric token, how `LyricEntry` carries typed words from note to
 * note, and on which side of a note a remark is placed. The entry tests run against a fake host
 * whose splitter makes one token of each character, while the open lyric box lives in the real
 * piano roll store. Each entry has to be ended, or its box would stay open in that store for the
 * next test.
 */
import { expect, it, vi } from 'vitest';
import { usePianoRoll } from '../state/index.ts';
import { noteColumns } from './columns.ts';
import { isLyricToken, LyricEntry } from './lyrics.ts';
import { placeRollTip } from './RollTip.tsx';

it('knows a single syllable or word', () => {
  // ' 月 ' passes because the text is trimmed first. 'きゃく' fails since a kana may be followed by
  // just one small kana, and 'a-b' since a hyphen may stand only at the end.
  const single = ['我', '각', 'きゃ', 'カー', '_', '～', "don't", 'hal-', 'привет', ' 月 '];
  const more = ['', '月亮', 'two words', 'きゃく', '3', 'a-b'];
  expect([single.filter((text) => !isLyricToken(text)), more.filter(isLyricToken)]).toEqual([[], []]);
});

/**
 * Notes are named n0, n1 and so on, and `index` must agree with `id`, as the entry looks notes up
 * through it.
 */
function entry(count: number, split = true) {
  const cols = noteColumns(count, 'vox');
  for (let i = 0; i < count; i++) {
    cols.id[i] = `n${i}`;
    cols.index.set(`n${i}`, i);
  }
  const commit = vi.fn(async () => {});
  const unplaced = vi.fn();
  const typed = new LyricEntry({
    cols: () => cols,
    canStart: () => true,
    firstSelected: () => 'n0',
    prepare: () => {},
    reveal: () => {},
    split: split ? async (text) => [...text].map((each) => ({ text: each, lang: 'zh' })) : null,
    commit,
    unplaced,
    changed: () => {},
  });
  return { typed, commit, unplaced, cols };
}

it('spreads a line over the notes, and tells which words found none', async () => {
  const { typed, commit, unplaced } = entry(3);
  typed.startLyric();
  expect(await typed.lyricCommit('n0', '月', 'next')).toEqual({ id: 'n1', text: '' });
  // Four tokens meet two notes: n1 takes 亮, n2 takes 代, and the rest comes back joined by a space.
  expect(await typed.lyricCommit('n1', '亮代表我', 'next')).toEqual({ id: 'n2', text: '表 我' });
  expect([typed.lyricText('n0'), typed.lyricText('n1'), typed.lyricText('n2')]).toEqual(['月', '亮', '代']);
  // The leftover text is handed back unchanged, so it is reported as unplaced and does not
  // overwrite 代 on n2.
  expect(await typed.lyricCommit('n2', '表 我', 'next')).toBeNull();
  const lyrics = ['月', '亮', '代'].map((text, at) => ({ id: `n${at}`, lyric: { text, lang: 'zh' } }));
  expect(commit.mock.calls).toEqual([[{ kind: 'lyrics', edits: lyrics, fromSplit: true }]]);
  expect(usePianoRoll.getState().lyric).toBeNull();
  typed.startLyric();
  await typed.lyricCommit('n0', '月亮代表', 'end');
  expect(unplaced.mock.calls).toEqual([['表 我'], ['表']]);
});

it('throws away what was typed when it is cancelled, and an answer that comes after that', async () => {
  const { typed, commit, cols } = entry(2);
  typed.startLyric();
  await typed.lyricCommit('n0', '月', 'next');
  // Not awaited on purpose: the split is still pending when the entry is cancelled.
  const late = typed.lyricCommit('n1', '亮', 'next');
  await typed.endLyric(false);
  expect([await late, commit.mock.calls, typed.lyricOpen]).toEqual([null, [], false]);
  typed.startLyric();
  await typed.lyricCommit('n0', '月', 'next');
  // A note that has gone from the index is dropped from the intent, which leaves nothing to
  // commit.
  cols.index.delete('n0');
  await typed.endLyric(true);
  expect(commit).not.toHaveBeenCalled();
});

it('keeps what the last note was given when the roll is closed before its words are split', async () => {
  const { typed, commit } = entry(2);
  typed.startLyric();
  await typed.lyricCommit('n0', '月', 'next');
  // 'end' closes the entry before its first await, so the `endLyric(false)` below finds nothing
  // open to cancel.
  const ended = typed.lyricCommit('n1', '亮', 'end');
  await typed.endLyric(false);
  await ended;
  const lyrics = ['月', '亮'].map((text, at) => ({ id: `n${at}`, lyric: { text, lang: 'zh' } }));
  expect(commit.mock.calls).toEqual([[{ kind: 'lyrics', edits: lyrics }]]);
});

it('places a remark beside its note, else above or below it', () => {
  const place = (x: number, y: number, width: number, area = 400) => {
    const { side } = placeRollTip({ x, y, width, height: 14 }, 120, 60, 600, area);
    return side;
  };
  expect([
    place(10, 100, 50),
    place(500, 100, 90),
    place(-50, 100, 900),
    place(-50, 20, 900),
    place(0, 40, 600, 90),
  ]).toEqual(['right', 'left', 'above', 'below', 'above']);
});
