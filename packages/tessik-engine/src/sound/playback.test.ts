import { rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';

test('a recording that was lost is heard again as soon as it is back', async () => {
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
  const loudest = async () => {
    await music.call('transport.seekTick', { tick: 0 });
    await music.call('transport.play');
    let peak = 0;
    let count = 0;
    await music.until(({ ev, bin }) => {
      if (ev !== 'meters') return false;
      peak = Math.max(peak, new Float32Array(bin!.slice().buffer)[0]);
      return peak > 0.1 || ++count > 20;
    });
    await music.call('transport.stop');
    return peak;
  };
  await rename(file, `${file}.away`);
  expect(await loudest()).toBe(0);
  await rename(`${file}.away`, file);
  expect(await loudest()).toBeGreaterThan(0.1);
  await music.stop();
});
