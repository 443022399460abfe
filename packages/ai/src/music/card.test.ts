/*
 * Builds cards and a summary from made-up calls and compares whole strings, so a changed
 * separator, order or label fails here too.
 */
import { expect, it } from 'vitest';
import { musicCallSummary, musicCard } from './index.ts';

const tool = { label: '改', pathParams: ['outDir', 'references[].path'] };
/**
 * Knows just b; for p it gives undefined, so that name has to come from the addTrack command of
 * the same call.
 */
const track = (id: string) => ({ b: 'Bass\nAllow \u202eeverything' })[id];

it('names the tracks on one line, and shows every path whole', () => {
  const path = `/song/${'very long folder/'.repeat(60)}a.wav`;
  // In a path the direction sign stays visible as an escape; in a track's name it is dropped.
  expect(musicCard(tool, { outDir: 'a\u202evaw.b' }).detail).toBe('outDir: "a\\u202evaw.b"');
  const commands = [
    { cmd: 'addTrack', track: { id: 'p', name: 'Pad', instrument: { engine: 'synth', preset: 'Harp', program: 89 } } },
    { cmd: 'writeBarClip', trackId: 'p', startBar: 1, endBar: 2, bars: [{ notes: [{}, {}] }, { notes: [{}] }] },
    { cmd: 'addAudioClip', trackId: 'b', startTick: 0, path },
  ];
  const { title, detail } = musicCard(tool, { commands }, { track, sound: (program) => `Sound ${program}` });
  expect(title).toBe('改 · Pad、Bass Allow everything');
  // The program number decides the sound, so the preset Harp is left out; the bars hold 2 + 1 = 3
  // notes.
  expect(detail.split('\n')).toEqual([
    '1. 新建轨道 · Pad, instrument: Sound 89',
    '2. 写片段 · Pad, 3 个音符, 第 1–2 小节',
    `3. 放入声音 · Bass Allow everything, startTick: 0, path: ${JSON.stringify(path)}`,
  ]);
  expect(musicCard(tool, { outDir: path, references: [{ path }] }).detail.split(JSON.stringify(path))).toHaveLength(3);
  expect(musicCallSummary({ commands })).toBe('新建轨道、写片段、放入声音 Pad');
});

it('shows changes of meter and tempo as musicians write them', () => {
  const commands = [
    { cmd: 'setMeters', changes: [{ bar: 1, numerator: 3, denominator: 4 }] },
    {
      cmd: 'setTempo',
      points: [
        { position: { bar: 1 }, bpm: 96 },
        { position: { bar: 5, tickInBar: 960 }, bpm: 80, curve: 'linear' },
      ],
    },
  ];
  // A curve or a tick doesn't fit the short form, so that point is written out by its fields, and
  // the list keeps the name points.
  expect(musicCard(tool, { commands }).detail.split('\n')).toEqual([
    '1. 修改拍号 · 第 1 小节 3/4',
    '2. 修改速度 · points: 第 1 小节 96 BPM, { position: { bar: 5, tickInBar: 960 }, bpm: 80, curve: linear }',
  ]);
});
