import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { ExportOptions, OpenProject, ProjectSnapshot, Reply } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { pitchAt, SCALE, SCALE_BEAT, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

async function exportMix(options: ExportOptions) {
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'Scale.wav'), options });
  const bytes = await readFile(path);
  const samples = () => new Float32Array(Uint8Array.from(bytes.subarray(58)).buffer);
  return { path, bytes, samples: options.bitDepth === '32f' ? samples() : new Float32Array(0) };
}

test('what was written is heard in the exported file, at its pitch and its time', async () => {
  const { samples, path } = await exportMix({ bitDepth: '32f' });
  const pitches = SCALE.map((_, beat) => Math.round(pitchAt(samples, beat * SCALE_BEAT + 0.15)));
  expect(pitches).toEqual(SCALE);
  expect(path).toBe(join(music.folder, 'Scale.wav'));

  // A second export leaves the first alone; a muted track is silent in it.
  await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: true });
  const silent = await exportMix({ bitDepth: '32f' });
  expect(silent.path).toBe(join(music.folder, 'Scale (2).wav'));
  expect(silent.samples.every((sample) => sample === 0)).toBe(true);
});

test('a MIDI file has the notes, the tempo and the instrument', async (context) => {
  const midicsv = needPeer(context, 'midicsv');
  const write = () => music.call<{ path: string }>('export.midi', { path: join(music.folder, 'export', 'Scale.mid') });
  const { path } = await write();
  expect([path, (await write()).path].map((file) => basename(file))).toEqual(['Scale.mid', 'Scale (2).mid']);
  const lines = execFileSync(midicsv, [path], { encoding: 'utf8' }).split('\n');
  expect(lines).toContain('1, 0, Tempo, 400000');
  expect(lines).toContain('2, 0, Program_c, 0, 73');
  const notes = lines.filter((line) => /Note_on_c.*, [1-9]\d*$/.test(line));
  expect(notes.map((line) => Number(line.split(', ')[4]))).toEqual(SCALE);
});

interface Delivered {
  outDir: string;
  files: { path: string; format: string; loudness: number; truePeak: number; clips?: true }[];
}

const tool = <T>(name: string, args: object) => music.call<T>('project.tool', { name, args });

test('masters have the loudness and the peaks that are told of them, in every format', async (context) => {
  const ffmpeg = needPeer(context, 'ffmpeg');
  const custom = {
    id: 'own',
    outputs: [
      { format: 'wav', bitDepth: 16, sampleRate: 44_100 },
      { format: 'flac', bitDepth: 24 },
      { format: 'opus' },
    ],
    loudness: { targetLufs: -20, maxTruePeakDbtp: -1 },
  };
  const metadata = { artist: '雨' };
  const args = { preset: 'custom', custom, normalize: 'gain', metadata };
  const { files, outDir } = await tool<Delivered>('tessik_export_master', args);
  expect(outDir).toBe(join(music.folder, 'exports'));
  expect(files.map(({ format }) => format)).toEqual(['wav', 'flac', 'opus']);
  for (const { path, loudness, truePeak } of files) {
    const { stderr } = spawnSync(ffmpeg, ['-i', path, '-af', 'ebur128=peak=true', '-f', 'null', '-'], {
      encoding: 'utf8',
    });
    expect(stderr).toContain('雨');
    const summary = stderr.slice(stderr.lastIndexOf('Summary'));
    expect(Number(/I:\s+(\S+) LUFS/.exec(summary)?.[1])).toBeCloseTo(-20, 0);
    expect(Math.abs(loudness - Number(/I:\s+(\S+) LUFS/.exec(summary)?.[1]))).toBeLessThan(0.3);
    expect(Math.abs(truePeak - Number(/Peak:\s+(\S+) dBFS/.exec(summary)?.[1]))).toBeLessThan(0.4);
  }
});

test('a cover lies in every format that holds one, and comes from nowhere that an agent may not look', async (context) => {
  const ffmpeg = needPeer(context, 'ffmpeg');
  const cover = join(music.folder, 'cover.png');
  execFileSync(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=320x240', '-frames:v', '1', cover]);
  const custom = { id: 'own', outputs: [{ format: 'wav' }, { format: 'flac' }, { format: 'opus' }] };
  const deliver = (path: string, actor = 'human') =>
    music.call<Delivered>('project.tool', {
      name: 'tessik_export_master',
      args: { preset: 'custom', custom, metadata: { artist: '雨', cover: path } },
      actor,
    });
  const { files } = await deliver('cover.png', 'agent:1');
  for (const { path, format } of files) {
    const { stderr } = spawnSync(ffmpeg, ['-hide_banner', '-i', path], { encoding: 'utf8' });
    expect(stderr).toContain('雨');
    expect(/Video: png.*320x240.*\(attached pic\)/.test(stderr), format).toBe(format !== 'wav');
  }
  await expect(deliver('/etc/hostname', 'agent:1')).rejects.toThrow('project folder');
  await expect(deliver('/etc/hostname')).rejects.toThrow('PNG or JPEG');
  await expect(deliver('gone.png')).rejects.toThrow('file.missing');
});

test('what is louder than its target has the ceiling for that', async () => {
  const loudness = { maxTruePeakDbtp: -1, maxTruePeakIfLouderDbtp: -2 };
  const report = async (targetLufs: number, args: object = {}) => {
    const custom = { id: 'own', outputs: [{ format: 'wav' }], loudness: { ...loudness, targetLufs } };
    return tool<{ maxTruePeak: number }>('tessik_export_master', { preset: 'custom', custom, dryRun: true, ...args });
  };
  expect((await report(-50)).maxTruePeak).toBe(-2);
  expect((await report(-50, { normalize: 'gain' })).maxTruePeak).toBe(-1);
  expect((await report(-5)).maxTruePeak).toBe(-1);
});

test('without a target, a master is only made quieter, and only where it would clip', async () => {
  const report = () =>
    tool<{ clips: boolean; gainDb: number; truePeak: number }>('tessik_export_master', {
      preset: 'master',
      normalize: 'gain',
      dryRun: true,
    });
  expect(await report()).toMatchObject({ clips: false, gainDb: 0 });
  await music.edit(
    { cmd: 'setStrip', stripId: 'flute', faderDb: 12 },
    { cmd: 'setStrip', stripId: 'master', faderDb: 12 },
  );
  const loud = await report();
  expect(loud.truePeak).toBeGreaterThan(0);
  expect(loud.clips).toBe(false);
  expect(loud.truePeak + loud.gainDb).toBeCloseTo(-1, 1);
});

test('the master’s ceiling holds the peaks between samples, too, and changes neither time nor sound below it', async (context) => {
  const ffmpeg = needPeer(context, 'ffmpeg');
  const before = await exportMix({ bitDepth: '32f' });
  const chain = (inputGainDb: number) =>
    tool('tessik_mix_tool', { tool: 'master_chain', bassMonoBelowHz: 0, glue: false, ceilingDb: -1, inputGainDb });
  await chain(0);
  const below = await exportMix({ bitDepth: '32f' });
  // How much silence follows is not the same.
  const wrong = below.samples.findIndex((sample, index) => sample !== (before.samples[index] ?? 0));
  expect(wrong).toBe(-1);

  await chain(24);
  const { path } = await exportMix({ bitDepth: 24 });
  const { stderr } = spawnSync(ffmpeg, ['-i', path, '-af', 'ebur128=peak=true', '-f', 'null', '-'], {
    encoding: 'utf8',
  });
  const peak = Number(/True peak:\s+Peak:\s+(\S+)/.exec(stderr)?.[1]);
  expect(peak).toBeLessThanOrEqual(-1);
  expect(peak).toBeGreaterThan(-1.5);
});

test('stems are of one length and come to the mix', async () => {
  const instrument = { engine: 'synth', program: 0 } as const;
  await music.edit(
    { cmd: 'addTrack', track: { id: 'piano', name: 'Piano / left', kind: 'instrument', instrument } },
    {
      cmd: 'writeBarClip',
      trackId: 'piano',
      startBar: 1,
      endBar: 1,
      bars: [{ barNumber: 1, notes: [{ onsetTickInBar: 0, durationTicks: 3840, midiPitch: 40 }] }],
    },
  );
  const { files } = await tool<Delivered>('tessik_export_stems', { tap: 'post' });
  expect(files.map(({ path }) => basename(path))).toEqual(['01 Flute.wav', '02 Piano left.wav']);
  const stems = await Promise.all(files.map(async ({ path }) => (await readFile(path)).subarray(44)));
  const { bytes } = await exportMix({ bitDepth: 24, dither: false });
  const mix = bytes.subarray(44);
  expect(stems[0]).toHaveLength(stems[1].length);
  for (let at = 0; at < mix.length; at += 6003) {
    const place = at - (at % 3);
    const sum = stems[0].readIntLE(place, 3) + stems[1].readIntLE(place, 3);
    expect(Math.abs(sum - mix.readIntLE(place, 3))).toBeLessThan(3);
  }
});

test('stems that clip are named', async () => {
  const path = join(music.folder, 'loud.wav');
  await writeFile(
    path,
    soundFile(1, (second) => 0.9 * Math.sin(second * 2000)),
  );
  await music.edit(
    { cmd: 'addTrack', track: { id: 'loud', name: 'Loud', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'loud', startTick: 0, path },
    { cmd: 'setStrip', stripId: 'loud', faderDb: 6 },
  );
  const { files } = await tool<Delivered>('tessik_export_stems', {});
  expect(files.map(({ clips }) => clips)).toEqual([undefined, true]);
});

test('a track is brought to its loudness in the mix', async () => {
  const setLevel = (args: object) =>
    tool<{ vocalLevel: Record<string, number> }>('tessik_set_vocal_level', { stripId: 'flute', relLu: -9, ...args });
  await expect(setLevel({})).rejects.toThrow('Nothing else');
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  const notes = Object.values(tables.notes).map(({ bar, onsetTickInBar, durationTicks }) => ({
    bar,
    note: { onsetTickInBar, durationTicks, midiPitch: 43 },
  }));
  const bars = [1, 2].map((barNumber) => ({
    barNumber,
    notes: notes.flatMap(({ bar, note }) => (bar === barNumber ? note : [])),
  }));
  await music.edit(
    { cmd: 'addTrack', track: { id: 'bass', name: 'Bass', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 'bass', startBar: 1, endBar: 2, bars },
  );
  const measured = (await setLevel({ dryRun: true })).vocalLevel;
  expect(measured.faderDbAfter).toBe(0);
  const { afterRelLu, faderDbAfter, deltaDb } = (await setLevel({})).vocalLevel;
  expect(afterRelLu).toBeCloseTo(-9, 0);
  expect(Math.sign(deltaDb)).toBe(Math.sign(-9 - measured.beforeRelLu));
  const after = await music.call<ProjectSnapshot>('project.snapshot');
  expect(after.tables.strips.flute.faderDb).toBe(faderDbAfter);
});

test('a frozen track sounds as before, refuses edits, and can become a recording', async () => {
  await music.edit({
    cmd: 'addInsert',
    stripId: 'flute',
    insert: { node: { type: 'filter', kind: 'highPass', freq: 300 } },
  });
  const before = (await exportMix({ bitDepth: '32f' })).samples;
  const same = async () => {
    const { samples } = await exportMix({ bitDepth: '32f' });
    let worst = 0;
    // A recording's edges are faded over 3 ms.
    for (let i = 400; i < 150_000; i++) worst = Math.max(worst, Math.abs(samples[i] - before[i]));
    return worst < 1e-6;
  };
  await tool('tessik_freeze_track', { trackId: 'flute', action: 'freeze' });
  expect(await same()).toBe(true);
  await expect(music.edit({ cmd: 'deleteClips', clipIds: ['nothing'] })).rejects.toThrow();
  await tool('tessik_freeze_track', { trackId: 'flute', action: 'commit' });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  expect(tables.tracks.flute.kind).toBe('audio');
  expect(Object.values(tables.notes)).toEqual([]);
  expect(await same()).toBe(true);
  await music.call('project.undo');
  expect(await same()).toBe(true);

  await tool('tessik_freeze_track', { trackId: 'flute', action: 'unfreeze' });
  const gone = { engine: 'sfz', asset: { path: 'gone.sfz' } } as const;
  await music.edit({ cmd: 'updateTrack', trackId: 'flute', instrument: gone });
  const commit = tool('tessik_freeze_track', { trackId: 'flute', action: 'commit' });
  await expect(commit).rejects.toThrow('instrument is missing');
});

test('an export is whole or says what it lacks, and is whole again once that is there', async () => {
  const { folder } = music;
  const tone = soundFile(1, (second) => 0.5 * Math.sin(2 * Math.PI * 440 * second), 44_100);
  await writeFile(join(folder, 'voice.wav'), tone);
  await music.edit(
    { cmd: 'setStrip', stripId: 'flute', mute: true },
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'voice', startTick: 0, path: 'voice.wav' },
  );
  const isHeard = async () => (await exportMix({ bitDepth: '32f' })).samples.some((sample) => sample > 0.3);
  expect(await isHeard()).toBe(true);

  // As on a full disk, nothing can be decoded.
  const cache = join(folder, 'sound');
  await rm(cache, { recursive: true });
  await writeFile(cache, '');
  await expect(exportMix({})).rejects.toThrow('EEXIST');
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const told = music.until((event) => event.ev === 'recording' && event.kind === 'error');
  await music.call('transport.play');
  expect(await told).toMatchObject({ data: { error: expect.stringContaining("A recording can't be played") } });
  await music.call('audio.stop');
  await rm(cache);
  expect(await isHeard()).toBe(true);

  await rename(join(folder, 'voice.wav'), join(folder, 'moved.wav'));
  await expect(exportMix({})).rejects.toThrow("file.missing: Recordings are missing or can't be read: voice.wav");
  await expect(tool('tessik_export_stems', { tracks: ['flute'] })).resolves.toBeTruthy();
  await music.edit({ cmd: 'setStrip', stripId: 'voice', mute: true });
  expect(await isHeard()).toBe(false);
});

test('stems keep the name of a track that is deleted while they are rendered', async () => {
  const stems = tool<Delivered>('tessik_export_stems', {});
  const isRendering = async () => (await readdir(music.folder)).some((name) => name.startsWith('render-'));
  await expect.poll(isRendering, { interval: 5 }).toBe(true);
  // Until the renderer has its plan.
  await new Promise((done) => setTimeout(done, 30));
  await music.edit({ cmd: 'removeTrack', trackId: 'flute' });
  expect((await stems).files.map(({ path }) => basename(path))).toEqual(['01 Flute.wav']);
});

test.runIf(process.platform === 'linux')('stems that can’t all be written leave none', async () => {
  await music.edit({ cmd: 'addTrack', track: { id: 'long', name: 'x'.repeat(170), kind: 'instrument' } });
  // So deep that only the name of the first file still fits.
  const rest = 4000 - music.folder.length;
  const outDir = join(
    music.folder,
    ...Array.from({ length: rest / 200 }, () => 'd'.repeat(199)),
    'e'.repeat(rest % 200),
  );
  await expect(tool('tessik_export_stems', { outDir })).rejects.toThrow('ENAMETOOLONG');
  expect(await readdir(outDir)).toEqual([]);
});

test('an export tells of instruments that are missing in it, or lack samples, and so does the song', async () => {
  const path = join(music.folder, 'mix.wav');
  const { folder } = music;
  await exportMix({});
  const use = (path: string) =>
    music.edit({ cmd: 'updateTrack', trackId: 'flute', instrument: { engine: 'sfz', asset: { path } } });
  await use('gone.sfz');
  const flute = (...files: string[]) => ({ missing: [{ track: 'Flute', files }] });
  expect(await music.call('export.mix', { path })).toMatchObject(flute('gone.sfz'));

  await writeFile(
    join(folder, 'tone.wav'),
    soundFile(1, () => 0.1, 44_100),
  );
  await writeFile(join(folder, 'two.sfz'), '<region>sample=tone.wav hikey=60\n<region>sample=high.wav lokey=61');
  await use('two.sfz');
  const lost = join(folder, 'high.wav');
  expect(await tool('tessik_export_sync', { wav: true })).toMatchObject(flute(lost));
  expect(await music.call('project.missing')).toEqual({ recordings: [], instruments: flute(lost).missing });
  await expect(tool('tessik_freeze_track', { trackId: 'flute', action: 'freeze' })).rejects.toThrow('high.wav');
  await writeFile(
    lost,
    soundFile(1, () => 0.9, 44_100),
  );
  expect(await music.call('project.missing')).toEqual({ recordings: [], instruments: [] });
  await music.edit({ cmd: 'setStrip', stripId: 'flute', faderDb: 12 });
  expect(await music.call('export.mix', { path })).toEqual({ path: expect.any(String), clips: true });
  expect(await music.call('export.mix', { path, options: { bitDepth: '32f' } })).not.toHaveProperty('clips');
  const told = music.events.filter((event) => event.ev === 'recording');
  const warning = { kind: 'error', data: { error: expect.stringMatching(/missing.*: Flute$/) } };
  expect(told).toMatchObject([warning, warning]);
});

test('nothing is exported into the place that a song’s folder has left', async () => {
  const away = `${music.folder}-renamed`;
  await rename(music.folder, away);
  const path = join(music.folder, 'export', 'Scale.mid');
  await expect(music.call('export.midi', { path })).rejects.toThrow("file.missing: The project's folder is gone");
  await expect(tool('tessik_export_sync', {})).rejects.toThrow('file.missing');
  expect(existsSync(music.folder)).toBe(false);
  await rename(away, music.folder);
});

test('tracks of one name are frozen one after the other, each with its own sound', async () => {
  await music.edit({ cmd: 'addTrack', track: { id: 'other', name: 'Flute', kind: 'instrument' } });
  const freeze = (trackId: string) => tool<{ path: string }>('tessik_freeze_track', { trackId, action: 'freeze' });
  const frozen = await Promise.all(['flute', 'other'].map(freeze));
  expect(frozen.map(({ path }) => path)).toEqual(['bounces/Flute.wav', 'bounces/Flute (2).wav']);
});

test('a listening check tells each track’s place in the mix, and an export can be cancelled', async () => {
  const heard = await tool<Record<string, unknown>>('tessik_bounce_and_probe', { startBar: 1, endBar: 1 });
  expect(heard).toMatchObject({ fullSong: false, trackTelemetry: { flute: { relativeToMixLu: 0 } } });
  expect(heard.listen).toMatchObject([
    { path: 'listen/listen-mid.wav', kind: 'mid', seconds: 4 * SCALE_BEAT },
    { path: 'listen/listen-side.wav' },
  ]);
  const { engine, folder } = music;
  const { project } = await music.call<OpenProject>('project.info');
  const answer = await new Promise<Reply>((done) => {
    const handle = engine.request('export.mix', { project, path: join(folder, 'never.wav') }, done);
    setTimeout(() => engine.cancel(handle), 100);
  });
  expect(answer).toMatchObject({ ok: false, error: { code: 'cancelled' } });
  expect((await readdir(folder)).filter((name) => /never|render-/.test(name))).toEqual([]);
});

test('other programs find the bars of the mix, and Blender makes keyframes of the notes', async (context) => {
  const args = { wav: true, blender: true, notes: true };
  const { files } = await tool<{ files: { path: string; format: string }[] }>('tessik_export_sync', args);
  const pathOf = (wanted: string) => files.find(({ format }) => format === wanted)!.path;
  expect(files.map(({ path }) => basename(path))).toEqual(['Scale.wav', 'Scale.sync.json', 'Scale.blender.py']);
  const document = JSON.parse(await readFile(pathOf('json'), 'utf8'));
  expect(document).toMatchObject({ seconds: 8 * SCALE_BEAT, markers: [{ seconds: 0 }, { seconds: 4 * SCALE_BEAT }] });
  expect(document.tracks[0].notes.map(({ pitch }: { pitch: number }) => pitch)).toEqual(SCALE);

  const python = needPeer(context, 'python3');
  const run = (script: string) => execFileSync(python, ['-c', script], { encoding: 'utf8' }).trim();
  // The standard library skips what it doesn't know, and fails at a chunk whose length is wrong.
  expect(run(`import wave; print(wave.open(${JSON.stringify(pathOf('wav'))}).getframerate())`)).toBe('48000');
  const blender = `
import sys
from unittest.mock import MagicMock
bpy = sys.modules["bpy"] = MagicMock()
scene = bpy.context.scene
scene.render.fps, scene.render.fps_base, scene.frame_start = 25, 1, 1
exec(open(${JSON.stringify(pathOf('blender'))}).read())
print([call.kwargs["frame"] for call in scene.timeline_markers.new.call_args_list])
print(len(bpy.data.objects.new.return_value.keyframe_insert.call_args_list))`;
  expect(run(blender)).toBe(`[1, 41]\n${2 * SCALE.length}`);
});
