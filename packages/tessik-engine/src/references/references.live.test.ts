/*
 * Runs the engine against the harness's sound card and tells the reference from the mix by the
 * pitch that comes out. The steps build on each other: the reference is chosen before playback
 * starts, the mix is brought back while it runs, and at the end two requests compete.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PositionEvent, ReferenceListening } from '@lumivane/core/music';
import { expect, onTestFinished, test } from 'vitest';
import { pitchAt, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { SOUND_RATE as RATE, startSoundCard } from '../../../../tests/harness/sound-card.ts';
import { encodeWav } from '../signal/index.ts';

test('a reference is heard in the place of the mix, as loud as that, and then the mix again', async (context) => {
  const card = await startSoundCard(context);
  onTestFinished(card.close);
  const music = await startMusicEngine();
  onTestFinished(music.stop);
  // At 0.9 of full scale the tone is loud, so matching has to turn it down; the check for less
  // than -3 dB rests on this.
  const tone = Float32Array.from({ length: 8 * RATE }, (_, i) => 0.9 * Math.sin((2 * Math.PI * 220 * i) / RATE));
  await writeFile(join(music.folder, 'tone.wav'), encodeWav(tone, { sampleRate: RATE, channels: 1 }));
  await music.edit({ cmd: 'setMetadata', references: [{ id: 'ref1', name: 'Tone', path: 'tone.wav' }] });
  const listen = (wanted: string) => music.call<ReferenceListening>('transport.referenceAb', { listen: wanted });
  await expect(listen('gone')).rejects.toThrow('no longer exists');

  const { listening, gainDb } = await listen('ref1');
  expect(listening).toBe('ref1');
  expect(gainDb).toBeLessThan(-3);
  await music.call('transport.waitLive', { timeoutMs: 20_000 });
  await music.call('transport.setLoopTicks', { region: [0, 960] });
  // `tick` is compared with milliseconds of the clock since the call, not with musical ticks; a
  // position event during playback must also arrive before the wait ends.
  const at = async (tick: number) => {
    const start = Date.now();
    await music.until(
      (event) => event.ev === 'position' && (event as PositionEvent).playing && Date.now() - start > tick,
    );
  };
  /** Listens again where a busy computer has broken the sound off. */
  const heard = async (tries = 5): Promise<number> => {
    const hearing = await card.listen();
    await at(1200);
    const { samples } = await hearing.stop();
    const pitch = Math.round(pitchAt(samples, samples.length / 2 / RATE - 0.4));
    // Five recordings at most. The last result is returned even when it is NaN, and then the
    // comparison fails.
    return Number.isNaN(pitch) && tries > 1 ? heard(tries - 1) : pitch;
  };
  await music.call('transport.play');
  await at(500);
  // 220 Hz is key 57: 69 + 12 · log2(220 / 440).
  expect(await heard()).toBe(57);
  await listen('mix');
  await at(300);
  expect(await heard()).toBe(60);

  // Who asks last is right, though the first answer takes longer.
  await music.edit({ cmd: 'setStrip', stripId: 'flute', faderDb: -6 });
  // The second request is sent without waiting for the first, so it can overtake the measurement.
  await Promise.all([listen('ref1'), listen('mix')]);
  // Without `listen` the call only reports the state.
  expect(await music.call('transport.referenceAb')).toMatchObject({ listening: 'mix' });
}, 60_000);
