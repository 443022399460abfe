/*
 * Runs the whole engine against a test sound card, or with sound output switched off, and judges
 * it by the events it sends and the samples the card receives. Tests start the card before the
 * engine and leave the closing of both to `afterEach`. Environment variables are changed before
 * `start()`. Where an event answers an action, the wait for it is mostly set up before the action,
 * so that it can't be missed.
 */
import type { EngineEvent, PositionEvent, TransportState } from '@lumivane/core/music';
import { afterEach, expect, test } from 'vitest';
import { pitchAt, SCALE, SCALE_BEAT, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { SOUND_RATE, startSoundCard } from '../../../../tests/harness/sound-card.ts';

const closing: (() => Promise<void>)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list for the next test, and the reversal stops the engine before the
  // card it plays to.
  for (const close of closing.splice(0).reverse()) await close();
  delete process.env.KQ_MUSIC_NULL_AUDIO;
});

async function start() {
  const music = await startMusicEngine();
  closing.push(music.stop);
  return music;
}

const isPosition = (event: { ev: string }): event is PositionEvent => event.ev === 'position';

const isAboutDevices = (event: EngineEvent): event is Extract<EngineEvent, { ev: 'recording'; kind: 'devices' }> =>
  event.ev === 'recording' && event.kind === 'devices';

/** Without the silence before the first sound. */
function fromFirstSound(samples: Float32Array): Float32Array {
  // No sample above the threshold gives -1 and so an empty result, which the muting test takes as
  // silence. Otherwise an odd index steps back by one, 7 to 6, so that the left and right samples
  // stay paired.
  const first = samples.findIndex((sample) => Math.abs(sample) > 0.002);
  return samples.subarray(first < 0 ? samples.length : first - (first % 2));
}

test('what reaches the sound card has the song’s pitches and tempo, and muting silences it', {
  retry: 3,
}, async (context) => {
  const card = await startSoundCard(context);
  closing.push(card.close);
  const music = await start();
  expect(await music.call('audio.devices')).toMatchObject({ outputs: [{ id: 'out' }, { id: 'second' }] });
  expect(await music.call('audio.start')).not.toHaveProperty('silent');
  await music.call('transport.waitLive', { timeoutMs: 20_000 });

  // Listening starts before playing, so the first note is caught whole; the silence ahead of it is
  // cut off afterwards.
  const hearing = await card.listen();
  await music.call('transport.play');
  await music.until((event) => isPosition(event) && !event.playing);
  const heard = fromFirstSound((await hearing.stop()).samples);
  // Each pitch is taken 0.12 s into its beat, counted from the first sound. A wrong tempo would
  // move these points into neighbouring notes, so this one comparison checks tempo as well as
  // pitch.
  const pitches = SCALE.map((_, beat) => Math.round(pitchAt(heard, beat * SCALE_BEAT + 0.12, SOUND_RATE)));
  expect(pitches).toEqual(SCALE);

  await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: true });
  await music.call('audio.setOutputDevice', { deviceId: 'second' });
  const silence = await card.listen('second');
  await music.call('transport.play');
  // The playhead has to get past tick 2000 first; otherwise the silence could just mean that
  // nothing had been played yet.
  await music.until((event) => isPosition(event) && event.playing && event.tick > 2000);
  expect(fromFirstSound((await silence.stop()).samples)).toHaveLength(0);
  const unmuted = await card.listen('second');
  await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: false });
  await music.until((event) => isPosition(event) && event.tick > 5000);
  // Samples come in pairs, so more than `SOUND_RATE` of them is over half a second of sound.
  expect(fromFirstSound((await unmuted.stop()).samples).length).toBeGreaterThan(SOUND_RATE);
});

test('an output that goes away is replaced, and the user hears of it', async (context) => {
  const card = await startSoundCard(context);
  closing.push(card.close);
  const music = await start();
  await music.call('audio.start', { deviceId: 'second' });
  // The loop keeps the song from ending while the loss is noticed: the worker looks for the chosen
  // output every three seconds or so, and without a stalled clock only while the player isn't
  // resting.
  await music.call('transport.setLoopBars', { region: [1, 2] });
  await music.call('transport.play');
  await music.until((event) => isPosition(event) && event.tick > 500);
  const replaced = music.until((event) => isAboutDevices(event) && 'switched' in event.data);
  await card.unplug('second');
  expect(await replaced).toMatchObject({
    kind: 'devices',
    data: { kind: 'audio_output', switched: { to: { deviceName: 'out' }, fallback: true } },
  });
  const hearing = await card.listen('out');
  // The playhead was already past 500, so a tick below that means the loop has begun again. Only
  // then does passing 2000 prove that the song played on while the new output was being recorded.
  await music.until((event) => isPosition(event) && event.tick < 500);
  await music.until((event) => isPosition(event) && event.tick > 2000);
  expect(fromFirstSound((await hearing.stop()).samples).length).toBeGreaterThan(SOUND_RATE / 2);
});

test('a start that names no output goes to the system’s own, also after another could not be used', async (context) => {
  const card = await startSoundCard(context);
  closing.push(card.close);
  const music = await start();
  await expect(music.call('audio.start', { deviceId: 'gone' })).rejects.toThrow('No sound device');
  expect(await music.call('audio.start')).not.toHaveProperty('silent');
  // Leaves `second` as the last choice, so that the start without a `deviceId` has something to
  // forget; the sound must then arrive at `out`.
  await music.call('audio.setOutputDevice', { deviceId: 'second' });
  await music.call('audio.stop');
  await music.call('audio.start');
  const hearing = await card.listen('out');
  await music.call('transport.play');
  await music.until((event) => isPosition(event) && event.tick > 2000);
  expect(fromFirstSound((await hearing.stop()).samples).length).toBeGreaterThan(SOUND_RATE / 2);
});

test('a sound server is found where ALSA itself knows no way to it', async (context) => {
  const card = await startSoundCard(context);
  closing.push(card.close);
  // `orThroughServer` gives up at once when this variable is set, so it has to go before the
  // engine starts for the way through the server to be tried.
  delete process.env.ALSA_CONFIG_PATH;
  const music = await start();
  expect(await music.call('audio.start')).not.toHaveProperty('silent');
});

test('a sound server that crashes takes nothing with it, and is used again when it is back', async (context) => {
  const card = await startSoundCard(context);
  closing.push(card.close);
  const music = await start();
  await music.call('audio.start');
  // Waits for a device event whose data has this key, whatever its value.
  const told = (has: string) => music.until((event) => isAboutDevices(event) && has in event.data);
  const failed = told('switchFailed');
  await card.stopServer();
  await music.call('transport.play');
  expect(await failed).toMatchObject({
    data: { switchFailed: { running: false, error: expect.stringContaining('No sound device can be used') } },
  });
  // Standing still beyond tick 7000 means that the song ran on to its end although the server was
  // gone.
  await music.until((event) => isPosition(event) && !event.playing && event.tick > 7000);
  const back = told('switched');
  await card.startServer();
  // While silent, the worker tries the device again at growing intervals, so this comes with its
  // next try and not at once.
  expect(await back).toMatchObject({ data: { switched: { reason: 'recover' } } });
});

test('without a device the playhead moves all the same, loops, and is where it was put', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  await music.call('transport.seekBar', { bar: 2 });
  // Bar 1 begins at tick 0 and a bar has 3840 ticks here, so bar 2 begins at 3840.
  expect(await music.call<TransportState>('transport.state')).toMatchObject({ position: { tick: 3840 } });
  expect(await music.call('audio.start')).toMatchObject({ silent: 'Sound output is switched off' });

  await music.call('transport.setLoopTicks', { region: [3840, 4800] });
  const began = performance.now();
  const jumps: number[] = [];
  await music.call('transport.play');
  await music.until((event) => {
    if (!isPosition(event)) return false;
    expect(event.tick).toBeGreaterThanOrEqual(3840);
    // The loop ends at 4800; the bound leaves 100 ticks of slack.
    expect(event.tick).toBeLessThan(4900);
    if (jumps.at(-1) !== event.jumpGen) jumps.push(event.jumpGen);
    // Four generations are three changes. Even if the first came from starting to play, two full
    // rounds of the loop lie between them, which is the least time asked for below.
    return jumps.length > 3;
  });
  expect((performance.now() - began) / 1000).toBeGreaterThan(2 * SCALE_BEAT);
  const meters = await music.until((event) => event.ev === 'meters');
  expect(meters).toMatchObject({ strips: ['master', 'flute'], extra: 3 });
  const levels = new Float32Array(meters.bin!.slice().buffer);
  // Seven floats for each of two strips, so the buffer must hold exactly 56 bytes.
  expect(levels).toHaveLength(2 * 7);
  expect(levels[0]).toBeGreaterThan(0.01);
  expect(levels[0]).toBe(levels[4]);

  await music.call('transport.stop');
  // Tick 960 lies outside the loop, which must not pull a standing playhead back in.
  await music.call('transport.seekTick', { tick: 960 });
  expect(await music.call('transport.state')).toMatchObject({ playing: false, position: { tick: 960 } });
});

test('the playhead keeps its bar when the tempo has changed a moment before', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  const setTempos = async (...tempos: number[]) => {
    // Edits go one by one, so the song really passes through each tempo and ends on the last.
    for (const bpm of tempos) await music.edit({ cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm }] });
  };
  await music.call('audio.start');
  await music.call('transport.waitLive', { timeoutMs: 20_000 });
  // With four beats to the bar, bar 2 begins 3.43 s in at 70 bpm but 1.6 s in at 150. A playhead
  // remembered only as a sample would therefore land elsewhere after the second change.
  await setTempos(140, 70);
  await music.call('transport.seekBar', { bar: 2 });
  await music.call('transport.waitLive', { timeoutMs: 20_000 });
  const { position } = await music.call<TransportState>('transport.state');
  expect(position.tick).toBeCloseTo(3840, 0);

  // Its sample is now one past the song's end.
  await setTempos(140, 150);
  const playing = music.until((event) => isPosition(event) && event.playing);
  // No `waitLive` comes before this, so playing may be asked for while the new tempo is still on
  // its way to the player.
  await music.call('transport.play');
  expect(((await playing) as PositionEvent).tick).toBeGreaterThan(3839);
});

test('windows hear seldom of a playhead that stands, but need not wait for it', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  await music.call('audio.start');
  await music.call('transport.waitLive', { timeoutMs: 20_000 });
  const levels = () => music.until(({ ev }) => ev === 'meters');
  // Whatever it is told keeps the player from resting for two seconds.
  await music.call('transport.setMetronome', { on: false });
  await levels();
  // Drops what came earlier, so that positions are counted over the same span as the 20 level
  // reports. Fewer than 10 of them means that at least half were held back.
  music.events.length = 0;
  // The player tells the levels as often as the place.
  for (let report = 0; report < 20; report++) await levels();
  const told = music.events.filter(isPosition).length;
  expect(told).toBeGreaterThan(1);
  expect(told).toBeLessThan(10);
});
