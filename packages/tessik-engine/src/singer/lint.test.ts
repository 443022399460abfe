/*
 * Runs a whole music engine, writes lyrics into a vocal track and compares what the lint tells,
 * note by note. One test covers words that can't be read or sung, before and after the track has a
 * voicebank; the other covers stress against the beat.
 */
import type { Issue } from '@lumivane/core/music';
import { expect, onTestFinished, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';

/**
 * The index gives the id, n0 to n6. Pitch 80 of n5 is the one far from the rest.
 */
const SONG: [text: string, lang: string, midiPitch: number][] = [
  ['さ', 'ja', 50],
  ['桜', 'ja', 50],
  ['爱', 'zh', 50],
  ['love', 'en', 50],
  ['', 'ja', 50],
  ['-', 'ja', 80],
  ['啊', 'zh', 51],
];

test('tells which words a singer can’t sing as they are written', async () => {
  const music = await startMusicEngine();
  // Registered before anything can fail, so the engine stops after a failed expectation too.
  onTestFinished(() => music.stop());
  const notes = SONG.map(([text, lang, midiPitch], index) => ({
    id: `n${index}`,
    onsetTickInBar: index * 480,
    durationTicks: 480,
    midiPitch,
    lyric: { text, lang, ...(index === 5 && { breathAfter: true }) },
  }));
  await music.edit(
    { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'voice', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes }] },
  );
  // Shortens track:voice/note:n1 to n1, the part after the last colon, and adds the code.
  const lint = async () => {
    const { issues } = await music.call<{ issues: Issue[] }>('project.lintLyrics', { track: 'voice' });
    return issues.map(({ code, where }) => `${where?.split(':').at(-1)} ${code}`);
  };
  // Without a voicebank there is no range to compare with, so n5 passes here, and so does the
  // English word.
  expect(await lint()).toEqual(['n1 lyrics.unreadable', 'n4 lyrics.no_words']);

  const voicebank = { packId: 'builtin-voice', path: '.' };
  await music.edit({ cmd: 'updateTrack', trackId: 'voice', vocal: { voicebank } });
  // With the voice, love gets its nearest sound and 80 lies outside the range; 50 and 51 stay
  // inside.
  expect(await lint()).toEqual([
    'n1 lyrics.unreadable',
    'n3 lyrics.near_sound',
    'n4 lyrics.no_words',
    'n5 lyrics.out_of_range',
  ]);

  // An agent is told at once, of what it has written and by kind.
  const clip = { trackId: 'voice', startBar: 2, endBar: 2 };
  const words = ['桜', '花', '歌'].map((text, index) => ({
    ...notes[index],
    id: `m${index}`,
    lyric: { text, lang: 'ja' },
  }));
  const args = { ...clip, bars: [{ barNumber: 2, notes: words }] };
  const written = await music.call<{ issues: Issue[] }>('project.tool', {
    name: 'tessik_write_bar_clip',
    args,
    actor: 'agent:1',
  });
  // Three unreadable words make one issue, as the array has to match in length, and the message
  // holds their number.
  expect(written.issues).toMatchObject([{ code: 'lyrics.unreadable', message: expect.stringContaining('3') }]);
});

test('hears where a word loses its stress to the beat', async () => {
  const music = await startMusicEngine();
  onTestFinished(() => music.stop());
  // Each bar: its notes by the eighth on which they begin, how many they last, and their text.
  const bars: [at: number, length: number, text: string][][] = [
    [
      [0, 2, 'ma-'],
      [2, 2, 'gic'],
      [6, 2, 'ma-'],
    ],
    [
      [0, 2, 'gic'],
      // The longer note has the stress.
      [4, 1, 'to-'],
      [5, 2, 'day'],
      [7, 1, 're-'],
    ],
    // It may be the verb.
    [[0, 2, 'cord']],
    [
      [2, 2, 'ma-'],
      [4, 2, 'gic'],
      // It comes ahead of the first beat.
      [7, 2, 'ma-'],
    ],
    [[4, 2, 'gic']],
  ];
  // An id is bar and eighth, so 2.0 begins bar 2. An eighth has 480 ticks: the last note of bar 4
  // begins at 3360 and ends at 4320, beyond the 3840 of eight eighths.
  const written = bars.map((notes, index) => ({
    barNumber: index + 1,
    notes: notes.map(([at, length, text]) => ({
      ...{ id: `${index + 1}.${at}`, onsetTickInBar: at * 480, durationTicks: length * 480, midiPitch: 60 },
      lyric: { text, lang: 'en' },
    })),
  }));
  await music.edit(
    { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'voice', startBar: 1, endBar: 5, bars: written },
  );
  const { issues } = await music.call<{ issues: Issue[] }>('project.lintLyrics', { track: 'voice' });
  // Two places are told: gic on the first beat of bar 2, its ma- in the bar before, and gic at the
  // fourth eighth of bar 4, after ma- at the second. No voicebank is needed for either.
  expect(issues.map(({ code, where }) => `${where?.split(':').at(-1)} ${code}`)).toEqual([
    '2.0 lyrics.stress.downbeat.strong',
    '4.4 lyrics.stress.beat.strong',
  ]);
});
