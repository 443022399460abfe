/*
 * Exercises playing by hand through engine calls for step input, capture and `midi.start`, and
 * through `Keyboards` alone for the pedal. `fakeSystem` replaces the MIDI library, and the objects
 * it returns let a test change the system or send key events after the start. `vi.doMock` works on
 * later imports, and `Keyboards.start` imports the library when it runs, so the fake has to be set
 * up first.
 */
import { EventEmitter } from 'node:events';
import type { MidiStep, ProjectSnapshot, Result } from '@lumivane/core/music';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { Keyboards } from './devices.ts';

it('writes steps one after another, with chords, rests and held notes, into a clip that grows with them', async () => {
  const engine = await startMusicEngine();
  onTestFinished(engine.stop);
  await engine.edit({ cmd: 'addTrack', track: { id: 'keys', name: 'Keys', kind: 'instrument' } });
  // A bar is 3840 ticks here, so the first chord fills the last 960 ticks of bar 1.
  let atTick = 2880;
  const step = async (more: Partial<MidiStep>) => {
    const args = { trackId: 'keys', atTick, stepTicks: 960, velocity: 80, ...more };
    atTick = (await engine.call<{ nextTick: number }>('midi.step', { args, actor: 'human' })).nextTick;
  };
  await step({ pitches: [60, 64] });
  // Lengthens both notes of the chord from 960 to 1920 ticks, across the bar line and into a bar
  // that has no clip yet.
  await step({ tie: true });
  // A rest writes nothing and moves on from 4800 to 5760.
  await step({});
  await step({ pitches: [67], stepTicks: 4800 });
  expect(atTick).toBe(10_560);
  const { tables } = await engine.call<ProjectSnapshot>('project.snapshot');
  const clips = Object.values(tables.clips).filter(({ trackId }) => trackId === 'keys');
  // Bars 2 and 3 were each merged into the first clip as the steps reached them.
  expect(clips).toMatchObject([{ startBar: 1, endBar: 3 }]);
  const notes = Object.values(tables.notes).filter(({ clipId }) => clipId === clips[0]!.id);
  const written = notes.map(({ bar, onsetTickInBar, durationTicks, midiPitch }) =>
    [midiPitch, bar, onsetTickInBar, durationTicks].join(' '),
  );
  expect(written.sort()).toEqual(['60 1 2880 1920', '64 1 2880 1920', '67 2 1920 4800']);
  await expect(engine.call('midi.step', { args: { trackId: 'gone', atTick: 0, stepTicks: 1 } })).rejects.toThrow();
});

it('captures overlapping notes on a track of one voice, and forgets none before a track has got them', async () => {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const engine = await startMusicEngine();
  onTestFinished(engine.stop);
  await engine.edit(
    { cmd: 'addTrack', track: { id: 'bass', kind: 'instrument', voicing: 'mono' } },
    { cmd: 'mixer', op: { op: 'setFrozen', stripId: 'flute', path: 'flute.wav' } },
  );
  const press = (key: string, down: boolean) => engine.call('midi.key', { key, down });
  await press('KeyA', true);
  // Pressed while KeyA is still down, which gives the overlap that a mono track would refuse.
  await press('KeyS', true);
  // Real time has to pass so that the notes get a length.
  await new Promise((done) => setTimeout(done, 50));
  await press('KeyA', false);
  await press('KeyS', false);
  const capture = (track: string) => engine.call('midi.captureLast', { track, seconds: 30, atTick: 0 });
  // The refused attempt has to come first: a phrase is forgotten after its transaction succeeds,
  // so the next capture must still find both notes.
  await expect(capture('flute')).rejects.toThrow('frozen');
  expect(await capture('bass')).toEqual({ ok: true });
  const { tables } = await engine.call<ProjectSnapshot>('project.snapshot');
  const captured = Object.values(tables.notes).filter(({ clipId }) => tables.clips[clipId].trackId === 'bass');
  expect(captured.map(({ midiPitch }) => midiPitch).sort()).toEqual([60, 62]);
});

/** The system's MIDI, as the library gives it. */
function fakeSystem(...names: string[]) {
  // Read anew at each call, so a test can change the list, the held ports or the failure after the
  // keyboards have started.
  const system = { names, held: new Set<string>(), hasFailed: false };
  const ports = new Map<string, EventEmitter>();
  class Input extends EventEmitter {
    static getPortNames() {
      if (system.hasFailed) throw new Error('Internal RtMidi error');
      return system.names;
    }
    openPort(port: number) {
      if (system.held.has(system.names[port])) throw new Error('Internal RtMidi error');
      ports.set(system.names[port], this);
    }
    destroy() {}
  }
  vi.doMock('@julusian/midi', () => ({ Input }));
  onTestFinished(() => void vi.doUnmock('@julusian/midi'));
  return { system, ports };
}

it('lets notes sound for as long as the pedal is down', async () => {
  const { ports } = fakeSystem('Piano');
  const heard: string[] = [];
  const keyboards = new Keyboards(() => undefined);
  onTestFinished(() => keyboards.close());
  await keyboards.start({
    press: async (key) => void heard.push(`+${key}`),
    release: (key) => void heard.push(`-${key}`),
    releaseAll: () => undefined,
  });
  const piano = ports.get('Piano')!;
  const on = (pitch: number, velocity = 90) => piano.emit('noteon', pitch, velocity, { channel: 0 });
  on(60);
  piano.emit('cc', 64, 127, { channel: 0 });
  piano.emit('noteoff', 60, 0, { channel: 0 });
  on(64);
  // Velocity 0 counts as a release, which the pedal holds back. Striking 64 again takes it off the
  // list of held-back keys, so lifting the pedal lets go of 60 alone.
  on(64, 0);
  on(64);
  piano.emit('cc', 64, 0, { channel: 0 });
  on(64, 0);
  const keys = heard.map((one) => one.replace('midi/Piano/0/', ''));
  expect(keys).toEqual(['+60', '+64', '+64', '-60', '-64']);
});

it('says which keyboard another program has, plays the others, and takes it as soon as it is free', async () => {
  // Faking just the interval leaves timeouts and promises running for the engine.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { system, ports } = fakeSystem('Held', 'Free');
  system.held.add('Held');
  const engine = await startMusicEngine();
  onTestFinished(engine.stop);
  const started = await engine.call<Result<'midi.start'>>('midi.start');
  expect(started).toMatchObject({ inputs: ['Free'], taken: ['Held'], error: expect.stringContaining('Held') });

  // The first look fails and changes nothing; the second finds the port free. Exactly one event is
  // therefore expected.
  system.hasFailed = true;
  vi.advanceTimersByTime(2000);
  system.hasFailed = false;
  system.held.clear();
  vi.advanceTimersByTime(2000);
  const told = engine.events.filter((event) => event.ev === 'recording' && event.kind === 'devices');
  expect(told).toMatchObject([{ data: { kind: 'midi_input', inputs: ['Free', 'Held'] } }]);
  expect([...ports.keys()]).toEqual(['Free', 'Held']);
});
