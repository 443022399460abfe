/*
 * Follows a melody from the project to the sound that comes out. A scale is written through the
 * engine, played with the space bar, recorded from a sound card made for the test, and turned back
 * into pitches to compare with the scale. At the end the sound server is stopped before the app,
 * to see that the engine's process still ends.
 */
import { expect, it } from 'vitest';
import { askEngine, askForPort, startMusic } from '../harness/index.ts';
import { pitchAt, SCALE, SCALE_BEAT } from '../harness/music-engine.ts';
import { isRunning } from '../harness/processes.ts';
import { startSoundCard } from '../harness/sound-card.ts';

it('plays the melody that is in the song, from the space bar to the sound card', async (context) => {
  // Gives the card a disposer so that `await using` can close it. As it is declared before the
  // app, it is closed after it, also when the test fails.
  await using card = Object.assign(await startSoundCard(context), {
    [Symbol.asyncDispose]: () => card.close(),
  });
  await using app = await startMusic({ env: { ...card.environment, KQ_MUSIC_NULL_AUDIO: '' } });
  const { page } = app;
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const [{ path }] = await page.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<{ project: string }>(page, 'project.open', { path });
  const instrument = { engine: 'synth', program: 73 };
  // Splits the scale into fours: bar 1 takes the entries 0 to 3, bar 2 those from 4 to 7.
  const bars = [1, 2].map((barNumber) => ({
    barNumber,
    notes: SCALE.slice((barNumber - 1) * 4, barNumber * 4).map((midiPitch, beat) => ({
      onsetTickInBar: beat * 960,
      durationTicks: 900,
      midiPitch,
    })),
  }));
  // The tempo follows from the length of a beat in seconds: 0.5 would give 120. The track has to
  // precede the clip that names it.
  const commands = [
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 60 / SCALE_BEAT }] },
    { cmd: 'addTrack', track: { id: 'flute', name: 'Flute', kind: 'instrument', instrument } },
    { cmd: 'writeBarClip', trackId: 'flute', startBar: 1, endBar: 2, bars },
  ];
  await askEngine(page, 'project.transact', { project, commands });
  await page.getByRole('option', { name: /Flute/ }).waitFor();

  // Listens before the key is pressed, so the first note cannot be missed.
  const hearing = await card.listen();
  await page.keyboard.press('Space');
  const place = page.locator('.mu-place output');
  await expect.poll(() => place.textContent(), { timeout: 30_000 }).toMatch(/^[3-9]/);
  const heard = () => {
    const samples = hearing.samples();
    // A busy computer may hold the sound up between or within notes.
    const times = Array.from({ length: samples.length / 2 / 48_000 / 0.05 }, (_, i) => i * 0.05);
    // The times are 0.05 seconds apart, with two channels of 48 000 samples a second: 96 000
    // samples make 20 readings.
    const pitches = times.map((time) => Math.round(pitchAt(samples, time)));
    // Keeps a reading when the next agrees with it, then drops repeats: 72, 72, 73, 74, 74 becomes
    // 72, 74.
    const steady = pitches.filter((pitch, i) => pitch === pitches[i + 1]);
    return steady.filter((pitch, i) => pitch !== steady[i - 1]);
  };
  await expect.poll(heard, { interval: 500, timeout: 15_000 }).toEqual(SCALE);
  await hearing.stop();

  // Read while the page is still there to be asked.
  const pid = await page.evaluate(() => window.enginePorts[0].pid);
  await card.stopServer();
  await app.close();
  await expect.poll(() => isRunning(pid), { message: 'the engine ends also without its sound server' }).toBe(false);
});
