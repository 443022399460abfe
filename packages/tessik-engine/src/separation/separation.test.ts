/*
 * Runs separations through a real engine, from the tool call to the files and tracks that come
 * out. One engine, one project and one set of small test models serve all tests, so tracks, kept
 * stems and known folders of earlier tests are still there in later ones. The song is made of two
 * pure tones, which lets a test compute what each stem must contain and measure how far the file
 * is from it. The later tests turn to cancelling, a dying process, bad files and the limits of an
 * agent.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { pitchAt, SCALE, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { decodeWhole } from '../material/index.ts';
import { writeTestModels } from '../networks/testing.ts';
import { encodeWav, findPitch } from '../signal/index.ts';
import { RATE, SoundReader } from './chains/sound.ts';

/**
 * Just the parts of the answers that the tests look at.
 */
interface Listed {
  models: { name: string; sha256: string; converted: boolean; stems: string[]; notes: string[]; family: string }[];
  imports: Record<'unrecognized' | 'skipped', { path: string; why: string }[]>;
  issues: { code: string; message: string; params?: { models: string[] } }[];
}
interface Separated {
  stems: { name: string; path: string }[];
  placed: { trackId: string; stem: string }[];
  outputDir: string;
  backend: { effective: string; models: { name: string }[] };
}

let music: Awaited<ReturnType<typeof startMusicEngine>>;
let models: Record<string, { sha256: string }>;
/**
 * The actor matters: a human may name paths anywhere, while an agent is held to the project.
 */
const tool = <T>(name: string, args: object, actor = 'human') =>
  music.call<T>('project.tool', { name: `tessik_${name}`, args, actor });
/**
 * `args` comes last, so a test can replace the path, or take it away with `audioPath: undefined`
 * to name a clip or track instead.
 */
const separate = (args: object) => tool<Separated>('separate_audio', { audioPath: 'song.wav', ...args });
const single = (name: string) => ({ preset: 'single', presetArgs: { model: models[name] } });

const SECONDS = 7;
/**
 * At 0.3 each, the two tones together stay below 0.6 and never reach full scale.
 */
const tone = (hertz: number) => (second: number) => 0.3 * Math.sin(2 * Math.PI * hertz * second);
const [low, high] = [tone(300), tone(5000)];

beforeAll(async () => {
  music = await startMusicEngine();
  const folder = join(music.folder, 'models');
  mkdirSync(folder);
  const { table } = writeTestModels(folder, ['Everything', 'Low', 'Slow', 'Quarters']);
  // Interleaved stereo: even places are the left channel with both tones, odd ones the right
  // channel with the high tone alone. Different channels show whether a model's output gets them
  // mixed up.
  const samples = Float32Array.from({ length: SECONDS * RATE * 2 }, (_, i) => {
    const second = Math.floor(i / 2) / RATE;
    return i % 2 ? high(second) : low(second) + high(second);
  });
  writeFileSync(join(music.folder, 'song.wav'), encodeWav(samples, { sampleRate: RATE }, { bitDepth: '32f' }));
  // Besides giving the digests by which requests name a model, this makes the folder and its table
  // known to the registry.
  const listed = await tool<Listed>('list_sep_models', { modelsDir: folder, tableFiles: [table] });
  models = Object.fromEntries(listed.models.map(({ name, sha256 }) => [name, { sha256 }]));
});
afterAll(() => music.stop());

function heard(path: string) {
  const reader = new SoundReader(path);
  // Reads from the first frame to the last, and gives one array for each channel.
  const channels = reader.read(0, reader.frames);
  reader.close();
  return channels;
}

/** How far apart two sounds are, in dB below full scale. */
function distance(one: ArrayLike<number>, other: (second: number) => number): number {
  // The mean of the squared differences: -60 dB is a mean square of 0.000001, or a typical error
  // of 0.001. Equal sounds give minus infinity, which passes as well. `other` counts seconds from
  // the start of the file, so a cut sound needs its offset added.
  let power = 0;
  for (let i = 0; i < one.length; i++) power += (one[i] - other(i / RATE)) ** 2;
  return 10 * Math.log10(power / one.length);
}

test('a model that finds everything gives the song back, and nothing remains', async () => {
  const { stems, outputDir } = await separate(single('Everything'));
  // Without an `outputDir`, the folder lies in the project and is named after the source and the
  // model.
  expect(outputDir).toBe(join(music.folder, 'audio', 'separated', 'song - Everything'));
  expect(stems.map(({ name }) => name)).toEqual(['Vocals', 'Instrumental']);
  const [[left, right], [rest]] = stems.map(({ path }) => heard(path));
  expect(left).toHaveLength(SECONDS * RATE);
  expect(distance(left, (second) => low(second) + high(second))).toBeLessThan(-60);
  expect(distance(right, high)).toBeLessThan(-60);
  // What remains is the song less what the model found, so here it has to be silence.
  expect(distance(rest, () => 0)).toBeLessThan(-60);
});

test('takes away what the model doesn’t find, and puts the stems in place as one step', async () => {
  await music.edit({ cmd: 'addTrack', track: { id: 'take', name: 'Take', kind: 'audio' } });
  // The clip begins one second into the file, and the range below begins one second into the clip.
  // The stems therefore start at second 2 of the song, hence `second + 2` in the comparisons.
  const clip = { id: 'clip', trackId: 'take', startTick: 960, path: 'song.wav', offsetSamples: RATE, sampleRate: RATE };
  await music.edit({ cmd: 'addAudioClip', ...clip, lengthSamples: 4 * RATE, gainDb: -6 });
  const source = { audioPath: undefined, audioClipId: 'clip', trackId: 'take' };
  // The request says "vocals" and the answer "Vocals": stems are matched without regard to case.
  const place = { asNewTracks: true, namePrefix: 'New', stems: ['vocals'] };
  const { stems, placed } = await separate({ ...source, ...single('Low'), place, range: { startS: 1, endS: 3 } });
  const [[left, right], [rest]] = stems.map(({ path }) => heard(path));
  expect(left).toHaveLength(2 * RATE);
  expect(distance(left, (second) => low(second + 2))).toBeLessThan(-60);
  // The right channel holds nothing but the high tone, which this model doesn't find.
  expect(distance(right, () => 0)).toBeLessThan(-60);
  expect(distance(rest, (second) => high(second + 2))).toBeLessThan(-60);

  // Two stems were made, but only the one that `place` names gets a track.
  expect(placed).toEqual([{ trackId: expect.any(String), stem: 'Vocals' }]);
  type Rows = Record<string, Record<string, unknown>>;
  // Saves the project and reads its file, so that what is checked is what was really stored.
  const tablesOf = async () => {
    const { path } = await music.call<{ path: string }>('project.save');
    return JSON.parse(readFileSync(path, 'utf8')).tables as { tracks: Rows; audioClips: Rows };
  };
  const { tracks, audioClips } = await tablesOf();
  const [{ trackId }] = placed;
  expect(tracks[trackId]).toMatchObject({ name: 'New Vocals', kind: 'audio' });
  // A second at 150 beats a minute.
  const at = { startTick: 960 + 2.5 * 960, gainDb: -6, lengthSamples: 2 * 48_000 };
  // The start is 960 + 2400 = 3360 ticks: the clip's own start and the second by which the range
  // begins later.
  const own = Object.values(audioClips).filter((one) => one.trackId === trackId);
  expect(own).toMatchObject([{ ...at, source: { path: 'audio/separated/song - Low/Vocals.wav' } }]);
  // It sounds where it did, at the gain of its clip.
  const others = ['flute', 'take'].map((stripId) => ({ cmd: 'setStrip', stripId, mute: true }) as const);
  // With the other strips muted, the mix holds the new track alone.
  await music.edit(...others);
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'mix.wav') });
  const { channelData, sampleRate } = await decodeWhole(path);
  // 3360 ticks are 3.5 beats of 0.4 seconds each, so the stem sets in after 1.4 seconds.
  const begin = Math.round(((960 + 2.5 * 960) / 960) * 0.4 * sampleRate);
  const mix = channelData[0].subarray(begin, begin + 1.5 * sampleRate);
  // -6 dB is a factor of about 0.5. What is left after taking away the expected tone is the error.
  const error = mix.map((value, i) => value - 10 ** (-6 / 20) * low(i / sampleRate + 2));
  // Before the stem sets in there must be silence. A margin of 100 samples here and of 200 below
  // leaves out the edge itself.
  expect(Math.max(...channelData[0].subarray(0, begin - 100).map(Math.abs))).toBeLessThan(0.001);
  expect(Math.max(...error.subarray(200).map(Math.abs))).toBeLessThan(0.01);
  // On top of the history lies the muting, and under it the placing. Two steps back lead to the
  // former tracks only if the new track and its clip went in together.
  await music.call('project.undo');
  await music.call('project.undo');
  expect(Object.keys((await tablesOf()).tracks)).toEqual(['flute', 'take']);
});

test('takes a recording apart as its notes were changed', async () => {
  // 1200 cents are an octave, so the low tone sounds at 600 Hz from second 1 to second 4.
  const tuning = [{ startSeconds: 1, endSeconds: 4, cents: 1200 }];
  await music.edit(
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'addAudioClip', id: 'tuned', trackId: 'voice', startTick: 0, path: 'song.wav', tuning },
  );
  // The range lies wholly within the part that was tuned.
  const source = { audioPath: undefined, audioClipId: 'tuned', range: { startS: 2, endS: 3 } };
  const { stems } = await separate({ ...source, ...single('Low') });
  const { cents } = findPitch(heard(stems[0].path)[0], RATE);
  // 600 Hz is about 537 cents above 440 Hz, which stands at 6900, and so gives 7437. A precision
  // of -1.5 allows some 16 cents either way.
  expect(cents[50]).toBeCloseTo(7437, -1.5);
});

test('chains models, gives four stems at once, and runs no model twice for the same', async () => {
  // The vocals of the first model go into the second, so they aren't among the stems of the
  // result.
  const chain = [{ modelRef: models.Low, keep: 'vocals' }, { modelRef: models.Quarters }];
  const first = await separate({ chain });
  // The stems come stage by stage. The "Vocals" at the end are those of the second model, not the
  // ones that were passed on.
  expect(first.stems.map(({ name }) => name)).toEqual(['Instrumental', 'Drums', 'Bass', 'Other', 'Vocals']);
  const [drums] = heard(first.stems[1].path);
  // This model gives each stem a quarter of what it gets, and it gets the low tone alone.
  expect(distance(drums, (second) => low(second) / 4)).toBeLessThan(-50);

  // A dry run tells what is kept already and how much memory was noted, without running a model.
  const estimate = await tool('separate_audio', { audioPath: 'song.wav', chain, dryRun: true });
  expect(estimate).toMatchObject({
    stages: [
      { model: { name: 'Low' }, estimatedMemoryMb: expect.any(Number), cache: true },
      { model: { name: 'Quarters' }, cache: true },
    ],
  });
  const again = await separate({ chain });
  // The same files and an empty list of models show that everything came from the first run.
  expect([again.stems, again.backend.models]).toEqual([first.stems, []]);
  const presetArgs = { main: { model: models.Low }, splitter: { model: models.Everything } };
  const voices = await separate({ preset: 'vocal_split', presetArgs });
  // The splitter's own stems are called Vocals and Instrumental; as the second step of this preset
  // they become lead and backing.
  expect(voices.stems.map(({ name }) => name)).toEqual(['Instrumental', 'Lead Vocals', 'Backing Vocals']);
  expect(distance(heard(voices.stems[1].path)[0], low)).toBeLessThan(-60);

  // Who has changed a stem gets a new one beside it.
  writeFileSync(voices.stems[2].path, 'edited');
  // The edited file no longer has the version that was noted, so the splitter has to run again. So
  // does the first model, because the vocals that it passed on were never delivered and can't be
  // taken from a kept file.
  const anew = await separate({ preset: 'vocal_split', presetArgs });
  expect(anew.backend.models.map(({ name }) => name)).toEqual(['Low', 'Everything']);
  expect(anew.stems[2].path).toMatch(/Vocals \(2\)\.wav$/);
});

test('takes a track apart as it sounds, and writes FLAC files into a folder of the user’s', async (context) => {
  needPeer(context, 'ffmpeg');
  const outputDir = join(music.folder, 'mine');
  // At 150 beats a minute, 0.4 to 0.8 seconds is the second beat, which is why the second note of
  // the scale is expected.
  const track = { audioPath: undefined, trackId: 'flute', range: { startS: 0.4, endS: 0.8 }, ...single('Everything') };
  const { stems } = await separate({ ...track, outputDir, outputDirExact: true, options: { outputFormat: 'flac' } });
  expect(stems[0].path).toBe(join(outputDir, 'Vocals.flac'));
  const { channelData, sampleRate } = await decodeWhole(stems[0].path);
  const frames = channelData[0].length;
  // Puts the two channels back into one interleaved array, as `pitchAt` takes it.
  const samples = Float32Array.from({ length: frames * 2 }, (_, i) => channelData[i % 2][i >> 1]);
  expect([frames, Math.round(pitchAt(samples, 0.1, sampleRate))]).toEqual([0.4 * RATE, SCALE[1]]);
});

test('writes down each stem of a song that is analysed', async () => {
  const asked = { audioPath: 'song.wav', separate: single('Low') };
  // An agent may do this, since the song lies inside the project.
  const found = await tool<{ separation: Separated; stems: object[] }>('analyze_audio', asked, 'agent:1');
  expect(found.separation.stems).toHaveLength(2);
  // The steady low tone is heard as one long note.
  expect(found.stems).toMatchObject([{ role: 'Vocals', noteCount: 1 }, { role: 'Instrumental' }]);
});

const processes = () => {
  // Looks for children of this very process by the title that the separator gives itself, so
  // separations of other test runs on the computer don't count.
  const { stdout } = spawnSync('ps', ['-eo', 'ppid=,args='], { encoding: 'utf8' });
  return stdout.split('\n').filter((line) => line.trim().startsWith(`${process.pid} Lumivane Separation`)).length;
};
const filesIn = () =>
  readdirSync(music.folder, { recursive: true }).filter((name) => !/history|registry/.test(`${name}`));

test('ends at once when it is cancelled, and leaves no file', async () => {
  const before = filesIn();
  // The test chooses the id itself, because it has to cancel the job before there is an answer.
  const running = separate({ ...single('Slow'), jobId: 'slow' });
  // Attached at once, so that the rejection has a handler when it comes; the error is looked at as
  // text further down.
  const outcome = running.catch(String);
  // At 0.04 the reading is over and the model is about to start.
  await music.until((event) => event.ev === 'separate' && Number(event.event.fraction) >= 0.04);
  // One separation at a time: a second is refused and doesn't wait.
  await expect(separate(single('Low'))).rejects.toThrow('separate.busy');
  await vi.waitFor(() => expect(processes()).toBe(1));
  const start = performance.now();
  await tool('separate_cancel', { jobId: 'slow' });
  expect(performance.now() - start).toBeLessThan(1000);
  // Checked without waiting any more: once the cancelling has been answered, the process is gone
  // and its files are too.
  expect([processes(), filesIn()]).toEqual([0, before]);
  expect(await outcome).toContain('separate.cancelled');
  await expect(tool('separate_cancel', { jobId: 'slow' })).rejects.toThrow('already ended');
});

test('says so when the process that separates dies', async () => {
  const outcome = separate(single('Slow')).catch(String);
  await music.until((event) => event.ev === 'separate' && Number(event.event.fraction) >= 0.04);
  await vi.waitFor(() => expect(processes()).toBe(1));
  const { stdout } = spawnSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' });
  // Takes the number of the process from the same listing, by its parent and title.
  const [, pid] = new RegExp(`^ *(\\d+) +${process.pid} Lumivane Separation`, 'm').exec(stdout)!;
  // This signal can't be caught, so the process has no chance to report anything before it ends.
  process.kill(Number(pid), 'SIGKILL');
  expect(await outcome).toContain('separate.failed');
  // Preparing the sound needs the separator even when stems are kept, so this shows that a new
  // process has taken the place of the dead one.
  expect((await separate(single('Low'))).stems).toHaveLength(2);
});

test('tells what is wrong with files and tables, and with a request', async () => {
  const folder = join(music.folder, 'others');
  mkdirSync(folder);
  writeTestModels(folder, ['Everything']);
  writeFileSync(join(folder, 'broken.onnx'), 'no network');
  writeFileSync(join(folder, 'voice.pth'), 'trained elsewhere');
  const odd = readFileSync(join(folder, 'Everything.onnx'));
  // Two more bytes give the file another digest while it still opens as a network, so it is a
  // model that no table knows.
  writeFileSync(join(folder, 'odd.onnx'), Buffer.concat([odd, Buffer.from([0x1a, 0])]));
  writeFileSync(join(folder, 'notes.json'), 'no table');
  // Opening a pipe that nobody writes to would wait forever. The search must pass over it, and so
  // it appears in none of the lists.
  if (process.platform !== 'win32') spawnSync('mkfifo', [join(folder, 'endless.onnx')]);
  const {
    models: found,
    imports,
    issues,
  } = await tool<Listed>('list_sep_models', {
    modelsDir: folder,
    tableFiles: [join(folder, 'notes.json')],
  });
  expect(imports.unrecognized).toEqual([
    { path: join(folder, 'broken.onnx'), sha256: expect.any(String), why: expect.stringContaining('broken') },
  ]);
  // Both are listed as models although neither can run: one lacks its parameters, the other a
  // conversion.
  const [unknown, other] = ['odd', 'voice'].map((name) => found.find((model) => model.name === name)!);
  expect(unknown).toMatchObject({ converted: false, family: 'mdx', notes: ['No parameter table knows this model'] });
  expect(other).toMatchObject({ converted: false, family: 'vr' });
  expect(issues.map(({ code }) => code)).toEqual(['models.no_parameters', 'models.not_converted', 'models.bad_table']);
  await expect(separate({ preset: 'single', presetArgs: { model: unknown } })).rejects.toThrow('can’t be used yet');
  // The refusal names the stems that the model does have.
  await expect(separate({ chain: [{ modelRef: models.Quarters, keep: 'Flute' }] })).rejects.toThrow('Drums / Bass');

  // A converted model stands for its original, and may bring its own numbers.
  const conversionsDir = join(music.folder, 'converted');
  mkdirSync(conversionsDir);
  // The bytes of the odd network serve as the conversion. No table knows them, so the numbers can
  // only come from the JSON file beside it.
  writeFileSync(join(conversionsDir, 'voice.onnx'), odd);
  // The power 7 stands for 128 frames.
  const numbers = { mdx_dim_f_set: 2048, mdx_dim_t_set: 7, mdx_n_fft_scale_set: 6144, primary_stem: 'Reverb' };
  writeFileSync(join(conversionsDir, 'voice.json'), JSON.stringify(numbers));
  const later = await tool<Listed>('list_sep_models', { conversionsDir });
  const voices = later.models.filter(({ name }) => name === 'voice');
  // One entry, not two: the conversion isn't listed by itself, and the digest is that of
  // `voice.pth`. "No Reverb" is derived from the primary stem.
  expect(voices).toMatchObject([{ sha256: other.sha256, converted: true, stems: ['Reverb', 'No Reverb'] }]);
});

test('keeps an agent inside of the project', async () => {
  // The model is a valid one, so that a refusal can only be about the path.
  const agent = (args: object) => tool('separate_audio', { ...single('Low'), ...args }, 'agent:1');
  await expect(agent({ audioPath: '/etc/song.wav' })).rejects.toThrow('inside the project');
  await expect(agent({ audioPath: 'song.wav', outputDir: '/tmp' })).rejects.toThrow('inside the project');
  await expect(tool('list_sep_models', { modelsDir: '/' }, 'agent:1')).rejects.toThrow('inside the project');
});
