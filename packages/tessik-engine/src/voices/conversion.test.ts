/*
 * Runs a whole music engine for each test and judges voice conversion from outside: by the answers
 * of the tool, the events of playback and the pitch measured in an exported mix. `start` builds
 * the common song, a steady A of 220 Hz, which is note 57, beside a folder with a voice. Expected
 * pitches are therefore written as 57 plus the transposition. A result of plain 57 means that the
 * track kept its own sound.
 */
import { mkdirSync, readFileSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Issue } from '@lumivane/core/music';
import iconv from 'iconv-lite';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { decodeWhole } from '../material/index.ts';
import { ENDLESS, NetworkProcess } from '../networks/index.ts';
import { testEncoder, testVoice } from '../networks/testing-voices.ts';
import { encodeWav, findPitch } from '../signal/index.ts';

const RATE = 48_000;

interface Answer {
  consent?: string;
  pendingUserConsent?: { modelHash: string; text: string };
  issues: { code: string }[];
}
type Exported = { path: string; unconverted?: { track: string; issue: Issue }[] };

/** A song with a recording of an A, and a folder with a voice that has no encoder yet. */
async function start(seconds = 2) {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  const music = await startMusicEngine();
  // Registered inside `start`, so the engine is stopped even when a test fails halfway.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await music.stop();
  });
  // Two channels interleaved: `i >> 1` gives both samples of a frame the same value. Two seconds
  // make 192,000 numbers, which are 96,000 frames.
  const samples = Float32Array.from(
    { length: seconds * 2 * RATE },
    (_, i) => 0.2 * Math.sin((2 * Math.PI * 220 * (i >> 1)) / RATE),
  );
  writeFileSync(join(music.folder, 'take.wav'), encodeWav(samples, { sampleRate: RATE }, { bitDepth: '32f' }));
  const model = join(music.folder, 'alto');
  mkdirSync(model);
  writeFileSync(join(model, 'alto.onnx'), testVoice());
  // Not UTF-8 on purpose: the terms must be decoded properly before the user is asked to agree to
  // them.
  writeFileSync(join(model, 'readme.txt'), iconv.encode('只能用来唱歌，不能用来说话', 'gb18030'));
  // The flute is muted so that the pitch found in the mix is that of the take.
  await music.edit(
    { cmd: 'addTrack', track: { id: 'take', name: 'Take', kind: 'audio' } },
    { cmd: 'addAudioClip', id: 'clip', trackId: 'take', startTick: 0, path: 'take.wav' },
    { cmd: 'setStrip', stripId: 'flute', mute: true },
  );
  // The actor matters: consent counts from a human, not from an agent.
  const change = (args: object, actor = 'human') =>
    music.call<Answer>('project.tool', {
      name: 'tessik_set_voice_conversion',
      args: { trackId: 'take', ...args },
      actor,
    });
  // Each export is asked to write to the same path, so read one before making the next.
  const mix = () => music.call<Exported>('export.mix', { path: join(music.folder, 'mix.wav') });
  // Pitch comes in hundredths of a second, so second 1 is index 100. There 220 Hz gives 5700
  // cents, hence 57; rounding forgives less than half a semitone.
  const heard = async (second = 1) => {
    const { channelData, sampleRate } = await decodeWhole((await mix()).path);
    return Math.round(findPitch(channelData[0], sampleRate).cents[second * 100] / 100);
  };
  /** Resolves when the playing song tells just these reasons for tracks that keep their own voice. */
  const told = (...codes: string[]) =>
    music.until(
      (event) => event.ev === 'prepare' && event.voices?.map(({ issue }) => issue.code).join() === codes.join(),
    );
  return { ...music, model, change, mix, heard, told };
}

test('a track sounds with another voice once the user has agreed', async () => {
  const { model, change, heard, folder } = await start();
  // Sorts before `alto.onnx` and so is inspected first. Its fault must not hide the good voice.
  writeFileSync(join(model, 'a.onnx'), 'damaged');
  const asked = await change({ modelRef: model, transpose: 7 });
  expect(asked).toMatchObject({
    pendingUserConsent: { text: '只能用来唱歌，不能用来说话' },
    issues: [{ code: 'voice.encoder_missing' }],
  });
  // The encoder arrives after the first look, so the model is named again to have the folder
  // searched anew.
  writeFileSync(join(model, 'encoder.onnx'), testEncoder());
  expect((await change({ modelRef: model })).issues).toEqual([]);
  // Nothing is missing now but the consent, and without it the track keeps its own sound.
  expect(await heard()).toBe(57);
  // What an agent says of it doesn't count.
  expect(await change({ consent: true }, 'agent:1')).toHaveProperty('pendingUserConsent');
  expect(await change({ consent: true })).toMatchObject({ consent: 'confirmed' });
  // The 7 was given with the first call and has outlasted the later ones that didn't name it.
  expect(await heard()).toBe(57 + 7);
  // Once the user has agreed, an agent may change the numbers without a new question.
  expect(await change({ transpose: -12 }, 'agent:1')).toMatchObject({ consent: 'confirmed' });
  expect(await heard()).toBe(57 - 12);
  // Whoever takes a change back has agreed before; who has withdrawn that is asked anew.
  await change({ modelRef: null });
  // An agent can't bring the consent back by naming the model, while the user can, as the next
  // line shows.
  expect(await change({ modelRef: model }, 'agent:1')).toHaveProperty('pendingUserConsent');
  expect(await change({ modelRef: model })).toMatchObject({ consent: 'confirmed' });
  await change({ consent: false });
  expect(await change({ modelRef: model })).toHaveProperty('pendingUserConsent');
  // Another file at its place is another voice: the user has not seen its terms.
  writeFileSync(join(model, 'alto.onnx'), Buffer.concat([testVoice(), Buffer.from([0x32, 0])]));
  // The first yes only brings up the question for the new file; it takes a second one to confirm.
  expect(await change({ consent: true })).toHaveProperty('pendingUserConsent');
  expect(await change({ consent: true })).toMatchObject({ consent: 'confirmed' });
  await change({ modelRef: null });
  await expect(change({})).rejects.toThrow('modelRef');
  // This folder has no network directly in it, and the search doesn't go down into `alto`.
  await expect(change({ modelRef: folder })).rejects.toThrow('voice.model_unavailable');
});

test('what a voice lacks is said, and heard at once when it is there, though nobody edits the song', async () => {
  const { model, change, call, edit, mix, told, folder } = await start();
  // Loading the voice records its digest here, by which it is found later although the song names
  // a path that doesn't exist.
  const { pendingUserConsent } = await change({ modelRef: model });
  // The song says that somebody has agreed, but that was on another computer.
  const modelHash = pendingUserConsent!.modelHash;
  // Both digests match, so the song's consent reads as valid. What is lacking is the agreement
  // stored on this computer.
  const conversion = { model: '/elsewhere/alto', modelHash, consent: { statement: '', modelHash } };
  await edit({ cmd: 'updateTrack', trackId: 'take', voiceConversion: conversion });
  // The wait begins before the playback does, so that the event can't slip by unheard.
  const waits = told('voice.consent');
  await call('audio.start');
  await waits;
  expect(await mix()).toMatchObject({ unconverted: [{ track: 'Take', issue: { code: 'voice.consent' } }] });
  expect(await call('project.missing')).toMatchObject({ voices: [{ issue: { code: 'voice.consent' } }] });

  // Consent is checked before the encoder, so this reason shows up only after the user has agreed.
  const lacks = told('voice.encoder_missing');
  expect(await change({ consent: true })).toMatchObject({ consent: 'confirmed' });
  await lacks;
  // Without codes this waits for an event whose list of voices is there but empty.
  const isWhole = told();
  // A folder apart from the voice's: an encoder from elsewhere serves where none lies beside the
  // voice.
  const other = join(folder, 'encoder');
  mkdirSync(other);
  writeFileSync(join(other, 'encoder.onnx'), testEncoder());
  await call('library.ingest', { args: { path: other } });
  await isWhole;
  expect(await mix()).not.toHaveProperty('unconverted');

  // A place that can't be looked at.
  rmSync(model, { recursive: true });
  // The link points to itself, so following it fails. The export must still succeed and name the
  // reason.
  symlinkSync(model, model, 'junction');
  expect(await mix()).toMatchObject({ unconverted: [{ issue: { code: 'voice.model_unavailable' } }] });
});

test('a voice that fails leaves the track its own, is named by exports, and can be tried again', async () => {
  const { model, change, mix, heard, call, folder } = await start();
  const encoder = join(model, 'encoder.onnx');
  writeFileSync(encoder, testEncoder());
  await change({ modelRef: model, transpose: 12 });
  // Taken after the good encoder was loaded, so the damage below is met by the conversion and not
  // by the inspection.
  const { atime, mtime } = statSync(encoder);
  const content = readFileSync(encoder);
  // Length and times stay as they were, so the swap of the content doesn't pass for a new version
  // of the file.
  const put = (bytes: Buffer) => {
    writeFileSync(encoder, bytes);
    utimesSync(encoder, atime, mtime);
  };
  put(Buffer.alloc(content.length));
  await change({ consent: true });
  expect(await mix()).toMatchObject({ unconverted: [{ track: 'Take', issue: { code: 'voice.failed' } }] });
  expect(await heard()).toBe(57);
  // Freezing would record the track with the wrong voice, so it refuses, whereas a mix goes on and
  // names the track.
  await expect(
    call('project.tool', { name: 'tessik_freeze_track', args: { trackId: 'take', action: 'freeze' } }),
  ).rejects.toThrow('voice.failed');
  // The good content alone changes nothing: the failure is remembered for this version until the
  // user names the voice again.
  put(content);
  expect(await mix()).toHaveProperty('unconverted');
  await change({ modelRef: model });
  expect(await heard()).toBe(57 + 12);
  // Twice the same, though networks have noise of their own: what was made is kept.
  expect(readFileSync((await mix()).path)).toEqual(readFileSync((await mix()).path));
  // The recording of a converted track isn't converted again.
  await call('project.tool', { name: 'tessik_freeze_track', args: { trackId: 'take', action: 'commit' } });
  // Converting the recording once more would give 57 + 24.
  expect(await heard()).toBe(57 + 12);
  // No `params.json` tells a name, so the voice is called after its file.
  const { path } = await call<{ path: string }>('export.credits', { path: join(folder, 'credits.txt') });
  expect(readFileSync(path, 'utf8')).toContain('alto');
});

test('a voice that comes to no end is stopped, and not tried again before a file of it changes', async () => {
  const { model, change, mix, heard } = await start();
  writeFileSync(join(model, 'encoder.onnx'), testEncoder());
  await change({ modelRef: model, transpose: 12 });
  // Set after the load, as inspecting a file asks a process too. It must be the very `ENDLESS`
  // object, since the failure is recognised by identity.
  const ask = vi.spyOn(NetworkProcess.prototype, 'ask').mockRejectedValue(ENDLESS);
  await change({ consent: true });
  const stopped = { unconverted: [{ issue: { message: expect.stringContaining('far too long') } }] };
  expect(await mix()).toMatchObject(stopped);
  ask.mockRestore();
  // The process would work again, but naming the voice doesn't lift this kind of failure as it
  // does others.
  await change({ modelRef: model });
  expect(await mix()).toMatchObject(stopped);
  // A longer file is another version, so the mark no longer applies.
  writeFileSync(join(model, 'encoder.onnx'), Buffer.concat([testEncoder(), Buffer.from([0x32, 0])]));
  await change({ modelRef: model });
  expect(await heard()).toBe(57 + 12);
});

test('a long recording sounds with another voice throughout, piece by piece', async () => {
  const { model, change, edit, heard } = await start(24);
  writeFileSync(join(model, 'encoder.onnx'), testEncoder());
  // The clip plays seconds 13 to 21 of the recording, so its second 0.5 is 13.5 there and its
  // second 3 is 16.
  await edit({ cmd: 'updateAudioClip', audioClipId: 'clip', offsetSamples: 13 * RATE, lengthSamples: 8 * RATE });
  await change({ modelRef: model, transpose: 5 });
  await change({ consent: true });
  for (const second of [0.5, 3]) expect(await heard(second)).toBe(57 + 5);
});

test('a singer sounds with another voice too, at the pitch of the score', async () => {
  const { model, call, edit, heard } = await start();
  writeFileSync(join(model, 'encoder.onnx'), testEncoder());
  // Note 60, raised by 12, must be heard as 72. The take is muted below, as its A would disturb
  // the measurement.
  const note = { onsetTickInBar: 0, durationTicks: 3800, midiPitch: 60, lyric: { text: 'la' } };
  await edit(
    { cmd: 'addTrack', track: { id: 'singer', name: 'Singer', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'singer', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes: [note] }] },
    { cmd: 'setStrip', stripId: 'take', mute: true },
  );
  const change = (args: object) =>
    call('project.tool', { name: 'tessik_set_voice_conversion', args: { trackId: 'singer', ...args } });
  await change({ modelRef: model, transpose: 12 });
  await change({ consent: true });
  expect(await heard(0.8)).toBe(72);
});
