/*
 * These tests drive a whole music engine through calls and edits, and judge it by the meters and
 * position events it sends back. Each one starts its own engine with the null audio setting in
 * place and stops it at the end. Where an event could come at once, the wait for it begins before
 * the call that causes it.
 */
import { rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';

test('recordings and instruments that were away are heard as soon as they are back', async () => {
  // The player's options take this from the environment when audio opens, so it has to be set
  // before the first play.
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const music = await startMusicEngine();
  const file = join(music.folder, 'voice.wav');
  await writeFile(
    file,
    soundFile(3, (second) => 0.5 * Math.sin(2 * Math.PI * 440 * second), 48_000),
  );
  await music.edit(
    { cmd: 'setStrip', stripId: 'flute', mute: true },
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'voice', startTick: 0, path: 'voice.wav' },
  );
  // Plays from the start and returns the highest first value of the strip's four. It ends at the
  // first peak above 0.1, so silence takes 41 meters events to establish.
  const loudest = async (strip: string) => {
    await music.call('transport.seekTick', { tick: 0 });
    await music.call('transport.play');
    let peak = 0;
    let count = 0;
    await music.until((event) => {
      if (event.ev !== 'meters') return false;
      const levels = new Float32Array(event.bin!.slice().buffer);
      peak = Math.max(peak, levels[event.strips!.indexOf(strip) * 4]);
      return peak > 0.1 || ++count > 40;
    });
    await music.call('transport.stop');
    return peak;
  };
  // No edit follows either rename: play() has to notice the change itself, by asking the planner
  // to look again.
  await rename(file, `${file}.away`);
  expect(await loudest('voice')).toBe(0);
  await rename(`${file}.away`, file);
  expect(await loudest('voice')).toBeGreaterThan(0.1);

  await music.edit(
    { cmd: 'setStrip', stripId: 'voice', mute: true },
    { cmd: 'setStrip', stripId: 'flute', mute: false },
    { cmd: 'updateTrack', trackId: 'flute', instrument: { engine: 'sfz', asset: { path: 'tones.sfz' } } },
  );
  expect(await loudest('flute')).toBeLessThan(0.1);
  await writeFile(join(music.folder, 'tones.sfz'), '<region> sample=voice.wav');
  expect(await loudest('flute')).toBeGreaterThan(0.1);
  await music.stop();
});

test('from its end a song begins anew, with the loop if there is one', async () => {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const music = await startMusicEngine();
  // Bar 2 starts at tick 3840, so a loop of that bar alone restarts there, and without a loop the
  // song restarts at 0.
  for (const [region, from] of [[[2, 2], 3840] as const, [null, 0] as const]) {
    await music.call('transport.setLoopBars', { region });
    await music.call('transport.seekBar', { bar: 3 });
    const begun = music.until((event) => event.ev === 'position' && event.playing);
    await music.call('transport.play');
    expect(await begun).toMatchObject({ tick: from });
    await music.call('transport.stop');
  }
  await music.stop();
});

test('a playhead that was sent to a bar stands in it at any tempo', async () => {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const music = await startMusicEngine();
  // This tempo puts the bar between two samples: with four beats at 48,000 Hz, bar 2 starts near
  // sample 93,317.13. Seeking rounds that to 93,317, just before the bar, yet the tick must still
  // read 3840.
  await music.edit({ cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 123.45 }] });
  await music.call('transport.play');
  await music.until((event) => event.ev === 'position' && event.playing);
  await music.call('transport.stop');
  await music.call('transport.seekBar', { bar: 2 });
  // The first is told by the engine itself, later ones by its player.
  for (let told = 0; told < 3; told++)
    expect(await music.until((event) => event.ev === 'position')).toMatchObject({ playing: false, tick: 3840 });
  await music.stop();
});

test('a track is muted at once also while only a key of it sounds, and right after another edit', async () => {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const music = await startMusicEngine();
  // The comparison with 1e-4 is evaluated first, and its result is then matched with wanted.
  const heard = (wanted: boolean) =>
    music.until((event) => {
      if (event.ev !== 'meters') return false;
      const levels = new Float32Array(event.bin!.slice().buffer);
      return levels[event.strips!.indexOf('flute') * 4] > 1e-4 === wanted;
    });
  await music.call('transport.audition', { track: 'flute', midiPitch: 60 });
  const waits: number[] = [];
  // A busy computer may be late, but not each time.
  for (let round = 0; round < 4; round++) {
    await heard(true);
    await music.edit({ cmd: 'setStrip', stripId: 'flute', pan: round / 10 });
    // The pan edit has just caused a plan. If the 250 ms pause between plans applied to a held
    // key, the mute would wait about 230 ms more, beyond the limit of 150.
    await setTimeout(20);
    const asked = performance.now();
    await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: true });
    await heard(false);
    waits.push(performance.now() - asked);
    await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: false });
  }
  expect(Math.min(...waits)).toBeLessThan(150);
  await music.stop();
});
