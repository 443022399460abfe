/*
 * Tests the interchange methods through a started engine: songs are edited by commands, exported
 * to real files, and checked with separate parsers for YAML, ZIP and XML. Voices are also imported
 * again and compared with the tables they came from. The helpers read the shared `music`, which is
 * replaced before each test, so they work only inside one. Within a test the order matters, since
 * later steps build on the song and files left by earlier ones.
 */
import { execFileSync } from 'node:child_process';
import { copyFile, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Command, ProjectSnapshot, Tables } from '@lumivane/core/music';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { parse } from 'yaml';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

const tables = async () => (await music.call<ProjectSnapshot>('project.snapshot')).tables;
const fileFor = (name: string) => join(music.folder, name);

test('sung words go out as USTX and come back as they were', async () => {
  // One note on each of three beats, each 60 ticks shorter than its beat. The lyrics try a word
  // that YAML may misread, an accent and a character outside the Latin script.
  const notes = ['yes', 'lù', '你'].map((text, beat) => ({
    onsetTickInBar: beat * 960,
    durationTicks: 900,
    midiPitch: 60 + beat,
    lyric: { text },
  }));
  await music.edit(
    { cmd: 'addTrack', track: { id: 'lead', name: 'Lead', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'lead', startBar: 2, endBar: 2, bars: [{ barNumber: 2, notes }] },
  );
  const { path } = await music.call<{ path: string }>('export.ustx', { path: fileFor('export/Song.ustx') });
  // The older YAML, which many programs read, knows "yes" as true.
  expect(parse(await readFile(path, 'utf8'), { version: '1.1' }).voice_parts[0].notes[0].lyric).toBe('yes');
  const back = await music.call<{ trackIds: string[]; notes: number; issues: object[] }>('project.importUstx', {
    path,
  });
  expect(back).toMatchObject({ notes: 3, issues: [] });
  // Ids are taken off before comparing, because the import makes new notes and clips; what is left
  // must be equal in full.
  const sung = (all: Tables, track: string) =>
    Object.values(all.notes)
      .filter(({ clipId }) => all.clips[clipId].trackId === track)
      .map(({ id: _, clipId: __, ...note }) => note)
      .sort((a, b) => a.onsetTickInBar - b.onsetTickInBar);
  const all = await tables();
  expect(all.tracks[back.trackIds[0]]).toMatchObject({ kind: 'vocal', name: 'Lead' });
  expect(sung(all, back.trackIds[0])).toEqual(sung(all, 'lead'));
  // A single undo must take away the whole imported track. It also clears the song for the next
  // import.
  await music.call('project.undo');
  expect((await tables()).tracks).not.toHaveProperty(back.trackIds[0]);
  // The same text as UTF-16 with a byte order mark must be read just like the UTF-8 file.
  const wide = Buffer.from(`\ufeff${await readFile(path, 'utf8')}`, 'utf16le');
  await writeFile(fileFor('wide.ustx'), wide);
  const again = await music.call<typeof back>('project.importUstx', { path: fileFor('wide.ustx') });
  expect(sung(await tables(), again.trackIds[0])).toEqual(sung(all, 'lead'));
  await music.call('project.undo');
  // JSON is read as YAML here. The resolution is 0, and both the track name and the lyrics hold a
  // line break, which must not get through in the name.
  const far = { resolution: 0, tracks: [{ track_name: 'a\n../b' }] };
  // Only the note at 0 can be placed. The ones at -9 and 1e300 are dropped and share a single
  // `ustx.outside` issue.
  const scattered = [-9, 0, 1e300].map((position) => ({ position, duration: 480, tone: 60, lyric: 'la\nla' }));
  await writeFile(fileFor('far.ustx'), JSON.stringify({ ...far, voice_parts: [{ notes: scattered }] }));
  const rest = await music.call<typeof back>('project.importUstx', { path: fileFor('far.ustx') });
  expect(rest).toMatchObject({ notes: 1, issues: [{ code: 'ustx.tempo' }, { code: 'ustx.outside' }] });
  expect((await tables()).tracks[rest.trackIds[0]].name).toBe('a ../b');
  await music.call('project.undo');
  // A list that is never closed makes this broken YAML.
  await writeFile(fileFor('bad.ustx'), 'a: [');
  await expect(music.call('project.importUstx', { path: fileFor('bad.ustx') })).rejects.toThrow('file.format');
});

test('a voice keeps the song’s time in a USTX file over a ramp of its tempo', async () => {
  // The tempo climbs evenly from 60 to 180 over the four beats of bar 1, so after b beats it is 60
  // + 30b.
  await music.edit(
    { cmd: 'addTrack', track: { id: 'lead', kind: 'vocal' } },
    {
      cmd: 'setTempo',
      points: [
        { position: { bar: 1 }, bpm: 60, curve: 'linear' },
        { position: { bar: 2 }, bpm: 180 },
      ],
    },
  );
  const { path } = await music.call<{ path: string }>('export.ustx', { path: fileFor('Song.ustx') });
  const { tempos } = parse(await readFile(path, 'utf8')) as { tempos: { position: number; bpm: number }[] };
  // The file holds the ramp as steps, each lasting until the next at its own tempo. `slice(1)`
  // shifts the index by one, so `tempos[index]` is the step before. A beat has 480 ticks in the
  // file.
  const seconds = tempos.slice(1).reduce((sum, { position }, index) => {
    const before = tempos[index];
    return sum + ((position - before.position) / 480) * (60 / before.bpm);
  }, 0);
  // The integral of 1 / tempo along the ramp.
  expect([tempos[0].position, tempos.at(-1)]).toEqual([0, { position: 1920, bpm: 180 }]);
  // Summing 60 / (60 + 30b) over four beats gives 2 * ln 3, about 2.1972 s. The steps must come
  // within 0.00005 s of that.
  expect(seconds).toBeCloseTo(2 * Math.log(3), 4);
  expect(await music.call('project.importUstx', { path })).toMatchObject({ issues: [] });
});

test('drawn curves of a voice go out as USTX and come back', async () => {
  // The note fills the bar: 3840 ticks here are 1920 in the file, so positions are halved on the
  // way out.
  const note = { onsetTickInBar: 0, durationTicks: 3840, midiPitch: 60, lyric: { text: 'la' } };
  const lane = (param: string, ...values: [tick: number, value: number][]): Command => ({
    cmd: 'addPoints',
    target: { kind: 'expression', trackId: 'lead', param },
    points: values.map(([tick, value]) => ({ tick, value, interp: 'linear' })),
  });
  // Pitch is drawn in two ways that must add up. The fixed 6050 cents lie 50 above note 60, so the
  // drawn 0, 200 and -100 go out as 50, 250 and -50.
  await music.edit(
    { cmd: 'addTrack', track: { id: 'lead', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'lead', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes: [note] }] },
    lane('pitch', [960, 0], [1920, 200], [2880, -100]),
    lane('pitch_abs', [0, 6050], [3840, 6050]),
    lane('loudness', [0, -0.5], [3840, 1]),
    lane('gender', [0, 0.25]),
  );
  const { path } = await music.call<{ path: string }>('export.ustx', { path: fileFor('Song.ustx') });
  // Loudness below 0 is multiplied by 240 and above it by 60, so -0.5 becomes -120 and 1 becomes
  // 60. The line bends where it crosses 0, a third of the way along, hence the extra point at 640.
  // Gender changes its sign: 0.25 goes out as -25.
  expect(parse(await readFile(path, 'utf8')).voice_parts[0].curves).toEqual([
    { abbr: 'pitd', xs: [0, 480, 960, 1440, 1920], ys: [50, 50, 250, -50, -50] },
    { abbr: 'dyn', xs: [0, 640, 1920], ys: [-120, 0, 60] },
    { abbr: 'genc', xs: [0, 1920], ys: [-25, -25] },
  ]);
  const { trackIds } = await music.call<{ trackIds: string[] }>('project.importUstx', { path });
  const { lanes, controlPoints } = await tables();
  const pointsOf = (param: string) => {
    const found = Object.values(lanes).find(
      ({ target }) => target.kind === 'expression' && target.trackId === trackIds[0] && target.param === param,
    );
    const points = Object.values(controlPoints).filter(({ laneId }) => laneId === found?.id);
    return points.sort((a, b) => a.tick - b.tick).map(({ tick, value }) => [tick, value]);
  };
  // The fixed pitch does not come back as a curve of its own; its 50 cents are now part of
  // `pitch`.
  expect(pointsOf('pitch')).toEqual([
    [0, 50],
    [960, 50],
    [1920, 250],
    [2880, -50],
    [3840, -50],
  ]);
  // The bend at 640 in the file returns as a point at tick 1280.
  expect(pointsOf('loudness')).toEqual([
    [0, -0.5],
    [1280, 0],
    [3840, 1],
  ]);
  expect(pointsOf('gender')).toEqual([
    [0, 0.25],
    [3840, 0.25],
  ]);
});

test('a DAWproject file holds the notes and the recordings', async (context) => {
  // Makes one second of a 440 Hz tone in the folder of the song, where the relative path below
  // finds it.
  execFileSync(needPeer(context, 'sox'), ['-n', '-r', '44100', fileFor('tone.wav'), 'synth', '1', 'sine', '440']);
  // The blank in the id and the quotes and ampersand in the name would break the XML if written as
  // they are.
  await music.edit(
    { cmd: 'addTrack', track: { id: 'the take', name: 'A "take" & more', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'the take', startTick: 960, path: 'tone.wav' },
  );
  const { path } = await music.call<{ path: string }>('export.dawproject', { path: fileFor('Song.dawproject') });
  const files = unzipSync(await readFile(path));
  // The recording must be in the archive byte for byte.
  expect(files['audio/1.wav']).toEqual(new Uint8Array(await readFile(fileFor('tone.wav'))));
  await writeFile(fileFor('project.xml'), files['project.xml']);
  // Python raises an error on malformed XML, and its failing exit makes this call throw.
  execFileSync(needPeer(context, 'python3'), [
    '-c',
    'import sys, xml.dom.minidom as m; m.parse(sys.argv[1])',
    fileFor('project.xml'),
  ]);
  const xml = strFromU8(files['project.xml']);
  // The edits above add no notes, so these eight belong to the song the engine starts with.
  expect(xml.match(/<Note /g)).toHaveLength(8);
  expect(xml).toContain('channels="1" sampleRate="44100"');
  // Gathers references along with ids, since all of them must be valid XML names: `the take`
  // appears as `track-the.20.take`.
  const ids = [...xml.matchAll(/ (?:id|track|destination)="([^"]*)"/g)].map(([, id]) => id);
  expect(ids.filter((id) => !/^[A-Za-z_][\w.-]*$/.test(id))).toEqual([]);
  // At 960 ticks a beat, 900 ticks are 0.9375.
  expect(xml).toContain('<Note time="1" duration="0.9375" channel="0" key="62"');
  // At 150 beats a minute a second lasts two and a half.
  expect(xml).toContain('<Clip time="1" duration="2.5" contentTimeUnit="seconds" playStart="0">');

  // Of several takes, each is there where it is heard.
  await copyFile(fileFor('tone.wav'), fileFor('second.wav'));
  // Both takes begin where the clip does and last one second, so only the comp decides which is
  // heard.
  const take = { sampleRate: 44_100, offsetSamples: 0, lengthSamples: 44_100, startTick: 960 };
  await music.edit({
    cmd: 'updateAudioClip',
    audioClipId: Object.keys((await tables()).audioClips)[0],
    takes: [
      { ...take, id: 'a', path: 'tone.wav' },
      { ...take, id: 'b', path: 'second.wav' },
    ],
    comp: [
      { tick: 960, takeId: 'a' },
      { tick: 1920, takeId: 'b' },
    ],
  });
  const comped = await music.call<{ path: string }>('export.dawproject', { path: fileFor('Song.dawproject') });
  const both = unzipSync(await readFile(comped.path));
  expect(Object.keys(both)).toEqual(expect.arrayContaining(['audio/1.wav', 'audio/2.wav']));
  // The second take enters at tick 1920, which is beat 2. That is 960 ticks, or 0.4 s at 150 bpm,
  // after the take began, so it plays from 0.4. The clip ends at beat 3.5, which leaves 1.5 beats.
  expect(strFromU8(both['project.xml'])).toContain(
    '<Clip time="2" duration="1.5" contentTimeUnit="seconds" playStart="0.4">',
  );
});
