/*
 * Runs the subtitle and clock helpers through the entry point of their folder, so a missing export
 * fails here too. Files are given as text and names as plain strings; nothing is read from disk.
 * Parsing, lookup by time, and pairing with a film are checked apart, and the naming cases feed
 * their result back into the lookup.
 */
import { expect, it } from 'vitest';
import { cueTextAt, formatClock, nameForMedia, parseCues, parseSubtitleName, subtitlesOf } from './index.ts';

// The first file ends a cue at 2 that starts at 3, so its end is raised to 3, and `soon --> late`
// parses to NaN and drops out. In the lyrics the empty line at 3 ends the first `la`; the one at 5
// is last and gets 10 seconds, up to 15.
it.each([
  [
    'SubRip',
    '\uFEFF2\r\n00:00:03,000 --> 00:00:02,000\r\n{\\an8}x < y &amp; z\r\n\r\n1\r\n00:00:01,500 --> 00:00:02,000\r\n<i>a&#39;s</i>\r\nb\r\n \t\r\n3\r\nsoon --> late\r\nlost',
    ["1.5-2 a's\nb", '3-3 x < y & z'],
  ],
  [
    'rolling WebVTT',
    'WEBVTT\n\nNOTE hm\n\n00:01.000 --> 00:02.000 align:start\n<v Ann>one</v>\n\n00:02.000 --> 01:00:00.000\none\n<00:02.500><c.red>two</c>',
    ['1-2 one', '2-3600 two'],
  ],
  [
    'SubStation',
    '[Events]\nDialogue: 0,0:00:01.50,0:00:02.00,Default,,0,0,0,,{\\b1}Yes, sir\\N是\nDialogue: 0,0:00:03.00,0:00:04.00,D,,0,0,0,,{\\p1}m 0 0 l 9 9',
    ['1.5-2 Yes, sir\n是'],
  ],
  ['lyrics', '[ar:Ann]\n[00:01.00][00:05.00]la\n[00:03.00]', ['1-3 la', '5-15 la']],
  ['lyrics with a colon before the hundredths', '[00:01:50]la', ['1.5-11.5 la']],
  ['prose', 'Nothing timed.', []],
])('reads the cues of %s', (_, file, expected) => {
  expect(parseCues(file).map(({ start, end, text }) => `${start}-${end} ${text}`)).toEqual(expected);
});

// An end is exclusive: at 2 `word` is gone, since 2 < 2 fails, while `sign` runs on to 9.
it('shows overlapping cues together, and none at its end', () => {
  const cues = [
    { start: 0, end: 9, text: 'sign' },
    { start: 1, end: 2, text: 'word' },
  ];
  expect([1, 2, 9].map((time) => cueTextAt(cues, time))).toEqual(['sign\nword', 'sign', '']);
});

// `notes` is too long for a language tag, so `a.notes.srt` belongs to a film called `a.notes`.
// `my.cat.srt` matches by its whole stem, which is why it comes back without `cat` as its
// language.
it('finds and orders the subtitles of a film', () => {
  const names = ['a.en.srt', 'a.zh.vtt', 'a 2.srt', 'a.notes.srt', 'a.srt', 'a.md', 'a.und-2.srt', 'my.cat.srt'];
  const of = (media: string) =>
    subtitlesOf(
      media,
      names.map((name) => ({ name })),
    );
  expect(of('a.mp4').map(({ name }) => name)).toEqual(['a.srt', 'a.zh.vtt', 'a.en.srt', 'a.und-2.srt']);
  expect(of('my.cat.mp4')).toEqual([{ name: 'my.cat.srt' }]);
});

// Taken names are compared without regard to case. Without a language the count needs a tag to
// hang on, hence `und-2`, then `und-3`.
it.each([
  ['notes.en.SRT', [], 'talk.en.srt'],
  ['notes.en.srt', ['Talk.en.srt'], 'talk.en-2.srt'],
  ['notes.srt', ['talk.srt', 'talk.und-2.srt'], 'talk.und-3.srt'],
])('names %s beside %j so that it stays with its film', (picked, taken, name) => {
  expect(nameForMedia('talk.mp4', parseSubtitleName(picked)!, taken)).toBe(name);
  expect(subtitlesOf('talk.mp4', [{ name }])).toHaveLength(1);
});

// Fractions are cut, not rounded: 65.97 gives 65 seconds, so 1:05.
it('writes times', () => {
  expect([65.97, 3665, Number.NaN].map(formatClock)).toEqual(['1:05', '1:01:05', '0:00']);
});
