/*
 * Runs the audio analysis tool end to end on music whose notes are known beforehand. Each test
 * gets a fresh engine with its own folder, has fluidsynth render a WAV into that folder, and calls
 * the tool by name as a client would. The answer is then held against the notes that went in, and
 * the project snapshot shows what was stored. File names without a folder in the arguments mean
 * files in the engine's folder, which is where the recordings are put.
 */
import { execFileSync } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { drumBeat, type Player, played } from './testing.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

/**
 * The actor matters: the same tool refuses some paths to an agent, so the tests pass 'agent:1'
 * where that is the point.
 */
const analyze = (args: object, actor = 'human') =>
  music.call<Record<string, never>>('project.tool', { name: 'tessik_analyze_audio', args, actor });

test('hears the tempo, the key and the form of a song', async (context) => {
  // Am, F, C and G, one chord for each bar. The chorus has Dm, Em, Am and E; the G sharp (56) in
  // its last chord speaks for A minor rather than C major.
  const verse = [
    [57, 60, 64],
    [53, 57, 60],
    [48, 52, 55],
    [55, 59, 62],
  ];
  const chorus = [
    [50, 53, 57],
    [52, 55, 59],
    [57, 60, 64],
    [52, 56, 59],
  ];
  // Six blocks of four bars make 24 bars, with the chorus as the third and the fifth block.
  const order = [verse, verse, chorus, verse, chorus, verse].flat();
  // Bars count from 0 here: 8 to 11 and 16 to 19 are loud. Bar 9 gives floor(9 / 4) = 2, so 120.
  const force = (bar: number) => ([2, 4].includes(Math.floor(bar / 4)) ? 120 : 60);
  const piano: Player = {
    notes: order.flatMap((chord, bar) =>
      chord.flatMap((pitch) => [0, 2].map((beat): Player['notes'][number] => [bar * 4 + beat, 1.9, pitch, force(bar)])),
    ),
  };
  const drums = drumBeat(24);
  // The drums follow the same loudness as the piano, or the choruses would stand out less. A hat
  // at beat 34.5 lies in bar 8 and gets 120.
  for (const note of drums.notes) note[3] = force(Math.floor(note[0] / 4));
  const audioPath = played(needPeer(context, 'fluidsynth'), music.folder, 'song', 92, [piano, drums]);
  // Covers the comma as decimal sign and a tag inside the text, which must be gone from the
  // result.
  await writeFile(join(music.folder, 'words.srt'), '1\n00:00:02,500 --> 00:00:04,000\nHello <i>there</i>\n\n');
  // Lyrics as older Chinese systems write them, and as Windows calls Unicode.
  await writeFile(join(music.folder, 'gbk.lrc'), Buffer.from('[00:05.00]\xc4\xe3\xba\xc3', 'latin1'));
  // The mark at the front becomes the bytes FF FE, by which the encoding can be told.
  await writeFile(join(music.folder, 'wide.lrc'), Buffer.from('\ufeff[00:06.50]雨', 'utf16le'));
  const subtitlePaths = ['words.srt', 'gbk.lrc', 'wide.lrc'];
  const asked = { audioPath: 'song.wav', subtitlePaths, registerGroove: 'live' };
  const found = await analyze(asked, 'agent:1');
  expect(audioPath).toBe(join(music.folder, 'song.wav'));
  expect(found.tempo).toMatchObject({ bpm: 92, beatsPerBar: 4, ambiguous: false });
  expect(found).toMatchObject({
    key: { name: 'A minor' },
    energyArc: { peakBar: expect.toSatisfy((bar: number) => force(bar - 1) === 120) },
    subtitles: {
      lineCount: 3,
      lines: [
        { startSeconds: 2.5, text: 'Hello there' },
        { startSeconds: 5, text: '你好' },
        { startSeconds: 6.5, text: '雨' },
      ],
    },
  });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  expect(tables.project._.grooves?.live.offsets).toHaveLength(16);
  // The name is taken by the first call, so a second groove under it is refused, even to a human.
  await expect(analyze(asked)).rejects.toThrow('live');
  // Bars count from 1 and endBar is included, while repeatOf is an index into this list from 0.
  // The two verses at the start are heard as one segment of eight bars, so the later single verse
  // repeats segment 0.
  expect((found.form as { segments: object[] }).segments).toMatchObject([
    { label: 'A', startBar: 1, endBar: 8 },
    { label: 'B', role: 'chorus', startBar: 9, endBar: 12 },
    { label: 'A', startBar: 13, endBar: 16, repeatOf: 0 },
    { label: 'B', startBar: 17, endBar: 20, repeatOf: 1 },
    { label: 'A', startBar: 21, endBar: 24 },
  ]);
});

test('writes down a melody, as a MIDI file and on a track', async (context) => {
  const midicsv = needPeer(context, 'midicsv');
  // The two 69s in a row must come out as two notes, with only the gap of a tenth of a beat
  // between them.
  const pitches = [62, 64, 66, 67, 69, 69, 66, 62, 74, 73, 71, 69];
  const notes = pitches.map((pitch, beat): Player['notes'][number] => [beat, 0.9, pitch]);
  played(needPeer(context, 'fluidsynth'), music.folder, 'tune', 120, [{ program: 40, notes }]);
  const midiPath = join(music.folder, 'heard.mid');
  const found = await analyze({ audioPath: 'tune.wav', midiPath, toTracks: { startBar: 3 } });
  const rows = execFileSync(midicsv, [midiPath], { encoding: 'utf8' })
    .split('\n')
    .map((row) => row.split(', '));
  // In a row of midicsv, field 2 is the kind of event and field 4 the pitch. A note ended by a
  // Note_on_c with velocity 0 would be counted too and break the comparison.
  expect(rows.filter((row) => row[2] === 'Note_on_c').map((row) => Number(row[4]))).toEqual(pitches);

  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  const [{ trackId }] = found.placedTracks as { trackId: string }[];
  const clip = Object.values(tables.clips).find((one) => one.trackId === trackId)!;
  expect(clip.startBar).toBe(3);
  expect(tables.tracks[trackId].name).toBe('Melody');
  const own = Object.values(tables.notes).filter(({ clipId }) => clipId === clip.id);
  // Beats since the start of bar 3, with 960 ticks to a beat and four beats to a bar: tick 960 of
  // bar 4 becomes beat 5.
  const placed = own.map(({ bar, onsetTickInBar, midiPitch }) => [(bar - 3) * 4 + onsetTickInBar / 960, midiPitch!]);
  placed.sort((a, b) => a[0] - b[0]);
  expect(placed.map(([, pitch]) => pitch)).toEqual(pitches);
  // The notes were played one beat apart, so the index is the expected beat. Measuring from the
  // first onset lets a shift of the whole melody pass; only uneven spacing counts.
  const late = placed.map(([beat], index) => beat - placed[0][0] - index);
  expect(Math.max(...late.map(Math.abs))).toBeLessThan(0.2);

  // An agent gets another name, and never the song's own.
  const again = await analyze({ audioPath: 'tune.wav', midiPath: 'heard.mid' }, 'agent:1');
  expect(again.midi).toMatchObject({ path: join(music.folder, 'heard (2).mid') });
  // The second case replaces the audioPath given before it, so it tests reading outside the
  // folder, while the first tests writing.
  for (const refused of [{ midiPath: 'Scale.tessik.json' }, { audioPath: '/etc/hostname' }])
    await expect(analyze({ audioPath: 'tune.wav', ...refused }, 'agent:1')).rejects.toThrow('path.refused');
});

test('writes down what lies before the first full bar, and does the rest where there is no groove to keep', async (context) => {
  played(needPeer(context, 'fluidsynth'), music.folder, 'hum', 120, [{ program: 40, notes: [[0, 7, 60]] }]);
  const found = await analyze({ audioPath: 'hum.wav', toTracks: { startBar: 1 }, registerGroove: 'hum' });
  // A single held note has no groove. That is reported as an issue beside the placed track and
  // does not make the call fail.
  expect(found).toMatchObject({ placedTracks: [{ noteCount: 1 }], issues: [{ code: 'analysis.no_groove' }] });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  expect(tables.project._.grooves?.hum).toBeUndefined();
});
